import { atom } from 'jotai';
import { chatRepo } from '../../records/index.ts';

/** Titles that show before they are stored. */
export const chatTitleOverridesAtom = atom<Readonly<Record<string, string | undefined>>>({});

/** What new chats are called on this screen until somebody has read their first message for passwords. */
export const provisionalTitlesAtom = atom<Readonly<Record<string, string | undefined>>>({});

export const setChatTitleOverrideAction = atom(
  null,
  (_get, set, { sessionId, title }: { sessionId: string; title: string }) => {
    set(chatTitleOverridesAtom, titles => ({ ...titles, [sessionId]: title }));
  },
);

export interface WantedChatTitle {
  projectId: string;
  sessionId: string;
  desired: string;
}

/** Gives a title that no other chat of the project has. */
export const uniqueChatTitleAction = atom(
  null,
  async (get, _set, { projectId, sessionId, desired }: WantedChatTitle): Promise<string> => {
    // An unreadable list is no reason to leave the chat without a title.
    const sessions = await chatRepo.listSessions(projectId).catch(() => []);
    const overrides = get(chatTitleOverridesAtom);
    const taken = sessions
      .filter(session => session.id !== sessionId && !session.isArchived)
      .map(session => overrides[session.id] || session.title);
    return uniqueChatTitle(desired, taken);
  },
);

export function uniqueChatTitle(desired: string, taken: readonly string[]): string {
  const title = desired.trim();
  const others = new Set(taken.map(other => other.trim()));
  if (!title || !others.has(title)) return title;
  let number = 2;
  while (others.has(`${title} (${number})`)) number++;
  return `${title} (${number})`;
}
