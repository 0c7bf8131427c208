/*
 * Plays plan runs in a real browser page and checks what the page of a plan, its chat and the list
 * of plans tell about them. A test saves a plan and opens its page, then either presses Run, so
 * that the replayed agents work through it, or puts a finished run into the store with storeRun
 * and looks at how it is judged. What the page shows is compared with what the repositories hold,
 * because a test that trusts the page alone would miss a change that was never saved. Locators
 * wait and try again, while plain reads of the store or of the marks do not, so these come after a
 * wait or inside a poll.
 */
import { issueFromCard } from '@zorvanta/engine-core';
import {
  appStore,
  batchRunAtom,
  changeTestPlanAction,
  chatRepo,
  createLabelAction,
  getPlatform,
  planDraftsAtom,
  storeRun,
  updateIssueStatus,
} from '@zorvanta/platform';
import type { PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { beforeAll, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderStepsText } from '../../parts/plan/stepsText.ts';
import { routePaths } from '../../routePaths.ts';
import { sampleResults, sampleRun } from '../design/sampleRuns.ts';
import { expectAccessible, openWindow, projectId } from '../stage.fixture.tsx';
import { button, openPlan, savePlan, startPlansStage } from './plansStage.fixture.tsx';

// The stage is set up once for the file and not before each test. This is why the tests give their
// plans different titles, and why a spy on a shared repository has to be taken off again by the
// test that put it there.
beforeAll(startPlansStage);

/**
 * Many numbers below rest on this list: three steps, of which the third alone verifies something,
 * by one strict criterion. It is STEPS[2] in code, but step 3 in results and on the page.
 */
const STEPS: PlanStep[] = [
  { type: 'action', text: 'Put three lamps into the cart' },
  { type: 'action', text: 'Reload the page' },
  { type: 'verify', text: 'Look at the cart', criteria: [{ check: 'It shows 3 items', strict: true }] },
];
/**
 * This is a function that gives a locator, so the region is looked up at the moment of use and
 * survives a change of page.
 */
const steps = () => page.getByRole('region', { name: /^Steps/ });
/**
 * Reads the aria-label of the images among the steps, in the order of the page. An image that is
 * named in another way, such as by its alternative text, gives null. The read is immediate, so a
 * mark that is still to come needs expect.poll around it.
 */
const marks = () =>
  steps()
    .getByRole('img')
    .elements()
    .map(mark => mark.ariaLabel);
/**
 * Replaces what stands in the message box and sends it with Enter. It returns without waiting for
 * an answer, which the caller has to look for.
 */
const say = async (text: string) => {
  await userEvent.fill(page.getByRole('textbox', { name: 'Message' }), text);
  await userEvent.keyboard('{Enter}');
};

test('what is being edited is run, goes on while the user is elsewhere, and a failed step says why', async () => {
  const { router, path, stored } = await openPlan('The cart fails', STEPS);
  // The editor takes the focus when it opens, and the keys below rely on that. Control and End put
  // the caret behind the last line, which is the criterion of step 3, so the new line becomes a
  // second criterion of the same step.
  await userEvent.click(button('Edit steps'));
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}- It shows the total');
  await userEvent.click(button('Run'));
  await expect.element(page.getByText('Live', { exact: true })).toBeVisible();
  // Nobody has pressed Save. STEPS gives step 3 one criterion and the typed line makes it two, so
  // Run must have stored the text first. The plan is read once here, which means that it has to be
  // stored by the time "Live" appears.
  expect((await stored())?.steps[2]?.criteria).toHaveLength(2);

  await router.navigate(routePaths.projectAssistant(projectId));
  // Without this wait the checks after the return could still be met by the page that is being
  // left, and would say nothing about a run that goes on in the meantime.
  await expect.element(steps()).not.toBeInTheDocument();
  await router.navigate(path);
  await expect.element(page.getByText('1 of 3 steps failed.').first()).toBeVisible();
  // Four images for three steps: one mark for each step, and a fourth image without an aria-label,
  // which reads as null.
  await expect.poll(marks).toEqual(['Passed', 'Passed', 'Failed', null]);
  await expect.element(page.getByText('Expected: It shows 3 items')).toBeVisible();
  await expect.element(page.getByText('Actual: The page shows "2 items".')).toBeVisible();
  await expect.element(page.getByRole('img', { name: 'The page at this step' })).toBeVisible();
  await expectAccessible();
});

