const STALE_AFTER_MS = 4 * 60 * 60 * 1000;

/** A conversation that the user comes back to after hours, when they may have lost the thread. */
export function isStaleConversation(lastMessageAt: number | undefined, now = Date.now()): boolean {
  return lastMessageAt !== undefined && now - lastMessageAt > STALE_AFTER_MS;
}
