/*
 * Two tests play another window, by a lock held in its name and by a broadcast channel, and watch
 * how the platform started in this page responds. The stored run and the shared status show the
 * outcome.
 */
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, onTestFinished, test } from 'vitest';
import { runsUnderWayAtom } from '../runs/whatRuns.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { syncStatusAtom } from '../state/syncStatus.ts';
import { deleteTestPlan } from './deleteTestPlan.ts';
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
  // Held until `closing` resolves, which stands for the other window going away. It is requested
  // before the run is announced, so that the platform has to wait for it.
  void navigator.locks.request('zorvanta:run', () => closing.promise);
  appStore.set(runsUnderWayAtom, { run: 'plan' });
  // Longer than the second that `whenWindowsGo` pauses before it asks for the lock, so the run is
  // left alone because of the lock and not for lack of time.
  await new Promise(resolve => setTimeout(resolve, 2500));
  expect(await testPlanRuns.get('run')).toMatchObject({ status: 'running' });

  closing.resolve();
  await expect.poll(underWay).toEqual([]);
  expect(await testPlanRuns.get('run')).toMatchObject({ status: 'error', terminationReason: 'cut_off' });
});

test('all windows read their lists anew when one of them deletes a plan', async () => {
  await startPlatform();
  const plan = { id: 'plan', projectId: 'p1', title: 'Buy a lamp', steps: [], createdAt: 1, updatedAt: 1 };
  await getPlatform().data.testPlans.upsert(plan);
  const otherWindow = new BroadcastChannel('zorvanta-news');
  onTestFinished(() => otherWindow.close());
  const isTold = new Promise(resolve => {
    otherWindow.onmessage = resolve;
  });
  await appStore.set(deleteTestPlan, { projectId: 'p1', testPlanId: 'plan' });
  await isTold;

  // The deletion has set a time already. Only after this reset does a new one prove that the
  // message arrived.
  appStore.set(syncStatusAtom, status => ({ ...status, lastSyncedAt: null }));
  otherWindow.postMessage('');
  await expect.poll(() => appStore.get(syncStatusAtom).lastSyncedAt).not.toBeNull();
});
