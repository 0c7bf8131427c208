/*
 * Checks the two readers of loosely shaped input: readPlans for the data of plan cards and
 * readSteps for the answers of a model. Both turn several spellings into one form and drop entries
 * that they can't use.
 */
import { expect, test } from 'vitest';
import { readSteps } from './adjustPlan.ts';
import { approvalOfPlans, readPlans } from './planData.ts';

test('plans are read in every form in which agents have written them', () => {
  // The second text has two arrows, and its last pieces are joined without one, hence the double
  // space in the result. The 7 yields no text and is dropped.
  const steps = ['Open it', 'Click "Buy" → The basket → shows 1 ', { action: 'Reload' }, 7];
  const [plan] = readPlans({ area: 'Basket', edge_cases: steps });
  expect(plan?.steps.map(({ action, expected }) => `${action}|${expected}`)).toEqual([
    'Open it|',
    'Click "Buy"|The basket  shows 1',
    'Reload|',
  ]);
  expect(readPlans({ plans: [{ area: 'Cart', focus: 'Totals' }, null] })).toMatchObject([
    { focus: ['Totals'] },
  ]);
  expect(readPlans(undefined)).toEqual([]);
  expect(approvalOfPlans(readPlans({ plans: [{}] }))).toBe('Approved.');
});

test.each([
  ['```json\n[{"action": "Open", "expected": "Cart"}, {"action": "Half"}]\n```'],
  ['Here you are:\n{"steps": [{"action": "Open", "expected": "Cart"}]}\nGood luck!'],
  ['1. Open → Cart'],
  ['Action: Open | Expected: Cart\n\n'],
])('steps are found in a model’s answer: %s', answer => {
  expect(readSteps(answer)).toEqual([{ action: 'Open', expected: 'Cart' }]);
});

test('an answer that was cut off is no plan', () => {
  // The text from the first bracket to the last one lacks its closing "]", so parsing fails. The
  // line that starts with "[" then keeps the fragments from being read as steps.
  expect(readSteps('```json\n[\n{"action": "Open", "expected": "Cart"},\n{"action": "Pay", "exp')).toEqual(
    [],
  );
});
