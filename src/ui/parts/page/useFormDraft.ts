import { appStore, formDraftsAtom } from '@zorvanta/platform';
import { type Dispatch, type SetStateAction, useEffect, useEffectEvent, useRef, useState } from 'react';

/**
 * What the user types into a form. It is still there after they have left the page, and after a restart, but for what
 * `lasting` leaves out: secrets. `begin` makes an empty form, or one with what was kept. The last answer empties it once
 * the draft of its own rendering is saved: what has been typed since stays, and is still to be saved.
 */
export function useFormDraft<Draft extends object>(
  form: string,
  begin: (kept: Partial<Draft>) => Draft,
  lasting: (draft: Draft) => Partial<Draft> = draft => draft,
): [Draft, Dispatch<SetStateAction<Draft>>, () => void] {
  const [draft, setDraft] = useState(() => begin(appStore.get(formDraftsAtom)[form] ?? {}));
  const untouched = useRef(draft);
  const save = useEffectEvent(() =>
    appStore.set(formDraftsAtom, drafts => ({ ...drafts, [form]: lasting(draft) })),
  );
  useEffect(() => {
    if (draft !== untouched.current) save();
  }, [draft]);

  const empty = () => {
    const blank = begin({});
    untouched.current = blank;
    setDraft(now => (isSame(now, draft) ? blank : now));
    // The form itself may be gone by now.
    appStore.set(formDraftsAtom, drafts => {
      const { [form]: kept, ...others } = drafts;
      return isSame(kept, lasting(draft)) ? others : drafts;
    });
  };
  return [draft, setDraft, empty];
}

const isSame = (one: object | undefined, other: object): boolean =>
  JSON.stringify(one) === JSON.stringify(other);

/** Whether the user has left something in the form. */
export const hasFormDraft = (form: string): boolean => form in appStore.get(formDraftsAtom);
