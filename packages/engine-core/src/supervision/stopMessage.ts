import { type ChatMessage, newId } from '@zorvanta/shared-types';
import type { MessageAddedEvent } from '../contracts/runtime.ts';

/** What a message of the runtime to the user needs of it. */
export interface MessageHost {
  readonly sessionId: string;
  persistMessage(message: ChatMessage): Promise<void>;
  emit(event: 'message:added', payload: MessageAddedEvent): boolean;
}

/** Stores a message of the agent and shows it. */
export async function postModelMessage(
  host: MessageHost,
  content: Pick<ChatMessage, 'text' | 'actionName' | 'actionArgs'>,
): Promise<void> {
  const { sessionId } = host;
  const message: ChatMessage = {
    id: newId('msg'),
    sessionId,
    role: 'model',
    timestamp: Date.now(),
    ...content,
  };
  await host.persistMessage(message);
  host.emit('message:added', { sessionId, message });
}

/** Why a guard ended the run, and what the user can do about it. */
export function postStopMessage(
  host: MessageHost,
  text: string,
  details: { attempted: string; obstacle: string; question: string },
): Promise<void> {
  return postModelMessage(host, { text, actionName: 'exploration_blocked', actionArgs: details });
}

/** Nothing for an empty text. */
export function ensureSentenceEnd(text: string): string {
  const trimmed = text.trim();
  return !trimmed || /[.!?]$/.test(trimmed) ? trimmed : `${trimmed}.`;
}