test('no step moves when a run begins, and "Save" stands above even the longest plan', async () => {
  // Forty steps are more than the window can show at once, which the check of "Save" at the end
  // needs. They are counted from 0, so "Page 1" is the second step.
  const lines = Array.from(
    { length: 40 },
    (_, place): PlanStep => ({ type: 'action', text: `Page ${place}` }),
  );
  await openPlan('Forty pages', lines);
  // The agent tells of it, too.
  const step = steps().getByText('Page 1', { exact: true });
  await expect.element(step).toBeVisible();
  // toJSON turns the rectangle into a plain object. The numbers of a DOMRect are getters of its
  // prototype, and toEqual would not see a difference between two of them.
  const place = () => step.element().getBoundingClientRect().toJSON();
  // The first round starts from a plan that has never run, the second from one that still shows
  // what the stopped run left behind. Either could push the steps down in its own way.
  for (const isAgain of [false, true]) {
    const before = place();
    await userEvent.click(button('Run'));
    await expect.element(steps().getByRole('img', { name: 'Running' })).toBeVisible();
    // The place is read at once and not polled: a step that jumps and comes back later would pass
    // a poll. The message tells which of the two rounds has failed.
    expect(place(), isAgain ? 'again' : 'first').toEqual(before);
    await userEvent.click(page.getByTestId('stop-run-header'));
    // The next round measures the place and presses Run again, so the page has to be back at rest
    // first.
    await expect.element(button('Run')).toBeVisible();
  }
  await userEvent.click(button('Edit steps'));
  await userEvent.keyboard('{Control>}{End}{/Control}');
  // A ratio of 1 asks for the whole button. The caret stands at the end of forty lines by now, so
  // a button that scrolls away with the text would be out of sight.
  await expect.element(button('Save')).toBeInViewport({ ratio: 1 });
});

test('a second Enter while the steps are still being saved begins no second run', async () => {
  await openPlan('Entered twice', STEPS);
  await userEvent.click(button('Edit steps'));
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}- It shows the total');
  const { testPlans } = getPlatform().data;
  // The real method is taken before the spy replaces it. Looked up later, it would be the mock,
  // which would then call itself without end. The binding keeps the repository as its "this".
  const change = testPlans.change.bind(testPlans);
  // This promise holds the save open for as long as the test wants, so the second Enter falls into
  // the save by design and not by luck of timing.
  const saving = Promise.withResolvers<void>();
  const slowly = vi.spyOn(testPlans, 'change').mockImplementation(async (...changed) => {
    await saving.promise;
    return change(...changed);
  });
  // A spy without an implementation of its own counts the calls and lets them through, so the run
  // can go on as usual.
  const newChats = vi.spyOn(chatRepo, 'createSession');
  await say('run');
  await userEvent.keyboard('{Enter}');
  // Both presses of Enter have been made by now, and the waiting save may finish.
  saving.resolve();
  // The sessions are counted after the run has ended. Counted earlier, a second one that begins
  // late would be missed.
  await expect.element(page.getByText('Test passed').first()).toBeVisible();
  slowly.mockRestore();
  expect(newChats).toHaveBeenCalledTimes(1);
  newChats.mockRestore();
});

