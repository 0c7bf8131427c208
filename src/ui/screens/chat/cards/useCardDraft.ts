import { appStore, cardDraftAtom, saveCardDraftAction } from '@zorvanta/platform';
import { type Dispatch, type SetStateAction, useEffect, useEffectEvent, useState } from 'react';
import { useCardChat } from '../../../parts/transcript/cardChat.ts';

/** The newest of each chat, as it is entered: whoever looks into another chat finds a password again as well. */
const entered = new Map<string, { kept: unknown; draft: object }>();

/**
 * What the user enters on a card. Like the draft of a message it is still there after a restart, but for what `lasting`
 * leaves out.
 */
export function useCardDraft<Draft extends object>(
  cardId: string,
  initial: Draft,
  lasting = (draft: Draft) => draft,
): [Draft, Dispatch<SetStateAction<Draft>>] {
  const { sessionId } = useCardChat();
  const [first] = useState<Draft>(() => {
    const kept = appStore.get(cardDraftAtom)(sessionId, cardId) as Partial<Draft> | undefined;
    const known = entered.get(sessionId);
    return { ...initial, ...(kept && known?.kept === kept ? known.draft : kept) };
  });
  const [draft, setDraft] = useState(first);
  const save = useEffectEvent(() => {
    const kept = lasting(draft);
    entered.set(sessionId, { kept, draft });
    appStore.set(saveCardDraftAction, { sessionId, cardId, content: kept });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change is saved.
  useEffect(() => {
    if (draft !== first) save();
  }, [draft]);
  return [draft, setDraft];
}
