export type ChatShortcut = 'new' | 'close' | 'previous' | 'next';

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

export function chatShortcutOf(event: Keys, isMac: boolean): ChatShortcut | null {
  const hasModifier = isMac ? event.metaKey && !event.ctrlKey : event.ctrlKey && !event.metaKey;
  if (!hasModifier) return null;
  const { altKey, shiftKey, code } = event;
  if (altKey && !shiftKey) return code === 'ArrowLeft' ? 'previous' : code === 'ArrowRight' ? 'next' : null;
  // With Shift the brackets are other characters, and on many keyboards they are no keys of their own.
  if (shiftKey && !altKey)
    return code === 'BracketLeft' ? 'previous' : code === 'BracketRight' ? 'next' : null;
  if (altKey || shiftKey) return null;
  const key = event.key.toLowerCase();
  return key === 't' ? 'new' : key === 'w' ? 'close' : null;
}

/** The tab beside the active one; behind the last comes the first. Null when there is none to go to. */
export function neighbourTab(open: readonly string[], active: string | null, step: 1 | -1): string | null {
  const place = active === null ? -1 : open.indexOf(active);
  if (place < 0 || open.length < 2) return null;
  return open[(place + step + open.length) % open.length] ?? null;
}
