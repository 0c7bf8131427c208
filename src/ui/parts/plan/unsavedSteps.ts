import { appStore, hasUnsavedSteps, planDraftsAtom, showToast } from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';

/** For plans that are run from where their text does not show: it may be half written, and is neither run nor saved. */
export function tellUnsavedSteps(plans: readonly Pick<TestPlanRecord, 'id' | 'title'>[]): void {
  const drafts = appStore.get(planDraftsAtom);
  const titles = plans.filter(({ id }) => hasUnsavedSteps(drafts[id])).map(({ title }) => `"${title}"`);
  if (titles.length === 0) return;
  const text =
    titles.length === 1
      ? `${titles[0]} runs as it was last saved, without your unsaved changes. They still wait in its editor.`
      : `These plans run as they were last saved, without your unsaved changes: ${titles.join(', ')}. The changes still wait in their editors.`;
  showToast(appStore, text, { durationMs: 14_000 });
}
