import type { PlanStep } from '@zorvanta/shared-types';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { deleteTestPlan } from '../lifeCycle/deleteTestPlan.ts';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { deletedPlanTitlesAtom } from './deletedPlans.ts';
import { createLabelAction, deleteLabelAction, LABEL_COLOURS, labelsAtom } from './labels.ts';
import { changeTestPlanAction, createTestPlanAction, testPlansAtom } from './testPlans.ts';

const projectId = 'p1';
const calls: unknown[][] = [];
const note =
  (name: string) =>
  async (...args: unknown[]) =>
    void calls.push([name, ...args]);

beforeAll(async () => {
  await startPlatform();
  vi.stubGlobal('desktopAPI', {
    attachments: {
      addRef: note('keep'),
      removeRef: note('release'),
      deleteUnreferenced: note('tidy'),
    },
    testAssetStorage: { deleteMultiple: note('delete') },
  });
});
afterEach(() => {
  calls.length = 0;
  vi.restoreAllMocks();
});

const upload = (...files: string[]): PlanStep[] => [
  {
    type: 'action',
    text: 'Upload them',
    fileAssets: files.map(storedPath => ({ storedPath, originalName: 'cv.pdf' })),
  },
];

test("a plan keeps its chat's files until it is deleted, and those that another plan needs stay", async () => {
  const files = ['/data/attachments/cv.pdf', 'old.pdf', 'shared.pdf'];
  const plan = { projectId, title: 'Apply', steps: upload(...files), sourceSessionId: 'chat' };
  const { id } = await appStore.set(createTestPlanAction, plan);
  expect(calls).toEqual(files.map(file => ['keep', file, `testPlan:${id}`]));
  await appStore.set(createTestPlanAction, { projectId, title: 'Other', steps: upload('shared.pdf') });
  calls.length = 0;

  vi.spyOn(getPlatform().data.testPlans, 'delete').mockRejectedValueOnce(new Error('locked'));
  await expect(appStore.set(deleteTestPlan, { projectId, testPlanId: id })).rejects.toThrow('locked');
  expect(calls).toEqual([]);
  expect(appStore.get(testPlansAtom)[projectId]).toHaveLength(2);

  await appStore.set(deleteTestPlan, { projectId, testPlanId: id });
  await expect
    .poll(() => calls)
    .toEqual([
      ...files.map(file => ['release', file, `testPlan:${id}`]),
      ['tidy', 'chat'],
      ['delete', ['old.pdf']],
    ]);
  expect(appStore.get(testPlansAtom)[projectId]).toHaveLength(1);
  // Its latest runs still show.
  expect(appStore.get(deletedPlanTitlesAtom)[projectId]).toEqual({ [id]: 'Apply' });
});

test('a file that a plan gets later is kept as well', async () => {
  const { id } = await appStore.set(createTestPlanAction, { projectId, title: 'Apply', steps: upload() });
  const steps = upload('/data/attachments/cv.pdf');
  await appStore.set(changeTestPlanAction, { testPlanId: id, edit: plan => ({ ...plan, steps }) });
  expect(calls).toEqual([['keep', '/data/attachments/cv.pdf', `testPlan:${id}`]]);
});

test('a new label has a colour of its own, and a deleted one is on no plan', async () => {
  const first = await appStore.set(createLabelAction, { projectId, name: 'Smoke' });
  const second = await appStore.set(createLabelAction, { projectId, name: 'Nightly' });
  expect([first.color, second.color]).toEqual(LABEL_COLOURS.slice(0, 2).map(({ colour }) => colour));
  const labels = [first.id, second.id];
  const { id } = await appStore.set(createTestPlanAction, { projectId, title: 'Buy', steps: [], labels });

  await appStore.set(deleteLabelAction, { projectId, labelId: first.id });
  expect(appStore.get(labelsAtom)[projectId]).toEqual([second]);
  expect((await getPlatform().data.testPlans.get(id))?.labels).toEqual([second.id]);
});
