/*
 * Pins down how a run's status, termination reason, step results and circumstances become the
 * mark, title and text that a user reads. A table of typical runs checks the wording, and separate
 * tests cover warnings and plans that were edited after the run. At the end, a grid crosses each
 * termination reason with six statuses, comparing mark and title alone.
 */
import type {
  PlanStep,
  RunTerminationReason,
  TestPlanRunStatus,
  TestPlanV2Run,
  TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { describeRun, type EndedRun, type RunCircumstances } from './runOutcome.ts';

/**
 * Step numbers start at 1. The results carry no step and no note, so tests that need those add
 * them.
 */
const results = (...statuses: TestPlanV2StepResult['status'][]): TestPlanV2StepResult[] =>
  statuses.map((status, place) => ({ stepIndex: place + 1, status }));

/**
 * `expected` has the form "mark: title. text" and may stop early. One that ends right after the
 * title, such as "stopped: Run stopped. ", leaves the text open.
 */
const CASES: [what: string, Partial<EndedRun>, RunCircumstances, expected: string][] = [
  [
    'all passed',
    { status: 'passed', stepResults: results('passed', 'passed') },
    {},
    'passed: Test passed. All 2 steps passed.',
  ],
  [
    'one failed',
    { status: 'failed', stepResults: results('passed', 'failed') },
    {},
    'failed: Test failed. 1 of 2 steps failed.',
  ],
  [
    'stopped by the user',
    { status: 'cancelled', terminationReason: 'user_stopped' },
    {},
    'stopped: Run stopped. ',
  ],
  [
    'a refused connection is named, and nobody speaks of usage with an own key',
    { status: 'error', terminationReason: 'error', errorMessage: 'The shop refused the connection' },
    {},
    'warning: Run failed. The shop refused the connection.',
  ],
  [
    'a managed key was not charged',
    { status: 'error', errorMessage: 'The shop did not answer.' },
    { hasManagedKey: true },
    'warning: Run failed. The shop did not answer. No usage charged.',
  ],
  [
    'its window was closed',
    { status: 'error', terminationReason: 'cut_off', errorMessage: 'The window was closed.' },
    {},
    'warning: Run ended unexpectedly. The window was closed. Re-run the plan to retry.',
  ],
  [
    'it runs, and nobody runs it',
    { status: 'running' },
    { isLost: true },
    'warning: Run ended unexpectedly. The run never came to an end.',
  ],
  ['it runs', { status: 'running' }, {}, 'running: Running. '],
  [
    'a pass that was cut short says so',
    {
      status: 'passed',
      terminationReason: 'supervisor_halted',
      stepResults: results('passed', 'warning', 'warning'),
    },
    {},
    'warning: Run stopped. 1 of 3 steps passed, 2 warnings — see the Steps panel for details. We stopped this run before it finished',
  ],
  [
    'blocked by an issue of the app',
    { status: 'blocked', terminationReason: 'blocked_by_issue', summary: 'It asks for a code' },
    {},
    'failed: Blocked by a reported issue. It asks for a code.',
  ],
  [
    'a failure at a dead control is a failure',
    {
      status: 'failed',
      terminationReason: 'control_unresponsive',
      stepResults: results('passed', 'failed'),
    },
    {},
    'failed: Test failed. 1 of 2 steps failed — see the Steps panel for details. A control on the page',
  ],
  [
    'a pass that nobody has compared is none to rely on',
    { status: 'passed', terminationReason: 'completed', stepResults: results('passed', 'warning') },
    {},
    'warning: Test passed with warnings. 1 of 2 steps passed, 1 warning.',
  ],
  [
    'all steps were skipped',
    { status: 'passed', terminationReason: 'completed', stepResults: results('skipped') },
    {},
    'warning: Nothing was proven. ',
  ],
];

test.each(CASES)('how a run ended: %s', (_what, run, circumstances, expected) => {
  // The empty list stands in for runs that name no results; a case's own `stepResults` replaces
  // it.
  const { mark, title, text } = describeRun({ stepResults: [], ...run } as TestPlanV2Run, circumstances);
  // Cutting the outcome to the length of `expected` makes this a comparison of beginnings. Words
  // added after that point do not break a case, while an outcome that is too short does.
  expect(`${mark}: ${title}. ${text}`.slice(0, expected.length)).toBe(expected);
});

// In the first row the agent's praise moves to `agentSummary`, and the note of the warned step
// takes its place. In the second the told text already gives a reason, so it is split at "Model
// summary:" and the note is not used.
test.each([
  ['All is well.', 'Step 2: Nobody looked', 'All is well.'],
  ['Step 2 was not compared. Model summary: All is well.', 'Step 2 was not compared.', 'All is well.'],
])('a warning is not explained with the praise of its agent: %s', (told, summary, agentSummary) => {
  const [first, second] = results('passed', 'warning');
  // Only the second step has a note, which is where "Step 2: Nobody looked" comes from.
  const run = { status: 'passed' as const, stepResults: [first!, { ...second!, note: 'Nobody looked' }] };
  expect(describeRun({ ...run, summary: told })).toMatchObject({ summary, agentSummary });
});

test('a failure is told as one of the steps that ran, whatever their numbers are by now', () => {
  // Only "Look" is a verifying step; it is the one that fails below.
  const [open, look, pay, leave] = ['Open', 'Look', 'Pay', 'Leave'].map(
    (text): PlanStep => ({ text, type: text === 'Look' ? 'verify' : 'action' }),
  ) as [PlanStep, PlanStep, PlanStep, PlanStep];
  // Each result keeps the step as it was when it ran, which lets the outcome be compared with a
  // plan edited since.
  const stepResults = results('passed', 'failed', 'passed').map((result, place) => ({
    ...result,
    note: 'It is empty',
    step: [open, look, pay][place],
  }));
  const run = { status: 'failed' as const, stepResults, summary: 'Failed: step 2. It is empty' };
  // Describes the same run against whatever plan is passed, so the differences below come from the
  // plan alone.
  const outcomeOf = (...planSteps: PlanStep[]) => {
    const { title, summary } = describeRun(run, { planSteps });
    return `${title}. ${summary}`;
  };
  // The step is quoted by its words here, because "step 2" would point to another or a changed
  // step in the present plan.
  const before = 'Failed before the plan was changed. "Look": It is empty';
  // "Look" has moved from second to third place, and "Pay" now stands where the failure was.
  expect(outcomeOf(open, pay, look)).toBe(before);
  // The order is as it was, but "Look" now has a criterion that it lacked when it ran. That counts
  // as a change too.
  expect(outcomeOf(open, { ...look, criteria: [{ check: 'It is full' }] }, pay)).toBe(before);
  // The run broke off before the last step.
  expect(outcomeOf(open, look, pay, leave)).toBe('Test failed. Failed: step 2. It is empty');
});

// The plan opens shop.test while the run opened staging.shop.test. The first row shows that this
// difference alone does not make the plan a changed one; the other two change the criterion, and
// the title says so for a failure and a pass alike.
test.each([
  ['failed', 'It is open', 'Test failed'],
  ['failed', 'It is full', 'Failed before the plan was changed'],
  ['passed', 'It is open', 'Passed before the plan was changed'],
] as const)('a plan that has %s on staging, and now expects "%s": %s', (status, expected, told) => {
  const stepsIn = (host: string, check: string): PlanStep[] => [
    { type: 'action', text: `Open https://${host}/cart` },
    { type: 'verify', text: 'Look', criteria: [{ check }] },
  ];
  const ran = stepsIn('staging.shop.test', 'It is open');
  // The opening step passes in each row; the looking step takes the row's status.
  const stepResults = results('passed', status).map((result, place) => ({ ...result, step: ran[place] }));
  const run = { status, stepResults, place: 'https://staging.shop.test' };
  expect(describeRun(run, { planSteps: stepsIn('shop.test', expected) }).title).toBe(told);
});

/**
 * The order matters: each list in the grid below gives its expected outcomes by position in this
 * one.
 */
const STATUSES = ['passed', 'failed', 'blocked', 'error', 'cancelled', 'running'] as const;
const [PASSED, WARNED] = ['passed: Test passed', 'warning: Test passed with warnings'];
const [FAILED, ISSUE] = ['failed: Test failed', 'failed: Blocked by a reported issue'];
const [BROKEN, HALTED, STOPPED] = ['warning: Run failed', 'warning: Run stopped', 'stopped: Run stopped'];
const [LOST, RUNNING] = ['warning: Run ended unexpectedly', 'running: Running'];
const BLIND = 'warning: Run stopped — our browser lost the page';
const DEAD = 'warning: A control on the page did not respond';
/**
 * Expected for all six statuses, even `running`: with this reason the status no longer matters.
 */
const RETRIED = 'stopped: RETRIED';

/** For every reason, how each status shows. */
const ENDINGS: Record<RunTerminationReason | 'none', string[]> = {
  none: [PASSED, FAILED, HALTED, BROKEN, STOPPED, RUNNING],
  completed: [PASSED, FAILED, HALTED, BROKEN, STOPPED, RUNNING],
  blocked_by_issue: [WARNED, FAILED, ISSUE, BROKEN, STOPPED, RUNNING],
  control_unresponsive: [DEAD, FAILED, DEAD, DEAD, STOPPED, RUNNING],
  supervisor_halted: [HALTED, FAILED, HALTED, HALTED, STOPPED, RUNNING],
  user_stopped: [HALTED, FAILED, HALTED, HALTED, STOPPED, RUNNING],
  browser_unobservable: [BLIND, FAILED, BLIND, BLIND, STOPPED, RUNNING],
  error: [BROKEN, FAILED, BROKEN, BROKEN, STOPPED, RUNNING],
  cut_off: [LOST, FAILED, LOST, LOST, STOPPED, RUNNING],
  superseded_by_retry: Array(6).fill(RETRIED),
};

// Apart from the retry row, the reason leaves three columns untouched: a failed run stays "Test
// failed", a cancelled one "Run stopped" and a running one "Running". It tells in the columns for
// passed, blocked and error.
test.each(Object.entries(ENDINGS))('each status with the reason %s', (reason, expected) => {
  // "none" is a key of the grid only and becomes an absent reason.
  const terminationReason = reason === 'none' ? undefined : (reason as RunTerminationReason);
  const shown = STATUSES.map((status: TestPlanRunStatus) => {
    // No circumstances are given, so a running run is not taken for lost, even with the reason
    // `cut_off`.
    const { mark, title } = describeRun({ status, terminationReason });
    return `${mark}: ${title}`;
  });
  expect(shown).toEqual(expected);
});