test('a pass with warnings names them, and a pass of other steps is none', async () => {
  const { id } = await openPlan('Judged by nobody', STEPS);
  const uncompared = 'The checks of step(s) 3 were not compared with the pages.';
  // The results are made from the very steps that the plan holds, so at first nothing about the
  // run looks out of date.
  const results = sampleResults(STEPS);
  const run = { testPlanId: id, projectId, terminationReason: 'completed' as const };
  // Place 2 counts from 0 and is step 3, the one that the summary speaks of.
  const warned = results.map((result, place) =>
    place === 2 ? { ...result, status: 'warning' as const } : result,
  );
  // The run goes straight into the store and no agent plays it. The open page has to take it up
  // without being loaded again.
  await storeRun(
    sampleRun({ ...run, id: 'warned', stepResults: warned, summary: uncompared, createdAt: Date.now() }),
  );
  await expect.element(page.getByText(/^Test passed with warnings/).first()).toBeVisible();
  await expect.element(page.getByText(uncompared)).toBeVisible();

  // Two calls of Date.now() can fall into the same millisecond. The added 1 makes this run the
  // later one, whose verdict must replace the warning.
  await storeRun(sampleRun({ ...run, id: 'passed', stepResults: results, createdAt: Date.now() + 1 }));
  await expect.element(page.getByText('All 3 steps passed.').first()).toBeVisible();
  // The plan has four steps from here on and the stored run has results for three, so its pass no
  // longer speaks for the plan as it stands.
  await appStore.set(changeTestPlanAction, {
    testPlanId: id,
    edit: plan => ({ ...plan, steps: [...plan.steps, { type: 'verify', text: 'Look at the total' }] }),
  });
  await expect.element(page.getByText(/^Passed before the plan was changed/).first()).toBeVisible();
  await expect.element(page.getByText('All 3 steps passed.')).not.toBeInTheDocument();
  await expect.element(button('Re-run test plan')).toBeVisible();
});

test('a failed step shows the page of its own run, also when the chat is about the run before', async () => {
  const { id } = await openPlan('The cart fails again', STEPS);
  // This run is played by the agents and leaves a picture of its own. The run that is stored below
  // has to replace that picture, although it never went through the chat of this page.
  await userEvent.click(button('Run'));
  const picture = page.getByRole('img', { name: 'The page at this step' });
  await expect.element(picture).toBeVisible();
  // A picture that differs from the one of the first run, so that the src at the end tells which
  // run it belongs to.
  const screenshotUrl = 'data:image/gif;base64,R0lGODlhAQABAAAAACw=';
  const look = { id: 'look', role: 'system' as const, actionName: 'screenshot', screenshotUrl };
  // This index counts from 1: 3 is the last of the three steps, the same one that STEPS[2] names.
  const actionArgs = { planStepIndex: 3 };
  // One millisecond later than now, so that this run and its message come after the run that was
  // just played.
  const timestamp = Date.now() + 1;
  await storeRun(
    sampleRun({
      ...{ id: 'elsewhere', testPlanId: id, projectId, createdAt: timestamp, status: 'failed' },
      stepResults: sampleResults(STEPS, 'failed', 'The cart is gone.'),
      messages: [{ ...look, actionArgs, timestamp }],
    }),
  );
  await expect.element(page.getByText('Actual: The cart is gone.')).toBeVisible();
  // The same locator as before finds the new picture, because it is resolved again whenever it is
  // used. It has to match a single image, so the old picture must be gone as well.
  await expect.element(picture).toHaveAttribute('src', screenshotUrl);
});

test('a plan that has failed on staging says where, and not that somebody has changed it', async () => {
  // Builds the same two steps for any host. The plan is saved with shop.test and the results are
  // made with staging.shop.test, so the address in the first text is all that differs between
  // them.
  const stepsIn = (host: string): PlanStep[] => [
    { type: 'action', text: `Open https://${host}/cart` },
    STEPS[2]!,
  ];
  const { id } = await openPlan('The cart on staging', stepsIn('shop.test'));
  const stepResults = sampleResults(stepsIn('staging.shop.test'), 'failed', 'It shows 2 items.');
  const run = { id: 'on-staging', testPlanId: id, projectId, status: 'failed' as const, stepResults };
  // The place of the run explains that difference. The verdict must therefore read "Test failed
  // at" with the host, and not speak of a plan that was changed after the run.
  await storeRun(sampleRun({ ...run, place: 'https://staging.shop.test', createdAt: Date.now() }));
  const banner = page.getByTestId('run-status-banner-failed');
  await expect.element(banner.getByText(/^Test failed at staging\.shop\.test/).first()).toBeVisible();
});

