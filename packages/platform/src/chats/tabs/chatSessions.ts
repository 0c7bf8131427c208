import type { ChatSession } from '@zorvanta/shared-types';
import { atom } from 'jotai';

/** The session records that the page last created or loaded. */
export const chatSessionCacheAtom = atom<Readonly<Record<string, ChatSession | undefined>>>({});

export const cacheChatSessionAction = atom(null, (_get, set, session: ChatSession) => {
  set(chatSessionCacheAtom, cached => ({ ...cached, [session.id]: session }));
});
