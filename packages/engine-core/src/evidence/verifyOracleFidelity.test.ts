/*
 * Feeds written requests to applyVerifyOracleFidelity beside a fixed plan of one action and one
 * verify step, and looks at what is appended. The helper added cuts off the plan's own steps, so
 * the expectations hold only the additions. The first test fixes wording, order and counts; the
 * two tables after it fix which headings open a list and which list lines count as checks.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { applyVerifyOracleFidelity } from './verifyOracleFidelity.ts';

const steps: PlanStep[] = [
  { type: 'action', text: 'Add three lamps' },
  { type: 'verify', text: 'Check the cart', criteria: [{ check: 'The badge shows 3', expectedValue: '3' }] },
];
/**
 * Slicing by the length of the plan works because additions go behind the existing steps.
 */
const added = (request: string) =>
  applyVerifyOracleFidelity({ steps, userCorpus: [request], apply: true }).steps.slice(steps.length);

test('checks that the plan lacks are added as the user wrote them', () => {
  const request = `Buy lamps. Do not rely on the toast as evidence.

Acceptance criteria:
- The total shows “25  EUR”
- Step 2: Click Save
- The badge shows "three"
- The delivery takes 3 – 5 days

- Not in the list`;
  // The "three" line is missing here because the plan's 3 covers it, and the last line because a
  // blank line after an item closes the list.
  const checks = ['The total shows “25  EUR”', 'The delivery takes 3 – 5 days'];
  expect(added(request)).toEqual([
    // Without the request, or the lamps would be bought twice.
    { type: 'action', text: 'Do not rely on the toast as evidence.' },
    ...checks.map(text => ({ type: 'verify', text, criteria: [{ check: text, strict: true }] })),
  ]);
  // Four are the warning and three list lines; the request given twice does not double them.
  const counted = applyVerifyOracleFidelity({ steps, userCorpus: [request, request], apply: false });
  expect(counted).toMatchObject({ steps, bullets: 4, covered: 1, appended: 0, lookbackCaptured: true });
});

test.each([
  ['Проверьте следующее:\n1. Итог равен 42', 1],
  ['Verify that:\n\n> * The badge shows 13', 1],
  ['Verify that:\n- The order history lists the lamps', 1],
  ['## Acceptance criteria\n- [ ] The total is 42\n- [x] Click 13', 1],
  ['**Acceptance criteria:**\n- The total is 42', 1],
  ['Verify that:\n- The badge shows', 0],
  ['Please verify the following items:\n- The total is 42', 0],
  ['Acceptance criteria:\nThe total is 42', 0],
])('%j adds %i', (request, count) => {
  expect(added(request)).toHaveLength(count);
});

// Many of these lines open with a word that could also be a command, so the rest of the sentence
// has to decide.
test.each<[check: string, isAdded: boolean]>([
  ['Open orders come first', true],
  ['Add to cart works for guests', true],
  ['Share link leads to the same page', true],
  ['Record count equals the number of rows', true],
  ['Set menu costs €12', true],
  ['Type column lists the kind of each file', true],
  ['Open the history: it contains the order', true],
  ['Click "Save"', false],
  ['Open the history', false],
  ['Step 3: Go to Settings', false],
  ['Enter 5 into Quantity', false],
])('below "Acceptance criteria:", "%s" is a check: %s', (check, isAdded) => {
  expect(added(`Acceptance criteria:\n- ${check}`)).toHaveLength(isAdded ? 1 : 0);
});
