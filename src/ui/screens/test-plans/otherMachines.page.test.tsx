/*
 * Checks what a plan's page and the list of plans do when something else changes the same records:
 * another machine, a teammate or another window. The tests play that other side by writing
 * straight to the platform's data or by setting an atom, and then watch what this window shows and
 * stores. The first four deal with steps edited on both sides, the next ones with runs and batches
 * begun elsewhere, and the last with runs that cannot be read.
 */
import {
  appStore,
  batchRunAtom,
  getPlatform,
  loadLatestRunAction,
  loadProjectTestPlansAction,
  overtakenStepsAtom,
  planDraftsAtom,
  setWebClient,
} from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { FakeWebService } from '../../../../packages/platform/src/records/cloud/webService.fixture.ts';
import { routePaths } from '../../routePaths.ts';
import { sampleRun } from '../design/sampleRuns.ts';
import { openWindow, projectId } from '../stage.fixture.tsx';
import { button, openPlan, savePlan, startPlansStage } from './plansStage.fixture.tsx';

// The stage is started once for the whole file, so what one test stores is still there for the
// next. That is why the tests open plans under titles of their own and put back what they replace.
beforeAll(startPlansStage);

const step = (text: string): PlanStep => ({ type: 'action', text });
const STEPS = [step('Put a lamp into the cart'), step('Pay by card')];
/**
 * A locator looks for its element anew at each use, so it can be made before a page is open.
 */
const text = page.getByRole('textbox', { name: 'Steps', exact: true });

/** As another machine does it: this window has not heard of it. */
const changeElsewhere = (id: string, steps: PlanStep[]) =>
  getPlatform().data.testPlans.change(id, plan => ({ ...plan, steps }));

test('steps that were added elsewhere since the user began to write stay', async () => {
  const { id, stored } = await openPlan('Both add a step', STEPS);
  await userEvent.click(button('Edit steps'));
  // Control and End put the cursor behind the last step; the new line then becomes a third step.
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}3. Log out');
  // The other side adds one step in front and one at the end, while the editor still builds on the
  // two it began with.
  await changeElsewhere(id, [step('Open the shop'), ...STEPS, step('Look at the bill')]);
  await userEvent.click(button('Save'));
  await expect.element(button('Edit steps')).toBeVisible();
  // Nothing is lost from either side: the step in front stays first, and where both added at the
  // end, the user's "Log out" comes after "Look at the bill".
  expect((await stored())?.steps.map(each => each.text)).toEqual([
    ...['Open the shop', 'Put a lamp into the cart', 'Pay by card'],
    ...['Look at the bill', 'Log out'],
  ]);
});

test('steps that were rewritten elsewhere too are replaced only after the user has seen them', async () => {
  const { id, stored } = await openPlan('Both rewrite a step', STEPS);
  await userEvent.click(button('Edit steps'));
  await userEvent.keyboard('{Control>}{End}{/Control} in euros');
  // The first step is new and the second is untouched, but the payment step is reworded on both
  // sides, which cannot be merged.
  const theirs = [step('Open the shop'), STEPS[0]!, step('Pay by card in dollars')];
  await changeElsewhere(id, theirs);
  await userEvent.click(button('Save'));
  await expect
    .element(page.getByText('Nothing was saved: The same steps were changed', { exact: false }))
    .toBeVisible();
  // The refused save must have left the stored plan exactly as the other side wrote it.
  expect((await stored())?.steps).toEqual(theirs);
  await userEvent.click(page.getByText('The plan as it is now'));
  await expect.element(page.getByText('3. Pay by card in dollars', { exact: false })).toBeVisible();
  // The user's own text has to outlast the refusal, still with its two steps and numbers.
  await expect.element(text).toHaveValue('1. Put a lamp into the cart\n2. Pay by card in euros');

  // The same button now goes through, since the other version has been shown. It replaces just the
  // step in dispute: "in euros" wins over "in dollars", and "Open the shop" from the other side
  // stays.
  await userEvent.click(button('Save'));
  await expect.element(button('Edit steps')).toBeVisible();
  expect((await stored())?.steps.map(each => each.text)).toEqual([
    ...['Open the shop', 'Put a lamp into the cart', 'Pay by card in euros'],
  ]);
});

