import type { TestPlanRecord } from '@zorvanta/shared-types';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { testPlanListFilterAtom, testPlanManualOrderAtom, visibleTestPlansAtom } from './testPlanLists.ts';
import {
  createTestPlanAction,
  loadProjectTestPlansAction,
  reorderTestPlanAction,
  testPlansAtom,
  upsertTestPlanInCache,
} from './testPlans.ts';

const projectId = 'p1';

beforeAll(async () => {
  await startPlatform();
});

beforeEach(async () => {
  const { testPlans } = getPlatform().data;
  for (const { id } of await testPlans.list()) await testPlans.delete(id);
  appStore.set(testPlansAtom, {});
  appStore.set(testPlanListFilterAtom(projectId), { search: '', labelIds: [] });
});

const plan = (id: string, fields: Partial<TestPlanRecord> = {}): TestPlanRecord => ({
  id,
  projectId,
  title: id,
  steps: [],
  createdAt: 1,
  updatedAt: 1,
  ...fields,
});

async function storePlans(...plans: TestPlanRecord[]) {
  await getPlatform().data.testPlans.bulkUpsert(plans);
  appStore.set(testPlansAtom, { [projectId]: plans });
}

const order = () =>
  appStore
    .get(visibleTestPlansAtom(projectId))
    .map(({ id }) => id)
    .join('');

// Positions of a, b, c and so on in the order of the label; a dot means that a plan has none.
test.each<{
  positions: (number | undefined)[];
  moved: string;
  newOrder: string;
  stored: 'one' | 'all' | 'none';
}>([
  { positions: [1, 2, 3], moved: 'c', newOrder: 'acb', stored: 'one' },
  { positions: [1, 2, 3], moved: 'a', newOrder: 'bca', stored: 'one' },
  { positions: [1, 2, 3], moved: 'c', newOrder: 'cab', stored: 'one' },
  { positions: [1, 2, 3], moved: 'b', newOrder: 'abc', stored: 'none' },
  { positions: [1, 1 + 1e-10, 3], moved: 'c', newOrder: 'acb', stored: 'all' },
  // A label's order begins with plans that nobody has moved in it.
  { positions: [undefined, undefined, undefined], moved: 'c', newOrder: 'acb', stored: 'all' },
  { positions: [1, undefined, undefined], moved: 'a', newOrder: 'bca', stored: 'all' },
])('moving $moved to $newOrder with $positions is kept', async ({ positions, moved, newOrder, stored }) => {
  const labelled = positions.map((position, index) =>
    plan('abc'[index]!, {
      labels: ['x'],
      createdAt: index,
      ...(position !== undefined && { sortIndices: { lbl_x: position } }),
    }),
  );
  await storePlans(...labelled);
  appStore.set(testPlanListFilterAtom(projectId), { search: '', labelIds: ['x'] });
  const { testPlans } = getPlatform().data;
  const [patched, renumbered] = [vi.spyOn(testPlans, 'patchOrder'), vi.spyOn(testPlans, 'rebalanceOrder')];

  await appStore.set(reorderTestPlanAction, {
    projectId,
    id: moved,
    scopeKey: 'lbl_x',
    newIds: [...newOrder],
  });
  expect(order()).toBe(newOrder);
  expect([patched.mock.calls.length, renumbered.mock.calls.length]).toEqual([
    Number(stored === 'one'),
    Number(stored === 'all'),
  ]);

  appStore.set(testPlansAtom, {});
  await appStore.set(loadProjectTestPlansAction, projectId);
  expect(order()).toBe(newOrder);
  vi.restoreAllMocks();
});

test('a move that cannot be stored is taken back', async () => {
  await storePlans(plan('a', { sortIndices: { _global: 1 } }), plan('b', { sortIndices: { _global: 2 } }));
  vi.spyOn(getPlatform().data.testPlans, 'patchOrder').mockRejectedValueOnce(new Error('offline'));
  const move = { projectId, id: 'b', scopeKey: '_global', newIds: ['b', 'a'] };
  await expect(appStore.set(reorderTestPlanAction, move)).rejects.toThrow('offline');
  expect(order()).toBe('ab');
});

test('a moved plan stays in its place though the list is read before that is stored', async () => {
  await storePlans(plan('a', { sortIndices: { _global: 1 } }), plan('b', { sortIndices: { _global: 2 } }));
  const stored = Promise.withResolvers<void>();
  vi.spyOn(getPlatform().data.testPlans, 'patchOrder').mockReturnValueOnce(stored.promise);
  const move = { projectId, id: 'b', scopeKey: '_global', newIds: ['b', 'a'] };
  const moving = appStore.set(reorderTestPlanAction, move);
  await appStore.set(loadProjectTestPlansAction, projectId);
  expect(order()).toBe('ba');
  stored.resolve();
  await moving;
});

test('a new plan comes first, and goes again when it cannot be stored', async () => {
  await storePlans(plan('a', { sortIndices: { _global: 0.5 } }));
  const fields = {
    projectId,
    title: 'New',
    steps: [],
    config: { initialUrl: 'https://old.test', headless: true },
  };
  const created = await appStore.set(createTestPlanAction, fields);
  expect(created).toMatchObject({ sortIndices: { _global: -0.5 }, config: { headless: true } });
  expect(created.config).not.toHaveProperty('initialUrl');
  expect(appStore.get(visibleTestPlansAtom(projectId))[0]).toEqual(created);

  vi.spyOn(getPlatform().data.testPlans, 'upsert').mockRejectedValueOnce(new Error('no space left'));
  await expect(appStore.set(createTestPlanAction, fields)).rejects.toThrow('no space left');
  expect(appStore.get(testPlansAtom)[projectId]).toHaveLength(2);
});

test('a list that was read too early does not undo a change, and a plan deleted elsewhere leaves it', async () => {
  appStore.set(testPlansAtom, { [projectId]: [plan('a', { title: 'older' }), plan('deleted')] });
  await getPlatform().data.testPlans.upsert(plan('a', { title: 'older' }));
  const loading = appStore.set(loadProjectTestPlansAction, projectId);
  // An agent has stored them while the list was on its way.
  upsertTestPlanInCache(plan('a', { title: 'newer' }));
  upsertTestPlanInCache(plan('new'));
  await loading;
  expect(appStore.get(testPlansAtom)[projectId]?.map(({ title }) => title)).toEqual(['newer', 'new']);
});

test('a search or several labels show a mixture that cannot be sorted by hand', async () => {
  await storePlans(
    plan('a', { title: 'Check out', labels: ['x'] }),
    plan('b', { title: 'Log in', labels: ['y'] }),
    plan('c', { title: 'Log out' }),
  );
  const filter = testPlanListFilterAtom(projectId);
  appStore.set(filter, { search: ' LOG ', labelIds: [] });
  expect([order(), appStore.get(testPlanManualOrderAtom(projectId))]).toEqual(['bc', false]);
  appStore.set(filter, { search: '', labelIds: ['x', 'y'] });
  expect([order(), appStore.get(testPlanManualOrderAtom(projectId))]).toEqual(['ab', false]);
});