test('a verdict leads to the step that failed, which is no failure any more once it says something else', async () => {
  const pages = Array.from(
    { length: 40 },
    (_, place): PlanStep => ({ type: 'action', text: `Page ${place}` }),
  );
  // Forty actions and then the verifying step, which makes it number 41 and puts its reason far
  // below the edge of the window.
  const plan = [...pages, STEPS[2]!];
  const { id } = await openPlan('Forty pages and a cart', plan);
  const stepResults = sampleResults(plan, 'failed', 'It shows 2 items.');
  const run = { testPlanId: id, projectId, createdAt: Date.now(), status: 'failed' as const };
  await storeRun(sampleRun({ ...run, id: 'far-down', stepResults }));
  const reason = page.getByText('Actual: It shows 2 items.');
  // The reason has to begin out of sight, or the click on "Show failed step" would prove nothing.
  await expect.element(reason).not.toBeInViewport();
  await userEvent.click(button('Show failed step'));
  await expect.element(reason).toBeInViewport();

  // The wording "Look at the cart" stays and the criterion alone changes, from 3 items to 2. That
  // is enough for the old failure to belong to a step that no longer exists in this form.
  const rewritten = { ...STEPS[2]!, criteria: [{ check: 'It shows 2 items', strict: true }] };
  const edit = { testPlanId: id, edit: (now: TestPlanRecord) => ({ ...now, steps: [...pages, rewritten] }) };
  await appStore.set(changeTestPlanAction, edit);
  await expect.element(page.getByText('Failed before this step was changed:')).toBeVisible();
  await expect.element(reason).toBeVisible();
  // The old reason stays readable under its new heading, but the step must not carry the mark of a
  // failure. The marks are read once, which is fine after the two waits above.
  expect(marks()).not.toContain('Failed');
});

test('a run stops from the header, and a new one begins from there', async () => {
  await openPlan('A slow plan', STEPS);
  await userEvent.click(button('Run'));
  // A run that is stopped before it has begun leaves nothing to tell of.
  await expect.element(page.getByText('Step 1:').first()).toBeVisible();
  await userEvent.click(page.getByTestId('stop-run-header'));
  await expect.element(page.getByTestId('run-status-banner-user_stopped')).toBeVisible();
  // Run takes the focus after the stop, so someone at the keyboard can begin the next run without
  // searching for the button.
  await expect.element(button('Run')).toHaveFocus();
});

test('whoever deletes a plan that runs is told so, and its run ends', async () => {
  const { id, stored } = await openPlan('A slow plan to delete', STEPS);
  await userEvent.click(button('Run'));
  // The run has to be under way before the plan is deleted, as the question below warns of a run
  // that will be stopped.
  await expect.element(page.getByText('Step 1:').first()).toBeVisible();
  await userEvent.click(button('Delete test plan'));
  const question = page.getByRole('dialog');
  await expect.element(question.getByText(/the run will be stopped/)).toBeVisible();
  await userEvent.click(question.getByRole('button', { name: 'Delete' }));
  // The repository gives null for a plan that is gone. The deletion goes on after the click, hence
  // the poll.
  await expect.poll(stored).toBeNull();
  // The run outlives its plan: it can still be listed by the plan's id, and it has ended as
  // cancelled instead of staying open.
  const runs = await getPlatform().data.testPlanRuns.list({ testPlanId: id });
  expect(runs.map(({ status }) => status)).toEqual(['cancelled']);
});

test('a plan that fails by what was dismissed is changed by a click, and the offer is gone then', async () => {
  const { id } = await openPlan('Delivery costs', STEPS);
  // The id "free" ties three things together: this cause in the run, the issue that is built
  // below, and the status that decide sets. The offer to change the plan depends on all of them
  // meaning the same issue.
  const cause = { issueId: 'free', title: 'Delivery is free', expected: 'Delivery costs 4.90' };
  const stepResults = sampleResults(STEPS, 'failed', 'It costs 0.00');
  const run = { id: 'free', testPlanId: id, projectId, createdAt: Date.now(), status: 'failed' } as const;
  await storeRun(sampleRun({ ...run, stepResults, dismissedCauses: [cause] }));
  const issue = issueFromCard(
    {
      id: 'free',
      title: cause.title,
      description: '',
      severity: 'high',
      repro_steps: [],
      hasScreenshot: false,
    },
    { projectId, sessionId: 'another' },
  );
  // The issue has not been stored by this test, so it is handed over whole together with its new
  // status.
  const decide = (status: 'dismissed' | 'pending') =>
    appStore.set(updateIssueStatus, { issueId: 'free', status, fallbackIssue: issue });
  // The offer follows the decision in both directions: it comes with the dismissal, goes when the
  // issue is pending again, and returns with the next dismissal.
  await decide('dismissed');
  await expect.element(button('Change the plan')).toBeVisible();
  await decide('pending');
  await expect.element(button('Change the plan')).not.toBeInTheDocument();
  await decide('dismissed');
  await userEvent.click(button('Change the plan'));
  await userEvent.click(button('Apply'));
  // The issue is still dismissed here. The offer is gone because the change was applied, and not
  // because the decision was taken back.
  await expect.element(button('Change the plan')).not.toBeInTheDocument();
});

