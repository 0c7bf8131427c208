import { atom } from 'jotai';

/** The chat that the user looks at. */
export const shownChatAtom = atom<string | null>(null);
