import { within } from '@zorvanta/engine-core';
import { appStore } from '../../state/appStore.ts';
import { type OutgoingMessage, outgoingOfSessionAtom } from './outgoingMessages.ts';

/** The files that a message names may have to be fetched first. */
const PATIENCE_MS = 60_000;

/**
 * Resolves when the agent has what was sent before. In the other order, that would stop what this message has begun. False
 * when the user has taken the message back meanwhile.
 */
export async function isItsTurn({
  id,
  sessionId,
}: Pick<OutgoingMessage, 'id' | 'sessionId'>): Promise<boolean> {
  const place = () =>
    appStore
      .get(outgoingOfSessionAtom)(sessionId)
      .findIndex(each => each.id === id);
  if (place() > 0) {
    const { promise, resolve } = Promise.withResolvers<void>();
    const stopWatching = appStore.sub(outgoingOfSessionAtom, () => place() <= 0 && resolve());
    await within(PATIENCE_MS, promise);
    stopWatching();
  }
  return place() >= 0;
}