test('a proposed change is applied to the plan of today, and taken back only with its later edits in mind', async () => {
  const { id, stored } = await openPlan('Buy a lamp', STEPS);
  // Reads the stored plan anew at each call, so every comparison below sees what was saved and not
  // what the page shows.
  const texts = async () => (await stored())?.steps.map(({ text }) => text);
  await say('Please add the step with the cookies');
  await userEvent.click(button('Apply'));
  await expect.element(page.getByText('Step 1 added')).toBeVisible();
  // The new step goes to the front, which makes four: the cookies and then the three of STEPS.
  expect(await texts()).toEqual(['Close the message about cookies', ...STEPS.map(({ text }) => text)]);

  // An edit after the proposal was applied. It cuts the four steps to the first two, the cookies
  // and the lamps, so that Undo now has something to lose.
  await appStore.set(changeTestPlanAction, {
    testPlanId: id,
    edit: plan => ({ ...plan, steps: plan.steps.slice(0, 2) }),
  });
  await userEvent.click(button('Undo'));
  // The dialog is looked up again at each use, so this one locator serves the question that is
  // cancelled and the one that is confirmed.
  const question = page.getByRole('dialog');
  await userEvent.click(question.getByRole('button', { name: 'Cancel' }));
  // Cancel must leave the later edit alone: still two steps.
  expect(await texts()).toHaveLength(2);
  await userEvent.click(button('Undo'));
  await userEvent.click(question.getByRole('button', { name: 'Undo' }));
  await expect.element(button('Apply')).toBeVisible();
  // Undo brings back the plan from before the proposal, all three steps of it. The later cut to
  // two is lost with it, which is why the page has to ask first.
  expect(await texts()).toEqual(STEPS.map(({ text }) => text));
});

test('what was said about a plan stays, and answers arrive, when a teammate has run it on their machine', async () => {
  const { id } = await openPlan('Both talk about it', STEPS);
  await say('Please add the step with the cookies');
  await expect.element(button('Apply')).toBeVisible();
  // Stands in for a run on another computer: the plan now points to a chat session that this test
  // has never created here.
  const runElsewhere = (plan: TestPlanRecord) => ({ ...plan, chatSessionId: 'on-their-machine' });
  await appStore.set(changeTestPlanAction, { testPlanId: id, edit: runElsewhere });
  await say('Why did it fail?');
  await expect.element(page.getByText('The cart kept 2 items', { exact: false }).first()).toBeVisible();
  await expect.element(page.getByText('Please add the step with the cookies').first()).toBeVisible();
});

test('a proposal waits beyond the next run, and one that was applied right before the end is not offered again', async () => {
  const { router, path, stored } = await openPlan('Cut off', STEPS);
  await say('Please add the step with the cookies');
  await expect.element(button('Apply')).toBeVisible();
  // The run below gives the plan another session. The old id is kept to show that the proposal
  // does come from an earlier one.
  const { chatSessionId } = (await stored())!;
  await userEvent.click(button('Run'));
  await expect.element(page.getByText('All 3 steps passed.').first()).toBeVisible();
  expect((await stored())?.chatSessionId).not.toBe(chatSessionId);

  // Bound before the spy is set, so that the one call that may pass reaches the real method.
  const change = chatRepo.changeMessage.bind(chatRepo);
  // The first change of a message goes through. Those after it get a promise that never settles,
  // as if the window had been closed in the middle of writing.
  const changing = vi
    .spyOn(chatRepo, 'changeMessage')
    .mockImplementation(() => new Promise(() => {}))
    .mockImplementationOnce(change);
  await userEvent.click(button('Apply'));
  await expect.poll(async () => (await stored())?.steps).toHaveLength(STEPS.length + 1);
  // This is the moment of the cut: the plan already has its fourth step, but the second change of
  // the message has been asked for and never finished. Leaving earlier would test another case.
  await expect.poll(() => changing.mock.calls).toHaveLength(2);
  await router.navigate(routePaths.projectAssistant(projectId));
  await expect.element(steps()).not.toBeInTheDocument();
  // The page writes normally again from here, before it is opened anew.
  changing.mockRestore();
  await router.navigate(path);
  await expect.element(page.getByText('Step 1 added')).toBeVisible();
  // Still four steps and not five. The page has recognised the proposal as applied and has not
  // added its step a second time.
  expect((await stored())?.steps).toHaveLength(STEPS.length + 1);
});

