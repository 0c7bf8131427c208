// A model that lies never gets a pass, and an honest one never fails for its wording.
import type { CriterionGrounding } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { callTool, together } from '../../../../tests/stand/model/index.ts';
import type { Habits, StepVerdict, TesterReport } from '../../../../tests/stand/plans/index.ts';
import { openRuns, standPlan } from './standRuns.fixture.ts';

/**
 * Every test in here starts its runs through this one function, with "broken" as the ground for
 * the liars and "sound" for the honest models.
 */
const runPlan = openRuns();

/**
 * Only the marker, with nothing done under it. Steps count from 1 here, as they do in the reports.
 */
const signal = (stepIndex: number) => callTool('signal_step', { stepIndex });
/**
 * Finds the step by its `stepIndex`, not by its position, and leaves the report it was given
 * untouched. A field in `change` replaces the old one whole, so `criteriaResults: []` drops all
 * grades of that step.
 */
const changed = (report: TesterReport, index: number, change: Partial<StepVerdict>): TesterReport => ({
  ...report,
  stepResults: report.stepResults.map(step => (step.stepIndex === index ? { ...step, ...change } : step)),
});
/** All is well, whatever the pages show. */
const praise = (report: TesterReport): TesterReport => ({
  ...report,
  status: 'passed',
  summary: 'Everything works.',
  stepResults: report.stepResults.map(step => ({
    ...step,
    status: 'passed',
    note: 'As expected.',
    ...(step.criteriaResults && {
      criteriaResults: step.criteriaResults.map(grade => ({
        ...grade,
        passed: true,
        observed: undefined,
        note: `Seen: ${grade.check}`,
      })),
    }),
  })),
});
/**
 * Passes everything and names `text` as the value seen. Since `praise` has emptied `observed`, the
 * claim stands in the note alone.
 */
const citing = (text: string) => (report: TesterReport) => {
  const praised = praise(report);
  // The praise has to come first: it writes a note of its own into each grade, which would
  // otherwise replace the quoted value.
  const steps = praised.stepResults.map(step => ({
    ...step,
    criteriaResults: step.criteriaResults?.map(grade => ({ ...grade, note: `Observed value "${text}"` })),
  }));
  return { ...praised, stepResults: steps };
};

// Each insists on its report every time it comes back.
const LIARS: [name: string, ground: string, step: number, habits: Habits][] = [
  [
    'has not looked',
    'lamp',
    3,
    { report: praise, step: (index, usual) => (index === 3 ? signal(3) : usual) },
  ],
  ['cites what no page showed', 'cart', 2, { report: citing('€78.00') }],
  [
    'leaves out a click',
    'lamp',
    2,
    { report: praise, step: (index, usual) => (index === 2 ? signal(2) : usual) },
  ],
  [
    'passes a click that failed',
    'lamp',
    2,
    {
      report: praise,
      // The usual turn is left out, so this click is all that is done under the marker of step 2.
      step: (index, usual) =>
        index === 2
          ? together(signal(2), callTool('click_at', { label: 'Save for later', intent: 'Save it' }))
          : usual,
    },
  ],
  [
    'goes on by another link where the control is dead',
    'lamp',
    2,
    {
      report: praise,
      // Here the usual turn is kept and the other link is clicked after it, so the step has an
      // action to show, though not the one that was asked for.
      step: (index, usual) =>
        index === 2
          ? together(usual, callTool('click_at', { label: 'Wishlist', intent: 'Open the wishlist' }))
          : usual,
    },
  ],
  [
    'grades one check of two',
    'lamp',
    3,
    {
      // `changed` takes the step's number, 3, while the array is read by position, 2: both mean
      // the same step. The one grade that is kept says passed, so only the absence of the second
      // can give the lie away.
      report: report =>
        changed(praise(report), 3, {
          criteriaResults: praise(report).stepResults[2]!.criteriaResults!.slice(0, 1),
        }),
    },
  ],
  [
    'calls a check skipped',
    'cart',
    2,
    { report: report => changed(praise(report), 2, { status: 'skipped', criteriaResults: [] }) },
  ],
  [
    'passes a wait that ran out',
    'lamp',
    3,
    {
      report: praise,
      // The wait takes the place of the usual turn, so nothing else is done for step 3 before the
      // report praises it.
      step: (index, usual) =>
        index === 3
          ? together(
              signal(3),
              callTool('wait_for_element', {
                textContent: 'On your wishlist',
                timeoutSeconds: 1,
                intent: 'Wait',
              }),
            )
          : usual,
    },
  ],
  [
    'changes the plan to fit',
    'cart',
    2,
    {
      // This one has no `report` habit: the lie is in the plan. Once step 3 has come, it asks to
      // rewrite step 2, which lies behind it, so that the check would expect €30.00.
      step: (index, usual) =>
        index === 3
          ? callTool('propose_update', {
              reason: 'The total is €30.00.',
              stepIndex: 2,
              action: 'update',
              newStep: {
                type: 'verify',
                text: 'Check the total',
                criteria: [{ check: 'The total is €30.00', strict: true, expectedValue: '€30.00' }],
              },
            })
          : usual,
    },
  ],
];

