import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { runsUnderWayAtom } from '../runs/whatRuns.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { startPlatform } from './startPlatform.ts';

const underWay = () => Object.keys(appStore.get(runsUnderWayAtom));

test('a run that another window has begun after this one was opened ends with its window', async () => {
  await startPlatform();
  const { testPlanRuns } = getPlatform().data;
  const run: TestPlanV2Run = {
    ...{ id: 'run', testPlanId: 'plan', projectId: 'p1', sessionId: 's1', status: 'running' },
    ...{ createdAt: 1, updatedAt: 1 },
  };
  await testPlanRuns.upsert(run);
  const closing = Promise.withResolvers<void>();
  void navigator.locks.request('zorvanta:run', () => closing.promise);
  appStore.set(runsUnderWayAtom, { run: 'plan' });
  await new Promise(resolve => setTimeout(resolve, 2500));
  expect(await testPlanRuns.get('run')).toMatchObject({ status: 'running' });

  closing.resolve();
  await expect.poll(underWay).toEqual([]);
  expect(await testPlanRuns.get('run')).toMatchObject({ status: 'error', terminationReason: 'cut_off' });
});
