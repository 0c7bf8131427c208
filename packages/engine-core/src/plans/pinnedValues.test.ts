import type { CriterionMatchType, PlanCriterion } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { groundingValueForCriterion } from './observedValues.ts';
import { citesPin, crossStepPinSubstantiated, demandedPinOf, type GradeInReport } from './pinnedValues.ts';

interface Said {
  note?: string;
  observed?: string;
  stepNote?: string;
}

test.each<[string, Said, boolean, CriterionMatchType?]>([
  ['Saved', { note: 'The banner says Saved.' }, true],
  ['✓', { note: 'The row is fine' }, false],
  ['€435.00', { observed: '435,00 €' }, true],
  ['€12.99', { observed: '€12.99', note: 'Incl. 19% VAT' }, true],
  ['2:30 PM', { note: 'It starts at 14:30' }, true],
  ['$49.00', { note: 'Total: €49.00' }, false],
  ['-5', { note: 'It went down by 5' }, false],
  ['10', { note: 'Discount −10' }, true],
  ['€435.00', { note: 'The total is as expected' }, false],
  ['€435.00', { stepNote: 'The total was "€435.00"' }, true],
  ['Germany', { observed: 'DE' }, true, 'country'],
  ['Berlin, Germany', { note: 'Shipped to Berlin, DE' }, true],
])('%s is named by %j: %s', (expectedValue, { stepNote, ...grade }, isNamed, matchType) => {
  const criterion = { check: 'It is right', expectedValue, matchType };
  expect(citesPin(criterion, { passed: true, ...grade }, 1, stepNote)).toBe(isNamed);
});

test.each<[check: string, isDemanded: boolean, factKind?: PlanCriterion['factKind']]>([
  ['The total is €5', true],
  ['"€5" is no longer shown', false],
  // Nobody can tell whether it has to be there.
  ['"€5" is not listed twice', false],
  ['"€5" listede yok', false, 'absence'],
])('%s: the page has to show the value: %s', (check, isDemanded, factKind) => {
  expect(demandedPinOf({ check, expectedValue: '€5', factKind }, 1)).toBe(isDemanded ? '€5' : undefined);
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
