// What a large project costs, beside a small one: opening its pages, searching, saving, and running all of it.
import type { Page } from 'playwright-core';
import { median, type Report } from './figure.ts';
import { onStage } from './stage.ts';

/**
 * The ids are more than labels: openBoth files its times under them, and the plan ids used in the
 * page begin with them. The names of the figures spell out 500 and 5,000, so they must change with
 * these numbers.
 */
const SMALL = { id: 'small', plans: 10, runs: 50 };
const LARGE = { id: 'large', plans: 500, runs: 5000 };
const ROUNDS = 9;

/** What the page offers; its own types need the page's compiler settings. */
declare const projectStage: {
  paths: Record<string, (projectId: string, planId?: string) => string>;
  fill(projectId: string, planCount: number, runCount: number): Promise<void>;
  loadProjects(): Promise<void>;
  forget(projectId: string, planId: string): void;
  goTo(path: string): Promise<void>;
  save(planId: string): Promise<unknown>;
  runAll(projectId: string): Promise<void>;
  stopAll(): Promise<void>;
};

/** Each page, and what shows that it is there. */
const PAGES = {
  'list of plans': { path: 'testPlans', sign: '[aria-label="Test plans"] li' },
  dashboard: { path: 'dashboard', sign: '#by-test-plan' },
  "plan's page": { path: 'testPlan', sign: '[data-testid="test-plan-detail"] ol li' },
  "plan's history": { path: 'testPlanHistory', sign: '[aria-label="Runs"] li' },
};

export async function measureProjects(report: Report): Promise<void> {
  await onStage('src/ui/screens/runs/projectStage.fixture.tsx', async page => {
    await page.waitForFunction('window.projectStage');
    for (const { id, plans, runs } of [SMALL, LARGE]) {
      // The function is sent to the page as source and sees nothing of this module, so the numbers
      // travel as its argument.
      await page.evaluate(([id, plans, runs]) => projectStage.fill(id, plans, runs), [
        id,
        plans,
        runs,
      ] as const);
    }
    await page.evaluate(() => projectStage.loadProjects());

    for (const name of ['list of plans', 'dashboard'] as const) {
      // The small project is opened too, but this goal is a fixed time, so only the large one
      // counts.
      const [, large] = await openBoth(page, name);
      report({
        name: `opening the ${name} of 500 plans and 5,000 runs`,
        value: large,
        unit: 'ms',
        goal: 500,
      });
    }
    for (const name of ["plan's page", "plan's history"] as const) {
      const [small, large] = await openBoth(page, name);
      // Here the goal is relative: a page that shows one plan should hardly notice the others.
      // With 40 ms for the small project and 50 for the large, the goal is 60 and the ratio 1.25.
      report({
        name: `opening a ${name} among 500 plans, against 10`,
        ...{ value: large, unit: 'ms', against: small, ratio: large / small, goal: 1.5 * small },
      });
    }
    await measureWork(page, report);
  });
}

async function openBoth(page: Page, name: keyof typeof PAGES): Promise<[small: number, large: number]> {
  const times: Record<string, number[]> = { small: [], large: [] };
  // Ten rounds, of which nine count. Small and large alternate within a round, so a slow spell of
  // the machine touches both.
  for (let round = 0; round <= ROUNDS; round++) {
    for (const { id } of [SMALL, LARGE]) {
      const time = await page.evaluate(timeToOpen, { id, ...PAGES[name] });
      if (round > 0) times[id].push(time); // the first one loads the page's code
    }
  }
  return [median(times.small), median(times.large)];
}

/** Runs in the page, and ends when the next frame is drawn. */
async function timeToOpen({ id, path, sign }: { id: string; path: string; sign: string }): Promise<number> {
  // A frame's callback runs before the frame is painted; the timeout set inside it comes after
  // that. Functions that run in the page each define this themselves, because they cannot reach a
  // shared helper here.
  const drawn = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)));
  // Plan 3 has to exist in both projects.
  const planId = `${id}-plan-3`;
  // The sidebar of the project is there already, as it is for a user.
  await projectStage.goTo(projectStage.paths.issues(id));
  projectStage.forget(id, planId);
  // Gives what the move to the issues page has set off time to finish, so that it is not counted
  // as part of the opening.
  await new Promise(resolve => setTimeout(resolve, 300));
  await drawn();
  const start = performance.now();
  // Not awaited, because the clock stops when the sign is on the page, not when the navigation
  // says it is done. The sign must not occur on the issues page, or the wait would end at once.
  void projectStage.goTo(projectStage.paths[path](id, planId));
  while (!document.querySelector(sign)) await drawn();
  // The sign has only been found in the document so far; one more frame brings it to the screen.
  await drawn();
  return performance.now() - start;
}

async function measureWork(page: Page, report: Report): Promise<void> {
  // The time is thrown away. This call puts the large project's list on the page, where
  // slowestKeyPress needs its filter.
  await page.evaluate(timeToOpen, { id: LARGE.id, ...PAGES['list of plans'] });
  const keys: number[] = [];
  for (let round = 0; round < ROUNDS; round++) keys.push(await page.evaluate(slowestKeyPress));
  report({ name: 'slowest key press in the filter of 500 plans', value: median(keys), unit: 'ms', goal: 50 });

  const saves: number[] = [];
  for (let round = 0; round < ROUNDS; round++) saves.push(await page.evaluate(timeToSave));
  report({ name: 'saving one of 500 plans', value: median(saves), unit: 'ms', goal: 50 });

  const starts: number[] = [];
  for (let round = 0; round < 3; round++) {
    starts.push(await page.evaluate(timeToRun));
    // Ends the runs of this round, so that the next one does not start on top of them. The
    // stopping itself is not timed.
    await page.evaluate(() => projectStage.stopAll());
  }
  report({
    name: 'from Run until the first of 500 plans starts',
    value: median(starts),
    unit: 'ms',
    goal: 2000,
  });
}

/** Runs in the page: from a key press until the letter shows. */
async function slowestKeyPress(): Promise<number> {
  const drawn = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)));
  const field = document.querySelector<HTMLInputElement>('main input[type="search"]');
  if (!field) throw new Error('The list of plans has no filter.');
  let slowest = 0;
  // Types three letters and deletes them again, so both narrowing and widening the list are timed.
  // Ending with an empty field gives the next round the full list.
  for (const text of ['v', 'vo', 'vou', 'vo', 'v', '']) {
    await drawn();
    const start = performance.now();
    // React puts a value setter of its own on the field to remember what it holds, and ignores an
    // input event that brings nothing new. Calling the prototype's setter goes past it, so the
    // event counts as real typing.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text);
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    await drawn();
    slowest = Math.max(slowest, performance.now() - start);
    // Outside the measured time: work that the list puts off until after a key press can finish
    // before the next.
    await new Promise(resolve => setTimeout(resolve, 100));
  }
  return slowest;
}

/** Runs in the page. */
async function timeToSave(): Promise<number> {
  const start = performance.now();
  // The id is written out because LARGE does not exist in the page.
  await projectStage.save('large-plan-7');
  return performance.now() - start;
}

/** Runs in the page. */
async function timeToRun(): Promise<number> {
  const start = performance.now();
  // The clock stops when the promise of runAll resolves, so the figure is only as good as that
  // moment.
  await projectStage.runAll('large');
  return performance.now() - start;
}