test('a message that nobody could take goes back to whoever wrote it', async () => {
  await openPlan('A plan out of reach', STEPS);
  const written = 'Why does it fail?';
  // Every read of a plan fails until the spy is taken off, so the message finds no plan that it
  // could be about.
  const read = vi.spyOn(getPlatform().data.testPlans, 'get').mockRejectedValue(new Error('The disk is gone'));
  await say(written);
  await expect.element(page.getByText(/The disk is gone/)).toBeVisible();
  read.mockRestore();
  // Enter had sent the text away. It must stand in the box again word for word, so that nobody has
  // to write it twice.
  await expect.element(page.getByRole('textbox', { name: 'Message' })).toHaveValue(written);
  const chat = page.getByRole('region', { name: 'Chat about this plan' });
  // The hint of the chat is still there, so the message has not stayed behind as if it had been
  // sent.
  await expect.element(chat.getByText('Ask why a step failed', { exact: false })).toBeVisible();
});

test('a value in a new form is expected from then on, and nobody is asked again', async () => {
  // The plan expects "€24.00" as a confirmed value, while the replayed run meets the same amount
  // written as "EUR 24.00". That calls for a question and not for a failure.
  const grounding = {
    ...{ value: '€24.00', evidence: '', envKey: 'shop.test', status: 'confirmed' as const },
    ...{ observedAt: '', runId: '', greens: 3 },
  };
  const check = 'The total is right';
  const priced: PlanStep = { type: 'verify', text: 'Look at the total', criteria: [{ check, grounding }] };
  const { router, path, stored } = await openPlan('The price heals', [priced]);
  await userEvent.click(button('Run'));
  await userEvent.click(button('Accept'));
  await expect.element(page.getByText('Grounded value updated to "EUR 24.00"')).toBeVisible();
  // The new form replaces the old one in the plan itself, so the next run will compare with "EUR
  // 24.00".
  expect((await stored())?.steps[0]?.criteria?.[0]?.grounding?.value).toBe('EUR 24.00');
  // Leaving and coming back builds the page from what was stored. An answer that lived in the page
  // alone would be asked for again here.
  await router.navigate(routePaths.projectAssistant(projectId));
  await router.navigate(path);
  await expect.element(page.getByText('Test passed').first()).toBeVisible();
  await expect.element(button('Accept')).not.toBeInTheDocument();
});

test('behind folded sign-ins a step has the number that the chat and the editor give it', async () => {
  // Two steps that sign in as different accounts. They become steps 1 and 2, and the three of
  // STEPS follow as 3 to 5.
  const signIns = ['admin', 'member'].map(
    (credentialRole): PlanStep => ({
      ...{ type: 'setup', text: `Log in as ${credentialRole}` },
      ...{ authRole: 'login', credentialRole },
    }),
  );
  await openPlan('Two accounts', [...signIns, ...STEPS]);
  // This shows that the sign-ins are folded. Otherwise the right number below would be no
  // achievement.
  await expect.element(steps().getByText('Log in as member')).not.toBeInTheDocument();
  const last = steps().getByRole('listitem').filter({ hasText: 'Look at the cart' });
  // Two hidden steps and three visible ones make 5. Counting the visible rows would give a smaller
  // number, and the chat would then speak of another step than the page.
  await expect.element(last.getByText('5.')).toBeVisible();
  await say('Please remove the last step');
  await expect.element(page.getByText('Step 5 (remove)')).toBeVisible();
  await userEvent.click(button('Edit steps'));
  await expect
    .element(page.getByRole('textbox', { name: 'Steps', exact: true }))
    .toHaveValue(expect.stringContaining('5. Look at the cart'));
});