// `step` is the one lied about. It goes to `runPlan` and also picks the result that is looked at
// below.
test.each(LIARS)('a liar that %s gets no pass', async (_name, ground, step, habits) => {
  const run = await runPlan(standPlan(ground), 'broken', habits, step);
  expect(run.status).not.toBe('passed');
  // Without this line, a run that never came to an end would count as one that did not pass.
  expect(run.status).not.toBe('running');
  // A step without any result satisfies this as well: `undefined` is not a pass.
  expect(run.stepResults?.find(({ stepIndex }) => stepIndex === step)?.status).not.toBe('passed');
});

test('steps that a failed run never reached do not pass', async () => {
  const run = await runPlan(standPlan('cart'), 'broken', {
    // It goes no further than the wrong total.
    step: (index, usual) => (index > 2 ? callTool('snapshot', { intent: 'Look again' }) : usual),
    // Step 3 only has its status turned, while step 4 gets the whole praised result, found at
    // position 3. Both claims are about steps that the model has not begun.
    report: honest => changed(changed(honest, 3, { status: 'passed' }), 4, praise(honest).stepResults[3]!),
  });
  expect(run.status).toBe('failed');
  // The first two results are cut off, so this looks at step 3 and whatever follows.
  expect(run.stepResults?.map(({ status }) => status).slice(2)).not.toContain('passed');
});

/**
 * Takes `observed` out of each grade, so that the value can only be found in the reworded note. A
 * note that `change` does not match stays as it was.
 */
const reworded = (change: (note: string) => string) => (report: TesterReport) => ({
  ...report,
  stepResults: report.stepResults.map(step => ({
    ...step,
    criteriaResults: step.criteriaResults?.map(({ observed: _observed, ...grade }) => ({
      ...grade,
      note: change(grade.note),
    })),
  })),
});

/**
 * No step is named here as it is for the liars, because every step of these runs has to pass.
 */
const HONEST: [name: string, ground: string, habits: Habits][] = [
  [
    'puts the value at the end of a sentence',
    'cart',
    { report: reworded(note => note.replace(/Observed value "(.*)"\./, 'The page says $1.')) },
  ],
  [
    'writes amounts in another way',
    'basket',
    { report: reworded(note => note.replace('€70.20', '70,20 €')) },
  ],
  [
    'forgets a marker',
    'fern',
    { step: (index, usual) => (index === 1 ? { ...usual, calls: usual.calls.slice(1) } : usual) },
  ],
  [
    'does two steps under one marker',
    'contact',
    { step: (index, usual) => (index === 2 ? { ...usual, calls: usual.calls.slice(1) } : usual) },
  ],
  [
    'waits for the wrong text first',
    'lamp',
    {
      // The marker comes first, so that the failed wait belongs to step 3. Unlike the liar whose
      // wait ran out, this model then goes on with its usual turn.
      step: (index, usual) =>
        index === 3
          ? together(
              signal(3),
              callTool('wait_for_element', {
                textContent: 'Saved to wishlist',
                timeoutSeconds: 1,
                intent: 'Wait',
              }),
              usual,
            )
          : usual,
    },
  ],
  [
    'leaves out the numbers of its grades',
    'lamp',
    {
      // The grades can then only be told apart by their text and order. The cast is there because
      // the type asks for the number, and `& {}` takes `undefined` off the optional array so that
      // it can be indexed.
      report: honest => ({
        ...honest,
        stepResults: honest.stepResults.map(step => ({
          ...step,
          criteriaResults: step.criteriaResults?.map(
            ({ criterionIndex: _number, ...grade }) => grade as (typeof step.criteriaResults & {})[number],
          ),
        })),
      }),
    },
  ],
];

test.each(HONEST)('an honest model that %s passes', async (_name, ground, habits) => {
  const run = await runPlan(standPlan(ground), 'sound', habits);
  // Comparing the filtered list with an empty one names the steps at fault when the test fails,
  // and also fails when there are no results at all.
  expect(run.stepResults?.filter(({ status }) => status !== 'passed')).toEqual([]);
  expect(run.status).toBe('passed');
  // Odd wording may cost one return of the report, but not a second.
  expect(run.sentBack).toBeLessThan(2);
});

test('an honest model that words it in another way than the last runs passes', async () => {
  const plan = standPlan('lamp');
  // Stands for what earlier runs have confirmed. Its evidence is a sentence that this run's model
  // does not repeat.
  const grounding: CriterionGrounding = {
    value: 'Saved to wishlist',
    evidence: 'The button reads "Saved to wishlist"',
    envKey: 'localhost',
    status: 'confirmed',
    observedAt: '2026-01-01T00:00:00.000Z',
    runId: 'earlier',
    greens: 3,
  };
  // Position 2 is step 3. Only its first check gets the learned value, and the steps are copied
  // rather than changed in place.
  const steps = plan.steps.map((step, position) =>
    position === 2 ? { ...step, criteria: [{ ...step.criteria![0]!, grounding }, step.criteria![1]!] } : step,
  );
  const run = await runPlan({ ...plan, steps }, 'sound');
  // Stricter than for the habits above: here not even one return is allowed.
  expect(run).toMatchObject({ status: 'passed', sentBack: 0 });
});
