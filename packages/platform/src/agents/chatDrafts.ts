import type { AttachmentMeta } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { durableRecordsAtom } from '../store/durableRecords.ts';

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

/** Puts a message that was not sent back before whatever has been written since. */
export function withReturnedMessage(draft: ChatDraft, returned: ChatDraft): ChatDraft {
  return {
    text: [returned.text, draft.text].filter(text => text.trim()).join('\n\n'),
    attachments: [...returned.attachments, ...draft.attachments],
  };
}
