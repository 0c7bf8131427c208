/*
 * Damaged records of several stores go through `wholeRecord`, and each row says which fields come
 * in broken and what readers get instead. The test body gives both sides the same `id`. Rows use
 * the local store names as well as `test-plans` and `test-plan-runs`, which reach the same mends
 * through `OTHER_NAMES`. The last test pins the other half of the contract: with nothing to mend,
 * no copy is made.
 */
import { expect, test } from 'vitest';
import { wholeRecord } from './wholeRecords.ts';

/**
 * Has to match the fallback for a step's `text` in `wholeRecords.ts` word for word.
 */
const DAMAGED = 'This step is damaged. Write it again.';
const results = [{ stepIndex: 1, status: 'passed', criteriaResults: [{ check: 'Paid', passed: true }] }];

// Lists differ in what they do with a `null` item. In `steps` it becomes a damaged step, as
// results name steps by their place; in `stepResults` it is dropped, because each result carries
// its own `stepIndex`. Only `true` counts as passed, so `'yes'` gives `false`. The moment
// `'today'` does not start like a date, stays a text and ends as 0.
test.each([
  {
    what: 'a plan without a title or dates',
    store: 'testPlansV2',
    damaged: { steps: null, labels: 'x', createdAt: Number.NaN },
    whole: { title: 'Unnamed plan', steps: [], labels: [], createdAt: 0, updatedAt: 0 },
  },
  {
    what: 'a damaged step, which keeps its place',
    store: 'testPlansV2',
    damaged: { steps: [null, { type: 'verify', text: 'Pay', criteria: [null] }] },
    whole: {
      steps: [
        { type: 'action', text: DAMAGED },
        { type: 'verify', text: 'Pay', criteria: [{ check: 'This check is damaged. Write it again.' }] },
      ],
    },
  },
  {
    what: 'a step of a newer version, which nobody passes without a look',
    store: 'test-plans',
    damaged: { steps: [{ type: 'compare', text: 'The total is right' }] },
    whole: { steps: [{ type: 'verify', text: 'The total is right' }] },
  },
  {
    what: 'an exact value among the words of its check',
    store: 'testPlansV2',
    damaged: {
      steps: [{ type: 'verify', text: 'Price', criteria: [{ check: 'The price\n→ €999.00', strict: true }] }],
    },
    whole: {
      steps: [
        {
          type: 'verify',
          text: 'Price',
          criteria: [{ check: 'The price', expectedValue: '€999.00', strict: true }],
        },
      ],
    },
  },
  {
    what: 'an exact value that is a number',
    store: 'testPlansV2',
    damaged: { steps: [{ type: 'verify', text: 'Stock', criteria: [{ check: 'Left', expectedValue: 3 }] }] },
    whole: { steps: [{ type: 'verify', text: 'Stock', criteria: [{ check: 'Left', expectedValue: '3' }] }] },
  },
  {
    what: 'a check that no run has looked at',
    store: 'testPlansV2',
    damaged: { steps: [{ type: 'action', text: 'Click "Save"', criteria: [{ check: '"Saved" is shown' }] }] },
    whole: {
      steps: [
        { type: 'action', text: 'Click "Save"' },
        { type: 'verify', text: '"Saved" is shown', criteria: [{ check: '"Saved" is shown' }] },
      ],
    },
  },
  {
    what: 'a value that each run types, and that nobody could read in the plan',
    store: 'testPlansV2',
    damaged: {
      steps: [
        { type: 'action', text: 'Enter the given code.', verbatimInput: 'SAVE10' },
        { type: 'action', text: 'Enter it under Latest news', verbatimInput: 'test' },
      ],
    },
    whole: {
      steps: [
        { type: 'action', text: 'Enter the given code ("SAVE10")', verbatimInput: 'SAVE10' },
        { type: 'action', text: 'Enter it under Latest news ("test")', verbatimInput: 'test' },
      ],
    },
  },
  {
    what: 'a run of an unknown status, which never counts as passed',
    store: 'testPlanV2Runs',
    damaged: { status: 'fine', stepResults: [null, { stepIndex: 1, criteriaResults: [{ passed: 'yes' }] }] },
    whole: {
      status: 'error',
      errorMessage: expect.stringContaining('"fine"'),
      stepResults: [{ stepIndex: 1, status: 'skipped', criteriaResults: [{ check: '', passed: false }] }],
    },
  },
  {
    what: 'a run with its moments in words, which is as new as it says',
    store: 'test-plan-runs',
    damaged: { createdAt: '2027-01-01T10:00:00.000Z', endedAt: '2027-01-01T10:00:05Z', updatedAt: 'today' },
    whole: { createdAt: Date.UTC(2027, 0, 1, 10), endedAt: Date.UTC(2027, 0, 1, 10, 0, 5), updatedAt: 0 },
  },
  {
    what: 'an issue without any field',
    store: 'issues',
    damaged: {},
    whole: { title: 'Unnamed issue', status: 'confirmed', severity: 'medium', reproSteps: [] },
  },
  {
    what: 'a chat without settings',
    store: 'chatSessions',
    damaged: { title: 5 },
    whole: { title: '', config: {} },
  },
])('$what', ({ store, damaged, whole }) => {
  // Fields that a row does not list may hold anything, but lists must agree in length, so a step
  // that is lost or added fails the row.
  expect(wholeRecord(store, { id: 'a', ...damaged })).toMatchObject({ id: 'a', ...whole });
});

test('a sound record is not even copied', () => {
  // A run without one of the last three ids would get an empty text there, and so would be a copy.
  const ids = { id: 'r', testPlanId: 'plan', projectId: 'p1', sessionId: 'chat' };
  const run = { ...ids, status: 'passed', stepResults: results, createdAt: 1, updatedAt: 2 };
  // `toBe` asks for the same object, where `toEqual` would accept a copy. This holds only if the
  // nested lists come back unchanged too.
  expect(wholeRecord('testPlanV2Runs', run)).toBe(run);
});