test('what the user was writing when the plan was deleted elsewhere can be saved as a new one', async () => {
  const { id } = await openPlan('Deleted meanwhile', STEPS);
  await userEvent.click(button('Edit steps'));
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}3. Log out');
  await getPlatform().data.testPlans.delete(id);
  // Unlike a change of steps, the deletion is made known to this window by loading the list again;
  // that is when the editor can offer a new plan.
  await appStore.set(loadProjectTestPlansAction, projectId);
  await userEvent.click(button('Save as a new plan'));
  await expect.element(button('Edit steps')).toBeVisible();
  const plans = await getPlatform().data.testPlans.list({ projectId });
  // If no plan of that title was stored, texts is undefined and the comparison below fails.
  const texts = plans.find(({ title }) => title === 'Unsaved steps')?.steps.map(each => each.text);
  expect(texts).toEqual(['Put a lamp into the cart', 'Pay by card', 'Log out']);
  // Once its text lives in the new plan, the draft must not stay behind under the deleted plan's
  // id.
  expect(appStore.get(planDraftsAtom)[id]).toBeUndefined();
});

test('steps that came too late for the service are a draft of their plan', async () => {
  const { id } = await openPlan('Changed without the service', STEPS);
  const steps = [...STEPS, step('Log out')];
  // Setting the atom stands in for a save that was overtaken: steps is what the user wanted, from
  // is what they started with.
  appStore.set(overtakenStepsAtom, { [id]: { title: 'Changed without the service', steps, from: STEPS } });
  await expect.element(page.getByText('Your steps are kept as a draft', { exact: false })).toBeVisible();
  const from = '1. Put a lamp into the cart\n2. Pay by card';
  // A draft keeps both versions as numbered text, so the two steps become two lines and the added
  // one becomes "3. Log out".
  expect(appStore.get(planDraftsAtom)[id]).toEqual({ from, text: `${from}\n3. Log out` });
  // The steps have moved into the draft, so the atom has to be emptied of them.
  expect(appStore.get(overtakenStepsAtom)).toEqual({});
});

test('a run of a teammate shows until it has ended, and nobody here can stop it', async () => {
  setWebClient(new FakeWebService());
  // Runs when the test ends, even if it failed, so that the fake service does not reach into later
  // tests.
  onTestFinished(() => setWebClient(undefined));
  const { id } = await openPlan('A teammate runs it', STEPS);
  const run = sampleRun({
    id: 'theirs',
    testPlanId: id,
    projectId,
    createdAt: Date.now(),
    status: 'running',
  });
  const { testPlanRuns } = getPlatform().data;
  await testPlanRuns.upsert({ ...run, updatedAt: Date.now() });
  // The record alone is not announced here, so the page is told to load the latest run.
  await appStore.set(loadLatestRunAction, id);
  await expect.element(button('Running')).toBeDisabled();
  await expect.element(page.getByRole('button', { name: /^Stop/ })).not.toBeInTheDocument();
  // This time the test calls no loading action: the page has to notice the end of a run that it
  // shows as running.
  await testPlanRuns.upsert({ ...run, status: 'passed', updatedAt: Date.now() });
  await expect.element(page.getByText('Test passed').first()).toBeVisible();
  await expect.element(button('Run')).toBeEnabled();
});

test('no second run is offered for a plan that the batch of another window has just begun', async () => {
  const { id: testPlanId } = await openPlan('Its turn in a batch', STEPS);
  await expect.element(button('Run')).toBeEnabled();
  const about = { batchRunId: 'b0', projectId, mode: 'sequential', startedAt: 1, status: 'running' } as const;
  // No run is stored for the plan. Its entry in the batch is the one sign that it is under way,
  // and that has to be enough to disable the button.
  const entries = [{ testPlanId, testPlanTitle: 'Its plan', status: 'running' as const }];
  appStore.set(batchRunAtom, { ...about, entries });
  onTestFinished(() => appStore.set(batchRunAtom, null));
  await expect.element(button('Running')).toBeDisabled();
});

