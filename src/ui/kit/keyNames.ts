export const IS_MAC = navigator.platform.includes('Mac');

const MAC_SIGNS: Partial<Record<string, string>> = { Mod: '⌘', Alt: '⌥', Shift: '⇧', Enter: '↩' };

/** Keys as the user's system names them: of "Mod+Alt+←" a Mac makes "⌥⌘←", and others "Ctrl+Alt+←". */
export function keyNames(keys: string, isMac = IS_MAC): string {
  if (!isMac) return keys.replace('Mod', 'Ctrl');
  const signs = keys.split('+').map(key => MAC_SIGNS[key] ?? key);
  const key = signs.pop();
  // A Mac names the command key last.
  return [...signs.reverse(), key].join('');
}

/** What a control does, and the keys that do the same. */
export const withKeys = (label: string, keys: string): string => `${label} (${keyNames(keys)})`;
