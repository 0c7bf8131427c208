/*
 * Stores 900 runs of mixed owners and reads them back by owner and page. Each page is compared
 * with what filtering and sorting the same runs in memory gives, so the test holds whichever way
 * the list is read.
 */
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { compareNewestFirst } from '../bridge/webClient.ts';
import type { EntityQuery } from './entityRepositories.ts';
import { deleteLocalDatabase } from './localDatabase.ts';
import { createLocalEntityRepositories } from './localEntityRepository.ts';

/** Of every hundred: 60 of a busy plan, 30 of another one, 10 of a small project. Several begin at the same time. */
const RUNS = Array.from({ length: 900 }, (_, nth): TestPlanV2Run => {
  const kind = nth % 10;
  // The times run from 1000 to 1399 and do not follow the order of storing. They repeat after 400
  // runs: `run-0`, `run-400` and `run-800` all begin at 1000.
  const createdAt = 1000 + Math.floor((nth * 37) % 400);
  return {
    ...{ id: `run-${nth}`, sessionId: '', status: 'passed', createdAt, updatedAt: createdAt },
    projectId: kind === 9 ? 'small' : 'large',
    testPlanId: kind === 9 ? 'c' : kind < 6 ? 'a' : 'b',
    messages: [{ id: 'm', role: 'model', text: 'Done', timestamp: createdAt }],
  } as TestPlanV2Run;
});

test('however a list of runs is read, it holds the newest ones in their order, without messages', async () => {
  await deleteLocalDatabase();
  const { testPlanRuns } = createLocalEntityRepositories();
  await testPlanRuns.bulkUpsert(RUNS);
  // Plan a has 540 runs, more than the 200 up to which `readNewestRuns` reads a plan whole; c has
  // 90.
  const owners: EntityQuery[] = [
    { projectId: 'large' },
    { projectId: 'small' },
    { testPlanId: 'a' },
    { testPlanId: 'c' },
    { testPlanId: 'none' },
    { projectId: 'large', testPlanId: 'b' },
    {},
  ];
  for (const owner of owners) {
    const wanted = RUNS.filter(run =>
      Object.entries(owner).every(([field, id]) => run[field as 'projectId'] === id),
    ).sort(compareNewestFirst);
    // The last page lies beyond the end for the smaller owners and must then be empty.
    for (const [offset, limit] of [
      [0, 1],
      [0, 10],
      [7, 50],
      [0, 500],
      [0, 900],
      [800, 100],
    ] as const) {
      const runs = await testPlanRuns.list({ ...owner, offset: `${offset}`, limit: `${limit}` });
      const expected = wanted.slice(offset, offset + limit);
      // Runs of the same time may come in any order, so times are compared; the ids show that none
      // comes twice.
      expect(runs.map(({ createdAt }) => createdAt)).toEqual(expected.map(({ createdAt }) => createdAt));
      expect(new Set(runs.map(({ id }) => id)).size).toBe(expected.length);
      expect(runs.some(({ messages }) => messages)).toBe(false);
    }
  }
});
