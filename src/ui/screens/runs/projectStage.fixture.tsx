// The whole application with the records of a project, small or large, for measurements.
import {
  appStore,
  changeTestPlanAction,
  getPlatform,
  getRunPhase,
  loadProjectsAction,
  PlatformProvider,
  planRunsOf,
  projectRunsOf,
  runPhaseAtom,
  startBatch,
  startPlatform,
  stopBatch,
  testPlansAtom,
} from '@zorvanta/platform';
import type { ChatMessage, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { Provider as StoreProvider } from 'jotai';
import { createRoot } from 'react-dom/client';
import { createMemoryRouter, RouterProvider } from 'react-router';
import { installReplayRunners } from '../../../../tests/stand/replay/replayRunner.ts';
import '../../kit/base.css';
import { routePaths } from '../../routePaths.ts';
import { AppRoutes } from '../../routes.tsx';
import { sampleResults, sampleRun } from '../design/sampleRuns.ts';

const HOUR = 3_600_000;
const WORDS = 'checkout cart voucher search filter address payment invoice refund profile'.split(' ');
/** About 33 KB a run, as runs of real plans have. */
const MESSAGE_TEXT = 'The page shows the cart with two items and a total of 24 euros. '.repeat(12);

/** `runCount` runs of `planCount` plans, one an hour. Every tenth fails. */
async function fill(projectId: string, planCount: number, runCount: number): Promise<void> {
  const { projects, testPlans, testPlanRuns } = getPlatform().data;
  const now = Date.now();
  const stamp = { projectId, createdAt: now, updatedAt: now };
  await projects.upsert({ ...stamp, id: projectId, name: projectId, defaultUrl: 'https://shop.test' });
  const plans = Array.from({ length: planCount }, (_, nth): TestPlanRecord => {
    // There are ten words, so plan 10 is about the checkout again, and the case number keeps the
    // titles apart.
    const word = WORDS[nth % WORDS.length];
    const steps = Array.from({ length: 8 }, (_, place) => ({
      type: place === 7 ? ('verify' as const) : ('action' as const),
      text: `Step ${place + 1} of the ${word}, told in as many words as a person needs`,
    }));
    return { ...stamp, id: `${projectId}-plan-${nth}`, title: `The ${word} works, case ${nth}`, steps };
  });
  await testPlans.bulkUpsert(plans);
  const runs = Array.from({ length: runCount }, (_, nth): TestPlanV2Run => {
    // The runs are dealt out in turn: with 4 plans, run 5 belongs to plan 1. There must be at
    // least one plan as soon as there are runs.
    const { id: testPlanId, steps } = plans[nth % planCount]!;
    // Run 0 begins now and each further one 360,000 ms earlier, so run 10 lies one hour back.
    const createdAt = now - nth * (HOUR / 10);
    const id = `${projectId}-run-${nth}`;
    // Runs 3, 13, 23 and so on fail, so the newest run is a passed one.
    const hasFailed = nth % 10 === 3;
    return sampleRun({
      id,
      testPlanId,
      projectId,
      createdAt,
      endedAt: createdAt + 60_000,
      status: hasFailed ? 'failed' : 'passed',
      stepResults: sampleResults(steps, hasFailed ? 'failed' : 'passed', 'The page shows "2 items".'),
      messages: Array.from({ length: 40 }, (_, place): ChatMessage => {
        // Forty messages a second apart span 39 seconds, which fits into the minute that each run
        // takes.
        const timestamp = createdAt + place * 1000;
        return { id: `${id}-${place}`, sessionId: '', role: 'model', text: MESSAGE_TEXT, timestamp };
      }),
    });
  });
  // The records are large, so they are written in portions: 1,200 runs go in as 500, 500 and 200.
  for (let place = 0; place < runs.length; place += 500) {
    await testPlanRuns.bulkUpsert(runs.slice(place, place + 500));
  }
}

/**
 * The provider takes its props from the started platform, so nothing can be rendered before this
 * has resolved.
 */
const platform = await startPlatform();
const router = createMemoryRouter(AppRoutes);
createRoot(document.getElementById('root') as HTMLElement).render(
  <StoreProvider store={appStore}>
    <PlatformProvider {...platform}>
      <RouterProvider router={router} />
    </PlatformProvider>
  </StoreProvider>,
);

installReplayRunners({ stepMs: 50 });

/**
 * The handles by which a measurement fills the storage, moves through the application and starts
 * work, without a click on the page.
 */
const stage = {
  fill,
  paths: routePaths,
  loadProjects: () => appStore.set(loadProjectsAction),
  goTo: (path: string) => router.navigate(path),
  /** As if the window had just opened. */
  forget(projectId: string, planId: string) {
    // The new values hold no runs, only a time of zero, so what was read earlier is gone from
    // memory while the storage keeps its records.
    appStore.set(projectRunsOf(projectId), { asOf: 0 });
    appStore.set(planRunsOf(planId), { asOf: 0 });
  },
  save: (testPlanId: string) =>
    appStore.set(changeTestPlanAction, {
      testPlanId,
      // One more full stop each time makes every save a real change, however often it is called.
      edit: plan => ({ ...plan, title: `${plan.title}.` }),
    }),
  /** Resolves when the first of them runs. */
  async runAll(projectId: string) {
    // The ids come from the store, not from storage, so the project's plans must be loaded before.
    // At least one is needed, because the wait below ends only when one of them runs.
    const planIds = (appStore.get(testPlansAtom)[projectId] ?? []).map(({ id }) => id);
    // The subscription stands before the batch starts, so that the change to "running" cannot be
    // missed.
    const hasBegun = new Promise<void>(resolve => {
      const stop = appStore.sub(runPhaseAtom, () => {
        if (!planIds.some(id => getRunPhase(id) === 'running')) return;
        stop();
        resolve();
      });
    });
    startBatch(projectId, planIds, 'sequential');
    await hasBegun;
  },
  stopAll: stopBatch,
};

declare global {
  interface Window {
    projectStage: typeof stage;
  }
}

window.projectStage = stage;
