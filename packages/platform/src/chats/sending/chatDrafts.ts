import { type AttachmentMeta, newId } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { appStore } from '../../state/appStore.ts';
import { durableRecordsAtom } from '../../state/durableRecords.ts';

/** What the user has written in a chat and not sent. */
export interface ChatDraft {
  text: string;
  attachments: AttachmentMeta[];
}

export const EMPTY_DRAFT: ChatDraft = { text: '', attachments: [] };

/** By session. Stored with every change, because a reload or a crash must not take what was written. */
const chatDraftsAtom = durableRecordsAtom<ChatDraft>('chatDrafts');

/** A function: the draft of a session. */
export const chatDraftOfSessionAtom = atom(get => {
  const drafts = get(chatDraftsAtom);
  return (sessionId: string): ChatDraft => drafts[sessionId] ?? EMPTY_DRAFT;
});

interface DraftChange {
  sessionId: string;
  change: (draft: ChatDraft) => ChatDraft;
}

export const changeChatDraftAction = atom(null, (_get, set, { sessionId, change }: DraftChange) => {
  set(chatDraftsAtom, ({ [sessionId]: draft = EMPTY_DRAFT, ...others }) => {
    const changed = change(draft);
    const isEmpty = !changed.text && changed.attachments.length === 0;
    return isEmpty ? others : { ...others, [sessionId]: changed };
  });
});

/** By id: what is on its way to the agents of plans. Stored, because the page may go away at any moment. */
const leavingDraftsAtom = durableRecordsAtom<ChatDraft & { sessionId: string }>('leavingDrafts');

/** Gives the id for the two below. */
export function letDraftGo(sessionId: string, draft: ChatDraft): string {
  const id = newId('msg');
  appStore.set(leavingDraftsAtom, drafts => ({ ...drafts, [id]: { ...draft, sessionId } }));
  return id;
}

/** The agent has it. */
export function forgetLeavingDraft(id: string): void {
  appStore.set(leavingDraftsAtom, ({ [id]: _taken, ...others }) => others);
}

/** Brings it back, unless the agent has it. */
export function returnLeavingDraft(id: string): void {
  const leaving = appStore.get(leavingDraftsAtom)[id];
  if (!leaving) return;
  const { sessionId, ...returned } = leaving;
  const change = (draft: ChatDraft) => withReturnedMessage(draft, returned);
  appStore.set(changeChatDraftAction, { sessionId, change });
  forgetLeavingDraft(id);
}

/** For as long as `work` takes, no other window takes the message for lost. */
export const whileDraftLeaves = (id: string, work: () => Promise<void>): Promise<void> =>
  navigator.locks.request(lockOf(id), work);

/** For the start: these were on their way when their window was closed. */
export async function returnLeavingDrafts(): Promise<void> {
  const returning = Object.keys(appStore.get(leavingDraftsAtom)).map(id =>
    navigator.locks.request(lockOf(id), { ifAvailable: true }, lock => {
      if (lock) returnLeavingDraft(id);
    }),
  );
  await Promise.all(returning);
}

const lockOf = (id: string): string => `zorvanta:draft:${id}`;

/** Puts a message that was not sent back before whatever has been written since. */
export function withReturnedMessage(draft: ChatDraft, returned: ChatDraft): ChatDraft {
  return {
    text: [returned.text, draft.text].filter(text => text.trim()).join('\n\n'),
    attachments: [...returned.attachments, ...draft.attachments],
  };
}
