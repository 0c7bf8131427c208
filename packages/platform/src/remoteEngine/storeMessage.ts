import type { MessageAddedEvent } from '@zorvanta/engine-core';
import { type ChatMessage, isRecord, newId } from '@zorvanta/shared-types';
import { noteTakenElsewhere } from '../chats/sending/outgoingMessages.ts';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';

/** A message as an engine sends it. It may lack what only this side knows. */
export type SentMessage = Omit<MessageAddedEvent, 'sessionId'> & { sessionId: string };

/**
 * Stores a message of an engine in its chat, with its picture, before anybody is told of it. Gives it as it is stored, and
 * whether it was not there before.
 */
export async function storeMessage(
  projectId: string,
  sent: SentMessage,
): Promise<{ message: ChatMessage; isNew: boolean }> {
  const { sessionId, childAgent, traceId, screenshotBase64: base64 } = sent;
  const message: ChatMessage = {
    ...sent.message,
    id: sent.message.id ?? newId('msg'),
    sessionId,
    actionArgs: stripScreenshotPayloads(sent.message.actionArgs),
    ...(childAgent && { childAgent }),
    ...(traceId && !sent.message.traceId && { traceId }),
    ...(base64 && { hasScreenshot: true }),
  };
  try {
    if (await chatRepo.hasMessage(message)) return { message, isNew: false };
    if (base64) {
      const picture = { type: 'message', projectId, sessionId, messageId: message.id, base64 } as const;
      await getPlatform()
        .imageStorage.save(picture)
        .catch(() => {});
    }
    // First of all: a page that is reloaded in between gets the message once more from the engine, and the other way round it
    // would send it twice.
    if (message.role === 'user') await noteTakenElsewhere(message);
    await chatRepo.insertMessageIfNew(message);
    return { message, isNew: true };
  } catch (error) {
    console.warn('[remoteEngine] Failed to persist message:', error);
    return { message, isNew: true };
  }
}

/** Pictures inside a step's arguments would lie in the chat a second time. Gives back the same arguments without any. */
export function stripScreenshotPayloads<Args extends Record<string, unknown> | undefined>(
  actionArgs: Args,
): Args {
  if (!actionArgs) return actionArgs;
  const screenshots = without(actionArgs.screenshots, ['base64', 'screenshot']);
  const stepResults = without(actionArgs.stepResults, ['screenshot']);
  if (screenshots === actionArgs.screenshots && stepResults === actionArgs.stepResults) return actionArgs;
  return {
    ...actionArgs,
    ...('screenshots' in actionArgs && { screenshots }),
    ...('stepResults' in actionArgs && { stepResults }),
  };
}

function without(list: unknown, fields: readonly string[]): unknown {
  if (!Array.isArray(list)) return list;
  const hasPicture = (item: unknown) =>
    isRecord(item) && fields.some(field => typeof item[field] === 'string');
  if (!list.some(hasPicture)) return list;
  const strip = (item: Record<string, unknown>) =>
    Object.fromEntries(Object.entries(item).filter(([field]) => !fields.includes(field)));
  return list.map(item => (hasPicture(item) ? strip(item) : item));
}
