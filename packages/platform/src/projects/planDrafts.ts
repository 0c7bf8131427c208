import { durableRecordsAtom } from '../state/durableRecords.ts';

export interface PlanDraft {
  text: string;
  /** What it was written from. The plan may have changed since. */
  from: string;
}

/** Whoever has only opened the editor has written nothing. */
export const hasUnsavedSteps = (draft: PlanDraft | undefined): boolean =>
  draft !== undefined && draft.text !== draft.from;

/** What the user has written of a plan's steps and not saved, by the plan's id. */
export const planDraftsAtom = durableRecordsAtom<PlanDraft>('planDrafts');
