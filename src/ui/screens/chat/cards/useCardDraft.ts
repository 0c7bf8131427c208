import { appStore, cardDraftAtom, saveCardDraftAction } from '@zorvanta/platform';
import { type Dispatch, type SetStateAction, useEffect, useEffectEvent, useState } from 'react';
import { useCardChat } from '../../../parts/transcript/cardChat.ts';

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
  const [first] = useState<Draft>(() => ({
    ...initial,
    ...(appStore.get(cardDraftAtom)(sessionId, cardId) as Partial<Draft> | undefined),
  }));
  const [draft, setDraft] = useState(first);
  const save = useEffectEvent(() =>
    appStore.set(saveCardDraftAction, { sessionId, cardId, content: lasting(draft) }),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change is saved.
  useEffect(() => {
    if (draft !== first) save();
  }, [draft]);
  return [draft, setDraft];
}
