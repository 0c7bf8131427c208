/*
 * Walks through the history and the run page in a real browser, in one long scenario over five
 * stored runs. It goes from the history to the failed run, then tries the ways to run again, a
 * read that fails, a run that does not exist and a draft that is not saved. The parts build on
 * each other: they share the records, the router and the state of the store, and each leaves
 * things as the next one needs them. The run that is really started comes last, as it adds a
 * record.
 */
import {
  appStore,
  createTestPlanAction,
  getPlatform,
  llmAccessAtom,
  planDraftsAtom,
  setRunPhase,
} from '@zorvanta/platform';
import type { PlanStep, TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { installReplayRunners } from '../../../../tests/stand/replay/replayRunner.ts';
import { renderStepsText } from '../../parts/plan/stepsText.ts';
import { routePaths } from '../../routePaths.ts';
import { sampleResults, sampleRun } from '../design/sampleRuns.ts';
import { expectAccessible, openWindow, projectId, startStage } from '../stage.fixture.tsx';

const HOUR = 3_600_000;
const steps: PlanStep[] = ['Open the cart', 'The total is right'].map(text => ({ text, type: 'action' }));

test('the history tells where a plan broke, and each run gives its reason and what its agent did', async () => {
  await startStage();
  await page.viewport(1440, 900);
  // The last part starts a run for real, so the replay runners must be in place before that.
  installReplayRunners({ stepMs: 50 });
  const now = Date.now();
  const { id: testPlanId } = await appStore.set(createTestPlanAction, {
    projectId,
    title: 'Checkout',
    steps,
  });
  // The age is in hours, and the fields come last so that they can replace what stands before
  // them. The failed run begins 4 hours ago and ends 75,000 ms later, which the history tells as
  // "took 1m 15s".
  const add = (id: string, age: number, fields: Partial<TestPlanV2Run>) =>
    sampleRun({ id, projectId, testPlanId, createdAt: now - age * HOUR, ...fields });
  const message = { id: 'm', role: 'model' as const, text: 'I looked into the cart.' };
  // An inline picture needs no server, and the same string can be compared with the source of the
  // image later on.
  const picture = 'data:image/gif;base64,R0lGODlhAQABAAAAACw=';
  const look = { actionName: 'screenshot', actionArgs: { planStepIndex: 2 }, screenshotUrl: picture };
  // The ages fall from 5 to 1, so the runs stand here from oldest to newest. The passed one comes
  // right before the failed one, which is why that failure is expected to be told as new.
  await getPlatform().data.testPlanRuns.bulkUpsert([
    add('passed', 5, { stepResults: sampleResults(steps) }),
    add('failed', 4, {
      status: 'failed',
      stepResults: sampleResults(steps, 'failed', 'The page shows "0 euros".'),
      // It ran on another machine: the web service has its pictures.
      videoUrl: 'https://videos.test/run.webm',
      messages: [
        { id: 'begin', role: 'user', text: 'Run test plan', timestamp: now - 2 },
        { id: 'look', role: 'system', ...look, timestamp: now - 1 },
        { ...message, timestamp: now },
      ],
      endedAt: now - 4 * HOUR + 75_000,
    }),
    add('retried', 3, { status: 'failed', supersededByRunId: 'refused' }),
    add('refused', 2, { status: 'error', errorMessage: 'The key was refused.' }),
    // Its window is gone, and nobody has said so in its record.
    add('lost', 1, { status: 'running' }),
  ]);
  // The window opens only after the records are written, so the history finds all of them in its
  // first read.
  const router = await openWindow(routePaths.testPlanHistory(projectId, testPlanId));

  const row = (id: string) => page.getByTestId(`run-${id}`);
  // The words may be part of a longer line, so the match is not exact.
  const expectTold = (id: string, words: string) =>
    expect.element(row(id).getByText(words, { exact: false })).toBeVisible();
  await expectTold('lost', 'Run ended unexpectedly');
  await expectTold('refused', 'The key was refused.');
  await expectTold('retried', 'RETRIED');
  await expectTold('failed', 'Newly failing: The total is right');
  await expectTold('failed', 'took 1m 15s');
  await expectAccessible();

  await userEvent.click(row('failed').getByRole('link'));
  await expect.element(page.getByRole('heading', { name: 'Test failed' })).toBeVisible();
  await expect.element(page.getByText('The page shows "0 euros".')).toBeVisible();
  await expect.element(page.getByText('I looked into the cart.')).toBeVisible();
  await expect
    .element(page.getByRole('img', { name: 'The page at this step' }))
    .toHaveAttribute('src', picture);
  await expect.element(page.getByRole('button', { name: 'Watch the recording' })).toBeVisible();
  await expectAccessible();

  // A run needs a key, and must not push aside the one that goes on or waits.
  const again = page.getByRole('button', { name: 'Re-run test plan' });
  const setKey = (hasKey: boolean) =>
    appStore.set(llmAccessAtom, access => ({ ...access, initialized: true, hasKey }));
  setKey(false);
  await expect.element(page.getByRole('button', { name: 'Setup Access' })).toBeVisible();
  setKey(true);
  await expect.element(again).toBeVisible();
  // "starting" is neither idle nor completed, so the button has to go. The phase is set back
  // afterwards because the last part clicks that button.
  setRunPhase(testPlanId, 'starting');
  await expect.element(again).not.toBeInTheDocument();
  setRunPhase(testPlanId, 'idle');
  await expect.element(again).toBeVisible();

  // Only the next read is rejected, and later ones reach the real method again. So the page first
  // shows the failure, and "Try again" then finds the run. The spy has to be there before the
  // navigation that triggers the read.
  const read = vi.spyOn(getPlatform().data.testPlanRuns, 'get').mockRejectedValueOnce(new Error('No disk'));
  await router.navigate(routePaths.testPlanRunDetail(projectId, testPlanId, 'passed'));
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect.element(page.getByRole('heading', { name: 'Test passed' })).toBeVisible();
  read.mockRestore();

  // A run that is not stored is no failed read, so there is nothing to try again and the way back
  // is what counts. It also returns to the history, where the next click needs its rows.
  await router.navigate(routePaths.testPlanRunDetail(projectId, testPlanId, 'nothing'));
  await userEvent.click(page.getByRole('button', { name: 'Back to history' }));
  await expect.element(row('passed')).toBeVisible();

  // What waits in the editor is not in sight here, and may be half written.
  const from = renderStepsText(steps);
  // The draft holds the two stored steps and a third one, so a run that took the draft would show
  // three texts below.
  appStore.set(planDraftsAtom, { [testPlanId]: { text: `${from}\n3. Pay`, from } });
  await userEvent.click(row('failed').getByRole('link'));
  await userEvent.click(again);
  await expect.element(page.getByText('without your unsaved changes', { exact: false })).toBeVisible();
  const runs = () => getPlatform().data.testPlanRuns.list({ testPlanId, limit: '1' });
  // Until the first listed run has results this gives undefined, and the poll goes on asking. It
  // ends when the texts are exactly those of the two stored steps.
  const texts = async () => (await runs())[0]?.stepResults?.map(({ step }) => step?.text);
  await expect.poll(texts).toEqual(steps.map(({ text }) => text));
  // Running the plan must not cost the user the draft, so the third step still has to be in it.
  expect(appStore.get(planDraftsAtom)[testPlanId]?.text).toContain('3. Pay');
});
