/*
 * Keeps the labels of each project in the repository and in a persisted list by project. Creating
 * and updating both go through storeLabelAction, which writes to the repository before it touches
 * the list, so a failed write leaves the list as it was. Deleting goes through the project's plans
 * first, then the stored label, then the list. Failures of all these actions are reported through
 * labelsErrorAtom.
 */
import { type LabelRecord, newId, type TestPlanRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getPlatform } from '../services/platformServices.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { loadRecords, showingFailure } from '../state/projectRecords.ts';
import { dropFromProject, type PerProject, putInProject } from '../state/recordLists.ts';
import { changeTestPlanAction } from './testPlans.ts';

/** A new label takes the first colour that its project does not use yet. */
export const LABEL_COLOURS = [
  { name: 'Green', colour: '#4ade80' },
  { name: 'Blue', colour: '#60a5fa' },
  { name: 'Purple', colour: '#a78bfa' },
  { name: 'Amber', colour: '#fbbf24' },
  { name: 'Red', colour: '#f87171' },
  { name: 'Cyan', colour: '#22d3ee' },
  { name: 'Pink', colour: '#f472b6' },
  { name: 'Slate', colour: '#94a3b8' },
] as const;

export const labelsAtom = persistedAtom<PerProject<LabelRecord[]>>('cache:labels', {});
export const labelsLoadingAtom = atom(false);
export const labelsErrorAtom = atom<string | null>(null);

export const loadLabelsAction = atom(null, (get, set, projectId: string) =>
  loadRecords(
    { get, set },
    { lists: labelsAtom, isLoading: labelsLoadingAtom, error: labelsErrorAtom },
    projectId,
    'Failed to load labels',
    () => getPlatform().data.labels.list({ projectId }),
  ),
);

export interface NewLabel {
  projectId: string;
  name: string;
  /**
   * Taken as given, even if another label has it. When absent, createLabelAction picks one.
   */
  color?: string;
}

export const createLabelAction = atom(
  null,
  (get, set, { projectId, name, color }: NewLabel): Promise<LabelRecord> =>
    showingFailure(set, labelsErrorAtom, 'Failed to create label', async () => {
      // Looks at the list in the atom, not at the repository: for a project without a list the set
      // is empty, and the first colour is taken. Colours are compared as exact strings.
      const used = new Set(get(labelsAtom)[projectId]?.map(label => label.color));
      // With Green and Blue in use this gives Purple, “#a78bfa”. Once all eight are in use it
      // starts over with Green.
      const free = LABEL_COLOURS.find(({ colour }) => !used.has(colour)) ?? LABEL_COLOURS[0];
      const now = Date.now();
      const label = { id: newId('lbl'), projectId, name, color: color ?? free.colour };
      return set(storeLabelAction, { ...label, createdAt: now, updatedAt: now });
    }),
);

/**
 * The label replaces the stored one as a whole, so callers pass every field and not just the
 * changed ones.
 */
export const updateLabelAction = atom(null, (_get, set, label: LabelRecord) =>
  showingFailure(set, labelsErrorAtom, 'Failed to update label', () =>
    set(storeLabelAction, { ...label, updatedAt: Date.now() }),
  ),
);

const storeLabelAction = atom(null, async (_get, set, label: LabelRecord) => {
  await getPlatform().data.labels.upsert(label);
  set(labelsAtom, lists => putInProject(lists, label));
  return label;
});

export interface LabelRef {
  projectId: string;
  labelId: string;
}

/** Takes it off all plans that carry it. That comes first: a label that is left can be deleted once more. */
export const deleteLabelAction = atom(null, (_get, set, { projectId, labelId }: LabelRef) =>
  showingFailure(set, labelsErrorAtom, 'Failed to delete label', async () => {
    const { labels, testPlans } = getPlatform().data;
    for (const plan of await testPlans.list({ projectId }, { fromHere: true })) {
      if (!plan.labels?.includes(labelId)) continue;
      // Filters the labels of the plan that the edit is given, not those of the plan listed above,
      // which may be outdated by then.
      const edit = (stored: TestPlanRecord): TestPlanRecord => ({
        ...stored,
        labels: stored.labels?.filter(id => id !== labelId),
      });
      await set(changeTestPlanAction, { testPlanId: plan.id, edit });
    }
    // Reached only when every plan has been changed. If one fails, the label stays stored and
    // listed, and the next attempt skips the plans that no longer carry it.
    await labels.delete(labelId);
    set(labelsAtom, lists => dropFromProject(lists, projectId, labelId));
  }),
);
