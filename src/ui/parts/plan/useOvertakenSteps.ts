import { appStore, overtakenStepsAtom, planDraftsAtom, showToast } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useEffect } from 'react';

/** Steps that could not be saved become the plan's draft, which tells what the plan has become meanwhile. */
export function useOvertakenSteps(): void {
  const overtaken = useAtomValue(overtakenStepsAtom);
  useEffect(() => {
    if (Object.keys(overtaken).length > 0) void draftOvertakenSteps();
  }, [overtaken]);
}

async function draftOvertakenSteps(): Promise<void> {
  // Hardly any start needs it.
  const { renderStepsText } = await import('./stepsText.ts');
  for (const [id, kept] of Object.entries(appStore.get(overtakenStepsAtom))) {
    if (!kept) continue;
    const [text, from] = [renderStepsText(kept.steps), renderStepsText(kept.from)];
    appStore.set(planDraftsAtom, drafts => {
      const draft = drafts[id];
      // The user may have saved twice before the service answered. Whatever else is written there is newer.
      const isContinued = draft?.text === from;
      const next = isContinued ? { text, from: draft.from } : { text: draft?.text ?? text, from };
      return { ...drafts, [id]: next };
    });
    appStore.set(overtakenStepsAtom, ({ [id]: _done, ...others }) => others);
    showToast(
      appStore,
      `"${kept.title}" was changed elsewhere meanwhile. Your steps are kept as a draft: "Edit steps" shows it.`,
      { id: `overtaken-${id}`, durationMs: 0 },
    );
  }
}
