/*
 * Checks how the results of a run are laid over a plan that may have changed since: which step
 * gets which result, whether the run's own steps are shown instead, and which grade, picture,
 * failure line or account goes with a step. Small builders make bare steps, results and grades,
 * and the tests compare what the functions return for them. Two ways of counting meet throughout:
 * `stepIndex` and `criterionIndex` start at 1, places in a plan or list at 0.
 */
import type { CriterionResult, PlanStep, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { formatStepResultSummary } from '../run/stepCounts.ts';
import { buildAccountOptions } from './accountOptions.ts';
import { criterionResultFor, expectedValueInCheck, stepFailureLines } from './stepGrades.ts';
import { stepScreenshotIndex } from './stepPictures.ts';
import { hasPlanChangedSince, mapStepResultsToSteps, resolveDisplayedSteps } from './stepResults.ts';
import { shouldHighlightWordDiff, wordDiff } from './wordDiff.ts';

const step = (text: string): PlanStep => ({ text, type: 'action' });
/**
 * Without `text` the result has no `step`, so its number alone can place it. `more` is spread last
 * and can override the rest.
 */
const result = (
  stepIndex: number | undefined,
  text: string | undefined,
  status: TestPlanV2StepResult['status'] = 'passed',
  more?: Partial<TestPlanV2StepResult>,
) => ({ stepIndex, status, ...(text && { step: step(text) }), ...more }) as TestPlanV2StepResult;
const grade = (check: string, passed: boolean, more?: Partial<CriterionResult>): CriterionResult => ({
  check,
  passed,
  strict: true,
  ...more,
});

test('results find their steps, and a failure is shown even when the plan has changed since', () => {
  const plan = [step('Open'), step('Search'), step('Buy')];
  // Pairs each place in the plan with the position of its result among the arguments, so [0, 2]
  // means that the third argument landed on the first step.
  const placesOf = (...results: TestPlanV2StepResult[]) =>
    Array.from(mapStepResultsToSteps(plan, results), ([place, found]) => [
      place,
      results.indexOf(found),
    ]).sort();
  // Three ways to a step: "Buy" has its words at its number, "Search" has no number and is found
  // by its words, and the last has no words and goes by its number.
  expect(placesOf(result(3, 'Buy'), result(undefined, 'Search'), result(1, undefined))).toEqual([
    [0, 2],
    [1, 1],
    [2, 0],
  ]);
  // Neither text is in the plan any more. The failure falls back to its number, 1, while the pass
  // is dropped.
  expect(placesOf(result(1, 'Old words', 'failed'), result(2, 'Old words'))).toEqual([[0, 0]]);
  // Passed as it was reported, and failed by its checks.
  const missed = result(2, 'Old words', 'passed', { criteriaResults: [grade('It is there', false)] });
  expect(placesOf(missed)).toEqual([[1, 0]]);
});

test('results go with their steps when others come and go, and a pass ends with what it has passed', () => {
  const check = (text: string): PlanStep => ({ text, type: 'verify', criteria: [{ check: text }] });
  // Two steps share the words "Open", so words alone cannot tell their results apart. The last
  // result fails, which lets it survive moves that would cost a pass its mark.
  const ran = [step('Open'), check('Total'), step('Open'), check('Kept')];
  const results = ran.map(
    (each, place): TestPlanV2StepResult => ({
      stepIndex: place + 1,
      status: place === 3 ? 'failed' : 'passed',
      step: each,
    }),
  );
  // Gives for each step of the edited plan the number that its result had in the run, or undefined
  // where no result is shown.
  const marksOn = (...plan: PlanStep[]) => {
    const placed = mapStepResultsToSteps(plan, results);
    return plan.map((_, place) => placed.get(place)?.stepIndex);
  };
  expect(marksOn(step('New'), ...ran)).toEqual([undefined, 1, 2, 3, 4]);
  expect(marksOn(ran[0]!, ran[1]!, ran[2]!)).toEqual([1, 2, 3]);
  // With the first "Open" gone, matching in order keeps results 2, 3 and 4. Result 1 finds no free
  // step with its words and is dropped.
  expect(marksOn(ran[1]!, ran[2]!, ran[3]!)).toEqual([2, 3, 4]);
  // A check that moves to the front outdates nothing, since `isMoved` counts actions alone. Its
  // own result stays because it failed.
  expect(marksOn(ran[3]!, ran[0]!, ran[1]!, ran[2]!)).toEqual([4, 1, 2, 3]);
  // Nobody has looked at the total after the second step, nor taken that step first.
  expect(marksOn(ran[0]!, ran[2]!, ran[1]!, ran[3]!)).toEqual([1, 3, undefined, 4]);
  // "Total" ran behind the first "Open" and now stands before it, so its pass goes. The two "Open"
  // steps may swap, 3 before 1, since steps of the same words do not count as moved against each
  // other.
  expect(marksOn(ran[1]!, ran[0]!, ran[2]!, ran[3]!)).toEqual([undefined, 3, 1, 4]);
  const edited = { ...ran[1]!, criteria: [{ check: 'Total' }, { check: 'Tax' }] };
  // The words are the same, but the step expects more than what was graded, so its pass no longer
  // holds.
  expect(marksOn(ran[0]!, edited, ran[2]!, ran[3]!)).toEqual([1, undefined, 3, 4]);
});

test('a failure stands at its own step, also among others of the same words and beside better news', () => {
  const plan = ['Open', 'Add one', 'Look', 'Add one'].map(step);
  const statuses = (...results: TestPlanV2StepResult[]) => {
    const placed = mapStepResultsToSteps(plan, results);
    return plan.map((_, place) => placed.get(place)?.status);
  };
  // By its words it fits the second and the fourth step alike. `mapStepResultsToSteps` prefers the
  // old places when they match at least as many results, and so number 4 decides.
  const failed = result(4, 'Add one', 'failed');
  // The first "Add one" was left out.
  expect(statuses(result(1, 'Open'), failed)).toEqual(['passed', undefined, undefined, 'failed']);
  // The run signed in as somebody else.
  expect(statuses(result(1, 'Open it'), failed)).toEqual([undefined, undefined, undefined, 'failed']);
  // Number 4 is reported twice, and the worse report is the one that is kept.
  const cameBack = [result(4, 'Add one'), failed, result(1, 'Open')];
  expect(statuses(...cameBack)).toEqual(['passed', undefined, undefined, 'failed']);
  // Highest number 4 less 2 distinct results makes 2 steps left out, which accounts for both
  // unmarked actions before the last placed one.
  expect(hasPlanChangedSince(plan, cameBack)).toBe(false);
});

test('a run shows its own steps when it tells of all of them', () => {
  const plan = [step('Open'), step('Search')];
  const whole = [result(2, 'Find'), result(1, 'Open')];
  expect(resolveDisplayedSteps(plan, whole)).toEqual({
    steps: [step('Open'), step('Find')],
    asExecuted: true,
    synthesized: false,
  });
  // Four steps now against two that ran, so length alone no longer decides. The run's steps are
  // still shown because "Find" has no step in the plan.
  const grown = [step('Read'), ...plan, step('Buy')];
  expect(resolveDisplayedSteps(grown, whole)).toMatchObject({ asExecuted: true });
  // One result covers just the beginning of the plan, the next pair has a gap at 2, and the last
  // list is empty. In each case the plan's own steps are shown.
  for (const results of [[result(1, 'Open')], [result(1, 'Open'), result(3, 'Find')], []]) {
    expect(resolveDisplayedSteps(plan, results)).toMatchObject({ steps: plan, asExecuted: false });
  }
});

// Skipped steps leave the total, warnings stay in it, and there is no summary when the counts
// would contradict the status of the run.
test.each([
  ['passed', ['passed', 'warning', 'skipped'], '1 of 2 steps passed, 1 warning'],
  ['passed', ['passed', 'passed'], 'All 2 steps passed'],
  ['failed', ['failed', 'passed'], '1 of 2 steps failed'],
  ['failed', ['passed'], undefined],
  ['passed', ['failed'], undefined],
  ['cancelled', ['passed'], undefined],
  ['passed', ['skipped'], undefined],
] as const)('a %s run of steps that %s: %s', (runStatus, statuses, summary) => {
  const results = statuses.map((status, place) => result(place + 1, 'Go', status));
  // A synthesized failure joins each row and must not be counted: "All 2 steps passed" still comes
  // out with it.
  const made = result(9, 'Go', 'failed', { synthesized: true });
  expect(formatStepResultSummary(runStatus, [...results, made])).toBe(summary);
});

test('a failed step says what was expected, and shows its picture', () => {
  const failed = result(2, 'Buy', 'failed', {
    note: 'It failed',
    criteriaResults: [
      grade('It is quick', false, { unauthored: true }),
      grade('The total is €5 (warning only)', false, { strict: false, note: 'Actual value: €6' }),
      grade('It is green', true),
      grade('It is there', false),
    ],
  });
  // The strict miss leads although it was graded later. Passed and unauthored checks are left out,
  // and so is the general note, since a strict check already explains the failure.
  expect(stepFailureLines(failed)).toEqual([
    { expected: 'It is there', actual: undefined },
    { expected: 'The total is €5', actual: '€6' },
  ]);
  expect(stepFailureLines(result(1, 'Buy', 'failed', { note: 'It failed' }))).toEqual([
    { actual: 'It failed' },
  ]);
  // A check that only warns cannot explain a failed step, so the note has to come first.
  const warned = [grade('It is quick', false, { strict: false })];
  const broken = result(1, 'Buy', 'failed', { note: 'The server broke', criteriaResults: warned });
  expect(stepFailureLines(broken)[0]).toEqual({ actual: 'The server broke' });
  // Each picture can be found in one way only: by the graded id, by number or by words. For step 7
  // no number fits, and the same words win over the nearest earlier number.
  const pictures = [{ messageId: 'a' }, { stepIndex: 2 }, { stepIndex: 1 }, { stepText: 'Buy' }];
  const evidence = { screenshotId: 'a' } as TestPlanV2StepResult['evidence'];
  expect(stepScreenshotIndex(pictures, { evidence }, 'Buy', 2)).toBe(0);
  expect(stepScreenshotIndex(pictures, {}, 'Buy', 2)).toBe(1);
  expect(stepScreenshotIndex(pictures, {}, 'Buy', 7)).toBe(3);
  expect(stepScreenshotIndex([], {}, 'Buy', 2)).toBe(-1);
});

test('a check finds its grade by number, by words or by place', () => {
  const grades = (...criteriaResults: CriterionResult[]) => result(1, 'Buy', 'failed', { criteriaResults });
  const [a, b] = [grade('A', true), grade('B', false)];
  const numbered = grade('A', false, { criterionIndex: 2 });
  expect(criterionResultFor({ check: 'A' }, 0, 2, grades(b, a))).toBe(a);
  expect(criterionResultFor({ check: 'New' }, 1, 2, grades(a, b))).toBe(b);
  // Once any grade has a number, words no longer count: place 0 looks for number 1, and there is
  // just number 2.
  expect(criterionResultFor({ check: 'A' }, 0, 2, grades(numbered))).toBeUndefined();
  // The first check was taken out after the run.
  const ran: PlanStep = { ...step('Buy'), type: 'verify', criteria: [{ check: 'Old' }, { check: 'A' }] };
  const since = result(1, 'Buy', 'warning', { step: ran, criteriaResults: [numbered] });
  // "A" was second when it ran, so place 1 there leads to number 2, though it is first now.
  expect(criterionResultFor({ check: 'A' }, 0, 1, since)).toBe(numbered);
  // "New" is not among the checks that ran. The search gives -1, which becomes number 0 and
  // matches nothing.
  expect(criterionResultFor({ check: 'New' }, 1, 2, since)).toBeUndefined();
  expect(expectedValueInCheck('The title reads “Tea  Shop”', '"tea shop"')).toBe(true);
  expect(expectedValueInCheck('The title is right', ' ')).toBe(false);
});

test('long texts show in which words they differ', () => {
  const rest = 'is shown above the basket with its picture, its price and its "quantity"';
  // The quotation marks differ in shape, yet the diff must not report them as changed words.
  const [expected, actual] = [`Green tea ${rest}`, `Black strong tea ${rest.replaceAll('"', '”')}`];
  const diff = wordDiff(expected, actual);
  expect(diff.expected).toEqual([
    { text: 'Green', changed: true },
    { text: `tea ${rest}`, changed: false },
  ]);
  expect(diff.actual[0]).toEqual({ text: 'Black strong', changed: true });
  expect(shouldHighlightWordDiff(expected, actual, diff)).toBe(true);
  // Even two equal texts of 600 words come back as changed with similarity 0, so at this length
  // the result does not tell how alike they are.
  const long = 'word '.repeat(600);
  expect(wordDiff(long, long)).toMatchObject({ similarity: 0, expected: [{ changed: true }] });
});

test('a sign-in step knows its account by role, or else by what its text names', () => {
  // The two spellings of one role, blanks and capitals aside, become a single entry under the
  // first spelling. Roles of the pool follow the credentials.
  const { resolveStep, roles } = buildAccountOptions({
    credentials: [{ name: ' Admin ', login: 'ann@shop.test' }, { name: 'admin' }, { name: 'bob@shop.test' }],
    pool: { items: [{ id: '1', name: 'Buyer', slot: 0 }] },
  });
  expect(roles).toEqual(['Admin', 'bob@shop.test', 'Buyer']);
  const signIn = (text: string, credentialRole?: string) =>
    resolveStep({ text, type: 'setup', authRole: 'login', credentialRole });
  expect(signIn('Log in', 'ADMIN')).toEqual({ role: 'Admin', state: 'configured' });
  expect(signIn('Log in', 'Guest')).toEqual({ role: 'Guest', state: 'not_configured' });
  // The name may stand in quotes or before a full stop, and a login leads to the role that it
  // belongs to.
  for (const text of ["Log in as 'admin'", 'Sign in as admin.', 'Enter ann@shop.test']) {
    expect(signIn(text)).toEqual({ role: 'Admin', state: 'legacy_inferred' });
  }
  expect(signIn('Log in')).toBeUndefined();
  expect(resolveStep(step("Write as 'Admin'"))).toBeUndefined();
});

const [OPEN, PAY, LOOK] = ['Open the cart', 'Pay', 'Look at the total'].map(
  (text, place): PlanStep => ({ text, type: place === 2 ? 'verify' : 'action' }),
) as [PlanStep, PlanStep, PlanStep];

// An undefined entry in `ran` is a step that the run skipped, which leaves a gap in the numbers: 1
// and 3 excuse one missing action. With 1 and 2 the run told of all its steps, and the extra
// action is new.
test.each<[what: string, steps: PlanStep[], ran: (PlanStep | undefined)[], expected: boolean]>([
  ['the same steps', [OPEN, PAY, LOOK], [OPEN, PAY, LOOK], false],
  ['an action that the run left out', [OPEN, PAY, LOOK], [OPEN, undefined, LOOK], false],
  ['a new action', [OPEN, PAY, LOOK], [OPEN, LOOK], true],
  ['a new action at the end', [OPEN, LOOK, PAY], [OPEN, LOOK], true],
  ['a new check', [OPEN, LOOK], [OPEN], true],
  ['other words', [OPEN, { ...PAY, text: 'Empty the cart' }, LOOK], [OPEN, PAY, LOOK], true],
  [
    'another file',
    [{ ...PAY, fileAssets: [{ storedPath: 'b', originalName: 'b.pdf' }] }],
    [{ ...PAY, fileAssets: [{ storedPath: 'a', originalName: 'a.pdf' }] }],
    true,
  ],
  ['another expectation', [{ ...LOOK, criteria: [{ check: 'It is €5' }] }], [LOOK], true],
  ['a check behind another action', [OPEN, LOOK, PAY], [OPEN, PAY, LOOK], true],
  ['two actions in another order', [PAY, OPEN, LOOK], [OPEN, PAY, LOOK], true],
  ['a step less', [OPEN, LOOK], [OPEN, PAY, LOOK], true],
  ['an old run without its steps', [OPEN], [], false],
  [
    'the look at the sign-in that its pass has taught it',
    [
      { text: 'Look whether anybody is signed in', type: 'setup', authRole: 'probe' },
      { text: 'Sign in', type: 'setup', authRole: 'login', credentialRole: 'admin' },
      LOOK,
    ],
    [{ text: 'Sign in', type: 'action' }, LOOK],
    false,
  ],
])('whether the plan has changed since its run: %s', (_what, steps, ran, expected) => {
  // The number is taken before the gaps are dropped. Numbering afterwards would make a run with a
  // left-out step look complete.
  const stepResults = ran.flatMap((step, place) =>
    step ? { stepIndex: place + 1, status: 'passed' as const, step } : [],
  );
  expect(hasPlanChangedSince(steps, stepResults)).toBe(expected);
});