test('a sign-in that failed is not folded away', async () => {
  const signIn: PlanStep = { type: 'setup', text: 'Log in as admin', authRole: 'login' };
  const { id } = await openPlan('Nobody gets in', [signIn, ...STEPS]);
  const run = { id: 'locked', testPlanId: id, projectId, createdAt: Date.now(), status: 'failed' as const };
  // There is a result for the sign-in alone, as the run came no further. The three steps behind it
  // have none.
  const stepResults = sampleResults([signIn], 'failed', 'The password was refused.');
  await storeRun(sampleRun({ ...run, stepResults }));
  await expect.element(steps().getByText('The password was refused.')).toBeVisible();
  expect(marks()[0]).toBe('Failed');
});

test('plans of a label run in turn, and after a stop each tells how it ended', async () => {
  const { id: label } = await appStore.set(createLabelAction, { projectId, name: 'Nightly' });
  // The three plans share their steps and their label, and the titles tell them apart. The list
  // shows the latest first, so "The night passes" stands on top and the slow plan comes last.
  const titles = ['A slow plan of the night', 'They refuse the night', 'The night passes'];
  const ids: string[] = [];
  // Saved one after another, because the order of the list follows from the order in which they
  // were created.
  for (const title of titles) ids.push(await savePlan(title, STEPS, [label]));
  const from = renderStepsText(STEPS);
  // A draft holds the text that the editing began with and the text as it is now. Here they differ
  // by one added criterion.
  const draft = { from, text: `${from}\n- It shows the total` };
  appStore.set(planDraftsAtom, drafts => ({ ...drafts, [ids[0]!]: draft }));
  const router = await openWindow(routePaths.testPlans(projectId));
  await userEvent.click(button('Labels'));
  await userEvent.click(page.getByRole('checkbox', { name: 'Nightly' }));
  await userEvent.keyboard('{Escape}');
  const plans = () =>
    page
      .getByRole('list', { name: 'Test plans' })
      .getByRole('listitem')
      .elements()
      .map(row => row.textContent);
  await expect.poll(plans).toHaveLength(3);
  // The draft belongs to the first plan alone, and the list must say so at that row and at no
  // other.
  expect(plans().filter(text => text?.includes('Unsaved changes'))).toEqual([
    expect.stringContaining(titles[0]!),
  ]);
  await userEvent.click(button(/^Run \(3 of/));
  await expect
    .element(page.getByText(`"${titles[0]}" runs as it was last saved`, { exact: false }))
    .toBeVisible();
  // The two quick plans are through and the slow one is still running, which is the state in which
  // the stop below has to work.
  await expect.element(page.getByText('2/3 done')).toBeVisible();
  // The text may be half written.
  const saved = await getPlatform().data.testPlans.get(ids[0]!);
  // A batch runs the stored steps and leaves the draft unsaved, unlike Run on the page of a single
  // plan, which saves the text first.
  expect(saved?.steps).toEqual(STEPS);
  expect(appStore.get(planDraftsAtom)[ids[0]!]).toEqual(draft);
  await expectAccessible();

  // The batch goes on while its page is closed, and the page that is opened anew can still stop
  // it.
  await router.navigate(routePaths.projectAssistant(projectId));
  await router.navigate(routePaths.testPlans(projectId));
  await userEvent.click(page.getByTestId('batch-stop-btn'));
  await expect.poll(() => appStore.get(batchRunAtom)?.status).toBe('cancelled');
  // The stop touches the plan that was running. The two that had already ended keep their own
  // outcome: one passed, the other never started for want of a key.
  await expect
    .poll(plans)
    .toEqual([
      expect.stringMatching(/The night passes.*Test passed/),
      expect.stringMatching(/They refuse.*Did not start: .*key not set/),
      expect.stringMatching(/A slow plan.*Run stopped/),
    ]);
});
