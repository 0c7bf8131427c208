import type { PlanCriterion } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import {
  bindGrades,
  criteriaOf,
  expectationOf,
  type ReportedGrade,
  renderVerifyCriteriaLines,
} from './planCriteria.ts';

const NOW = 27;
const criteria: PlanCriterion[] = [
  { check: 'The total is right' },
  { check: 'User {{unique}} is greeted', strict: false, expectedValue: 'Hi {{unique}}' },
];

test('the model reads the checks with their numbers, and what a pass has to cite', () => {
  expect(renderVerifyCriteriaLines(criteria, NOW).split('\n')).toEqual([
    '   1. • The total is right',
    '   2. ○ User bb is greeted (warning only)',
    expect.stringMatching(/^ {6}Expected value "Hi bb": /),
  ]);
  expect(criteriaOf({ type: 'verify', text: 'Verify the cart is empty' })).toEqual([
    { check: 'the cart is empty', strict: true },
  ]);
});

test.each<[string, ReportedGrade, number | undefined]>([
  ['its number', { criterionIndex: 2, check: 'Greeting' }, 1],
  ['its text alone', { check: '2. ○ User bb is greeted (warning only)' }, 1],
  ['numbers from 0 beside its text', { criterionIndex: 1, check: 'User {{unique}} is greeted' }, 1],
  ['a number that the step lacks', { criterionIndex: 3, check: 'The page has loaded' }, undefined],
  ['a number of another step', { criterionIndex: 1, stepIndex: 4, check: 'The total is right' }, undefined],
  ['half a number', { criterionIndex: 1.5 }, undefined],
  ['some of its words alone', { check: 'The total' }, undefined],
  ['nothing', {}, undefined],
])('a grade is bound by %s', (_, grade, position) => {
  expect(bindGrades([grade], criteria, 3, NOW)).toEqual([position]);
});

test('grades without numbers are those of the checks when they follow the plan', () => {
  const bind = (...checks: string[]) =>
    bindGrades(
      checks.map(check => ({ check })),
      criteria,
      3,
      NOW,
    );
  expect(bind('Right total', 'Greeting of the user')).toEqual([0, 1]);
  expect(bind('Greeting of the user', 'Right total')).toEqual([undefined, undefined]);
  expect(bind('The page has loaded', 'Greeting of the user')).toEqual([undefined, undefined]);
});

test.each([
  ['Click "Send" and make sure that "Message sent" appears', '"Message sent" appears'],
  ['Open the menu. Check that it has three entries', 'it has three entries'],
  ['Klicke auf "Senden" und prüfe, dass die Nachricht erscheint', 'die Nachricht erscheint'],
  ['Cliquez sur « Envoyer » et vérifiez que le message apparaît', 'le message apparaît'],
  ['Click "Send"\nExpected result: the message is gone', 'the message is gone'],
  ['Then I see "Message sent"', '"Message sent"'],
  ['Prüfen, ob drei Artikel im Warenkorb sind', 'drei Artikel im Warenkorb sind'],
  ['Check "Gift wrap" and make sure to save', undefined],
  ['If you see a cookie notice, close it', undefined],
  ['3\tClick "Send"\tThanks is shown', 'Thanks is shown'],
  ['3\tClick "Send"', undefined],
  ['Click "Send"', undefined],
  ['Enter the given message: “Please confirm that it has arrived”', undefined],
])('%s: expects %s', (text, expected) => {
  expect(expectationOf({ type: 'action', text })).toBe(expected);
});
