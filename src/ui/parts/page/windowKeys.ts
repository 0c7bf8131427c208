import { getDesktopApi } from '@zorvanta/platform';
import { keyNames } from '../../kit/keyNames.ts';

const KEYS = [
  ['Mod+Alt+Left/Right', 'Switch chats'],
  ['Mod+Shift+Up/Down', 'Plans and issues'],
] as const;
/** An ordinary browser keeps these for its own tabs. */
const DESKTOP_KEYS = [
  ['Mod+T', 'New chat'],
  ['Mod+W', 'Close chat'],
] as const;

/** Every page of a project answers to them. */
export const windowKeys = (): { keys: string; meaning: string }[] =>
  [...(getDesktopApi() ? DESKTOP_KEYS : []), ...KEYS].map(([keys, meaning]) => ({
    keys: keyNames(keys),
    meaning,
  }));
