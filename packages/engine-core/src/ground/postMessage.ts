// How a runtime's messages get into the chat: each is stored first and shown then.
import { type AttachmentMeta, type ChatMessage, type ChatSession, newId } from '@zorvanta/shared-types';
import type { MessageAddedEvent } from '../contracts/runtime.ts';

export interface MessageHost {
  readonly sessionId: string;
  persistMessage(message: ChatMessage, options?: { screenshotBase64?: string }): Promise<void>;
  emit(event: 'message:added', payload: MessageAddedEvent): unknown;
}

/** For a session that need not be the runtime's own: in a batch, each plan has one. */
export const messageHostOf = (
  runtime: Pick<MessageHost, 'persistMessage' | 'emit'>,
  { id: sessionId }: Pick<ChatSession, 'id'>,
): MessageHost => ({
  sessionId,
  persistMessage: (message, options) => runtime.persistMessage(message, options),
  emit: (event, payload) => runtime.emit(event, payload),
});

export async function addMessage(
  host: MessageHost,
  message: ChatMessage,
  { screenshotBase64, ...facts }: Omit<MessageAddedEvent, 'sessionId' | 'message'> = {},
): Promise<void> {
  const screenshot = screenshotBase64 ? { screenshotBase64 } : undefined;
  await host.persistMessage(message, screenshot);
  host.emit('message:added', { sessionId: host.sessionId, message, ...screenshot, ...facts });
}

export async function postUserMessage(
  host: MessageHost,
  text: string,
  attachments: readonly AttachmentMeta[] = [],
  timestamp = Date.now(),
): Promise<ChatMessage> {
  const { sessionId } = host;
  const message: ChatMessage = { sessionId, id: newId('msg'), role: 'user', text, timestamp };
  if (attachments.length > 0) {
    message.attachments = attachments.map(({ id, originalName, mimeType, sizeBytes }) => ({
      id,
      originalName,
      mimeType,
      sizeBytes,
    }));
  }
  await addMessage(host, message);
  return message;
}

/** What the agent, or its runtime in its place, says to the user. */
export function postModelMessage(
  host: MessageHost,
  content: Pick<ChatMessage, 'text' | 'actionName' | 'actionArgs'>,
  id = newId('msg'),
): Promise<void> {
  const { sessionId } = host;
  return addMessage(host, { id, sessionId, role: 'model', timestamp: Date.now(), ...content });
}
