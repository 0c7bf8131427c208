/*
 * Checks how values seen in a plan's runs become expected ones, and how the user's acceptance of a
 * new form replaces one. Short strings such as "A A B" are turned into runs, newest first, and
 * taught to a plan with a single check. Results are compared by identity where nothing may change,
 * since callers tell from the same object that there was nothing to do.
 */
import type { CriterionGrounding, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { withHealedValue, withLearnedValues } from './learnedValues.ts';

const plan = (grounding?: Partial<CriterionGrounding>): TestPlanRecord => ({
  ...{ id: 'p', projectId: 'p1', title: 'Buy a lamp', createdAt: 1, updatedAt: 1 },
  steps: [
    { type: 'setup', text: 'Sign in' },
    { type: 'verify', text: 'Look', criteria: [{ check: 'Total', grounding: grounding as never }] },
  ],
});
const learned = ({ steps }: TestPlanRecord) => steps[1]?.criteria?.[0]?.grounding;

/** "A" was seen on the usual host, "A@b" on another one, and "-" stands for a run that saw nothing. */
const runOf = (seen: string, place: number): TestPlanV2Run => {
  // "A@b" gives the value "A" on host "b"; a bare "A" falls back to "shop.test".
  const [value = '', envKey = 'shop.test'] = seen.split('@');
  const groundingObservation = { value, envKey, evidence: value, observedAt: '', runId: `r${place}` };
  const result = { check: 'Total', passed: true, ...(seen !== '-' && { groundingObservation }) };
  // The check sits in the plan's second step, and steps count from 1, hence `stepIndex: 2`.
  return {
    ...{ id: `r${place}`, testPlanId: 'p', projectId: 'p1', sessionId: 's', createdAt: 9 - place },
    ...{ status: 'passed', updatedAt: 1 },
    stepResults: [{ stepIndex: 2, status: 'passed', criteriaResults: [result as never] }],
  };
};

// Counting stops at the first run that differs: "A A B A" gives 2, as the last A lies behind the
// B.
test.each<[string, string, Partial<CriterionGrounding> | undefined, Partial<CriterionGrounding> | undefined]>(
  [
    ['three in a row are certain', 'A A A B', undefined, { value: 'A', status: 'confirmed', greens: 3 }],
    ['two are not', 'A A B A', undefined, { value: 'A', status: 'candidate', greens: 2 }],
    ['another host is another value', 'A A@b A', undefined, { value: 'A', status: 'candidate', greens: 1 }],
    ['a run that saw nothing teaches nothing', '- A A A', { value: 'B' }, { value: 'B' }],
    ['a new value starts anew', 'B A A', { value: 'A', greens: 2 }, { value: 'B', greens: 1, runId: 'r0' }],
    [
      'what is certain stays',
      'B B B',
      { value: 'A', status: 'confirmed', envKey: 'shop.test' },
      { value: 'A' },
    ],
    [
      'unless it is of another host',
      'B B B',
      { value: 'A', status: 'confirmed', envKey: 'b' },
      { value: 'B' },
    ],
    ['and that is certain', 'B B A@b', { value: 'A', status: 'confirmed', envKey: 'b' }, { value: 'A' }],
    ['nobody has run it', '', undefined, undefined],
  ],
)('%s', (_name, seen, before, after) => {
  // Splitting an empty string leaves one empty piece, which would otherwise become a run.
  const runs = seen.split(' ').filter(Boolean).map(runOf);
  const known = plan(before);
  const taught = withLearnedValues(known, runs);
  if (after) expect(learned(taught)).toMatchObject(after);
  else expect(taught).toBe(known);
  // Learning from the same runs again must change nothing, or a run read twice would count as
  // news.
  expect(withLearnedValues(taught, runs)).toBe(taught);
});

test('only the user changes what is certain, and only for the check that was shown', () => {
  const known = plan({ value: '€24', status: 'confirmed', greens: 5 });
  const proposal = { fromValue: '€24', toValue: 'EUR 24', evidence: 'Total: EUR 24', envKey: 'shop.test' };
  const item = { stepIndex: 2, check: 'Total', proposal };
  expect(learned(withHealedValue(known, item))).toMatchObject({ value: 'EUR 24', greens: 5 });
  // Step 1 has no criteria, and no check is called "Tax", so neither finds anything to heal.
  for (const other of [{ stepIndex: 1 }, { check: 'Tax' }]) {
    expect(withHealedValue(known, { ...item, ...other })).toBe(known);
  }
  expect(withHealedValue(plan(), item).steps).toEqual(plan().steps);
});