// Two occasions on which the window has to look again at the latest run. The first needs no plan
// and ignores the id; the second reports a finished batch that has the plan among its entries.
test.each([
  ['the user comes back', () => window.dispatchEvent(new Event('focus'))],
  [
    'the batch of another window is done with it',
    (testPlanId: string) => {
      const entries = [{ testPlanId, testPlanTitle: 'Its plan', status: 'failed' as const }];
      const about = { batchRunId: 'b1', projectId, mode: 'sequential' as const, startedAt: 1 };
      appStore.set(batchRunAtom, { ...about, status: 'completed', entries });
      onTestFinished(() => appStore.set(batchRunAtom, null));
    },
  ],
])('a pass that a run elsewhere has overtaken is none when %s', async (_when, tell) => {
  setWebClient(new FakeWebService());
  onTestFinished(() => setWebClient(undefined));
  const { id } = await openPlan('It fails elsewhere since', STEPS);
  const { testPlanRuns } = getPlatform().data;
  const run = { testPlanId: id, projectId, createdAt: Date.now(), updatedAt: Date.now() };
  // The plan's id is part of the run's id, so the two rounds of this test do not overwrite each
  // other's runs.
  await testPlanRuns.upsert(sampleRun({ ...run, id: `before-${id}`, status: 'passed' }));
  await appStore.set(loadLatestRunAction, id);
  await expect.element(page.getByText('Test passed').first()).toBeVisible();
  // Index 1 is expected on screen as "Step 1", so the results count from one, unlike the active
  // step that StepsPanel hands on, which starts at 0.
  const stepResults = [{ stepIndex: 1, status: 'failed' as const, note: 'There is no lamp.' }];
  // The added millisecond makes this run the newer one even if the clock has not moved since run
  // was put together.
  const failed = {
    ...run,
    id: `since-${id}`,
    status: 'failed' as const,
    createdAt: Date.now() + 1,
    stepResults,
  };
  await testPlanRuns.upsert(sampleRun(failed));
  // Called after the failed run is stored, because the window would otherwise look again and find
  // the old pass.
  tell(id);
  await expect.element(page.getByText('Step 1: There is no lamp.')).toBeVisible();
  await expect.element(page.getByText('Test passed')).not.toBeInTheDocument();
});

test('a list that stays open all day tells what has failed elsewhere since', async () => {
  setWebClient(new FakeWebService());
  onTestFinished(() => setWebClient(undefined));
  // Timeouts stay real, since the wait further down relies on one. Date and the intervals are
  // faked so that minutes can pass at once.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  // performance.now() is not among the faked clocks, so it sets the title apart, and the filter
  // below finds a single row.
  const title = `Watched from afar at ${performance.now()}`;
  const testPlanId = await savePlan(title, STEPS);
  const { testPlanRuns } = getPlatform().data;
  const run = { testPlanId, projectId, updatedAt: Date.now() };
  await testPlanRuns.upsert(
    sampleRun({ ...run, id: `morning-${testPlanId}`, createdAt: 1, status: 'passed' }),
  );
  await openWindow(routePaths.testPlans(projectId));
  const row = page.getByRole('main').getByRole('listitem').filter({ hasText: title });
  await expect.element(row.getByText('Test passed')).toBeVisible();
  // Each place that shows the plan reads it once when it comes into view.
  await new Promise(resolve => setTimeout(resolve, 500));
  // Stored after the first readings are over, so a later reading has to find it. With createdAt 2
  // against 1 it is the newer run.
  await testPlanRuns.upsert(sampleRun({ ...run, id: `noon-${testPlanId}`, createdAt: 2, status: 'failed' }));
  // Moves the faked clock on by 300,000 ms and fires the intervals that fall due on the way.
  vi.advanceTimersByTime(5 * 60_000);
  await expect.element(row.getByText('Test failed')).toBeVisible();
});

test('a plan whose runs cannot be read does not count as never run', async () => {
  // Each call fails until the mock is restored, so a repeated reading in between cannot hide the
  // failure.
  const list = vi
    .spyOn(getPlatform().data.testPlanRuns, 'list')
    .mockRejectedValue(new Error('The web service answered 503'));
  await openPlan('Its runs are out of reach', STEPS);
  await expect.element(page.getByText('The runs could not be loaded')).toBeVisible();
  await expect.element(page.getByText('Not run yet')).not.toBeInTheDocument();
  // Has to come before the click, so that the retry reaches the real list and finds that there are
  // no runs.
  list.mockRestore();
  await userEvent.click(button('Try again'));
  await expect.element(page.getByText('Not run yet')).toBeVisible();
});
