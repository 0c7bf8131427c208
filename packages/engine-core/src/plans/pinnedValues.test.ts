import type { CriterionMatchType } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { extractCitedObservedValueDetail, groundingValueForCriterion } from './observedValues.ts';
import {
  crossStepPinSubstantiated,
  type GradeInReport,
  substantiatePinnedCriterion,
} from './pinnedValues.ts';

interface Said {
  note?: string;
  observed?: string;
  stepNote?: string;
}

test.each<[string, Said, string, CriterionMatchType?]>([
  ['Saved', { note: 'The banner says Saved.' }, 'cited'],
  ['Saved', { note: 'The message "Saved" was not shown', observed: 'Saved' }, 'uncited'],
  ['Saved', { note: '"Saved" was shown, and no error' }, 'cited'],
  ['✓', { note: 'The row shows ✓' }, 'cited'],
  ['✓', { note: 'The row is fine' }, 'uncited'],
  ['€435.00', { observed: '435,00 €' }, 'cited'],
  ['$49.00', { note: 'Total: €49.00' }, 'uncited'],
  ['-5', { note: 'It went down by 5' }, 'uncited'],
  ['10', { note: 'Discount −10' }, 'cited'],
  ['€435.00', { note: 'The total is as expected' }, 'uncited'],
  ['€435.00', { note: 'Total "€435.00"', observed: '€345.00' }, 'contradicted'],
  ['€435.00', { stepNote: 'The total was "€435.00"' }, 'cited'],
  ['€435.00', { stepNote: 'Expected "€435.00", but it was "€345.00"' }, 'uncited'],
  ['Germany', { observed: 'DE' }, 'cited', 'country'],
  ['Germany', { note: 'The page shows France', observed: 'Germany' }, 'contradicted', 'country'],
  ['Germany', { note: 'Changed from France', observed: 'Germany' }, 'cited', 'country'],
  ['3', { note: 'The badge shows 4', observed: '3' }, 'contradicted', 'number'],
  ['3', { note: 'Updated after 2 clicks', observed: '3' }, 'cited', 'number'],
  ['3', { note: 'It was 2 before', observed: '3' }, 'cited', 'number'],
  ['Berlin, Germany', { note: 'Shipped to Berlin, DE' }, 'cited'],
])('%s, after %j, is %s', (expectedValue, { stepNote, ...grade }, answer, matchType) => {
  const criterion = { check: 'It is right', expectedValue, matchType };
  expect(substantiatePinnedCriterion(criterion, { passed: true, ...grade }, 1, stepNote)?.answer).toBe(
    answer,
  );
});

test('a check that was graded under an earlier step counts, unless another step failed it', () => {
  const criterion = { check: 'The total is right', expectedValue: '€5' };
  const grade = { step: 2, check: criterion.check, passed: true, note: 'It is €5', isBound: false };
  const sourceOf = (...report: GradeInReport[]) => crossStepPinSubstantiated(criterion, 3, report, 1);
  expect(sourceOf({ ...grade, note: 'Fine' }, grade)).toBe(2);
  expect(sourceOf({ ...grade, isBound: true })).toBeUndefined();
  expect(sourceOf({ ...grade, step: 4 })).toBeUndefined();
  expect(sourceOf(grade, { ...grade, step: 5, passed: false })).toBeUndefined();
});

test.each<[Said, string | undefined]>([
  [{ observed: '"€435.00"', note: 'The total is right' }, '€435.00'],
  [{ note: 'Observed value "7"' }, '7'],
  [{ note: 'The page shows the total as it should' }, undefined],
  [{ observed: 'The page shows a total of 435' }, undefined],
  [{ note: 'Both "A" and "B" stand there' }, undefined],
  [{ note: 'The row "Total" is there' }, undefined],
  // Three runs of one day agree on them, and the next day's would fail.
  [{ observed: 'Dec 31, 2026' }, undefined],
  [{ observed: '31.12.2026' }, undefined],
  [{ observed: 'Order 1042 of 2026-12-31' }, undefined],
  [{ note: 'It says "Updated 2 minutes ago"' }, undefined],
  [{ observed: 'Good morning, Ada' }, undefined],
  [{ observed: 'Version 1.2.3' }, 'Version 1.2.3'],
  [{ observed: '1.234.567' }, '1.234.567'],
])('from %j later runs expect %s', (grade, value) => {
  expect(groundingValueForCriterion({ check: 'The "Total" is right' }, grade, 1)).toBe(value);
});

test.each<[string, Said, string, boolean]>([
  ['Order 1041', { note: 'Not "Order 1041", but "Order 1042"' }, 'Order 1042', true],
  ['INV-1041', { note: 'The invoice INV-1042 is listed.' }, 'INV-1042', true],
  ['Saved', { observed: 'Stored', note: 'It is done' }, 'Stored', true],
  ['€5', { note: 'It shows "€6" and "€7"' }, 'It shows "€6" and "€7"', false],
  ['Saved', { observed: 'Visible', note: 'It is there' }, 'It is there', false],
])('in place of %s, %j tells of %s', (expected, grade, value, specific) => {
  expect(extractCitedObservedValueDetail(grade, expected)).toEqual({ value, specific });
});
