import { atom } from 'jotai';
import { durableRecordsAtom } from '../../state/durableRecords.ts';

interface CardDraft {
  cardId: string;
  content: unknown;
}

/** By session, and only for the newest card: whatever the user writes next settles the earlier ones. */
const cardDraftsAtom = durableRecordsAtom<CardDraft>('cardDrafts');

/** A function: what the user has entered on a card and not sent. */
export const cardDraftAtom = atom(get => {
  const drafts = get(cardDraftsAtom);
  return (sessionId: string, cardId: string): unknown => {
    const draft = drafts[sessionId];
    return draft?.cardId === cardId ? draft.content : undefined;
  };
});

/** It is written to the disk: no secrets. */
export const saveCardDraftAction = atom(
  null,
  (_get, set, { sessionId, ...draft }: CardDraft & { sessionId: string }) =>
    set(cardDraftsAtom, drafts => ({ ...drafts, [sessionId]: draft })),
);

export const forgetCardDraftAction = atom(null, (_get, set, sessionId: string) =>
  set(cardDraftsAtom, ({ [sessionId]: _forgotten, ...others }) => others),
);
