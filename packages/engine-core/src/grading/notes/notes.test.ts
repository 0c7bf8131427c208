import type { TestPlanV2StepResult } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { admitsGuess } from './guesses.ts';
import { detectNarrativeObservedValue } from './narrativeValue.ts';
import { applyNoteContradictionFloor } from './noteContradiction.ts';
import { detectCriterionSelfContradiction, strictPassLacksSubstantiation } from './selfContradiction.ts';
import { findGhostSetupNotes, type SetupNoteInput } from './setupNotes.ts';

test.each([
  [
    'An editable subject field is shown',
    'The subject field is shown but it is not editable',
    'A',
    'editable',
  ],
  ['The answer mentions a supplier or a count', 'It could not find any results', 'B', undefined],
  ['The answer mentions at least one supplier', 'It found no supplier information', 'A', 'supplier'],
])('%s / %s', (check, note, lane, negatedTerm) => {
  expect(detectCriterionSelfContradiction(check, note)).toMatchObject({ verdict: 'contradicted', lane });
  expect(detectCriterionSelfContradiction(check, note).negatedTerm).toBe(negatedTerm);
});

test.each([
  [undefined, 'Not shown', 'no_check'],
  ['Saved is shown', ' ', 'no_note'],
  ['Saved is shown', '"It is not saved"', 'note_is_all_quotation'],
  ['The price or the discount is shown', 'The price is not shown', 'check_disjunctive'],
  ['The review has not started', 'Status is Not Started', 'check_carries_negation'],
  ['Title “Do not edit” is visible', 'The “Do not edit” title is visible', 'note_carries_no_negator'],
])('%s / %s abstains: %s', (check, note, reason) => {
  expect(detectCriterionSelfContradiction(check, note)).toMatchObject({ verdict: 'abstain', reason });
});

test.each([
  ['A toast is shown', 'I could not confirm that the toast was shown', true],
  ['A toast is shown', 'Unable to check the page, assuming it was shown', true],
  ['A toast is shown', 'Not verified', true],
  ['A toast is shown', 'The toast is shown; its sound could not be tested', false],
  ['A toast is shown', 'It says "Saved"; the colour could not be determined', false],
  ['The email is not verified', 'The email is not verified', false],
])('%s / %s: only a guess %s', (check, note, isGuess) => {
  expect(admitsGuess(check, note)).toBe(isGuess);
});

test('a strict pass needs grounds of any kind', () => {
  const pass = { strict: true, passed: true, note: ' ' };
  expect(strictPassLacksSubstantiation(pass)).toBe(true);
  expect(strictPassLacksSubstantiation({ ...pass, observed: '42' })).toBe(false);
  expect(strictPassLacksSubstantiation({ ...pass, passed: false })).toBe(false);
});

test('a step is capped once, with the words around its first error in front', () => {
  const criterion = (note: string) => ({ check: 'The order is placed', strict: true, passed: true, note });
  const steps = (): TestPlanV2StepResult[] => [
    {
      stepIndex: 2,
      status: 'passed',
      note: 'Done.',
      criteriaResults: [criterion('Saved'), criterion('A timeout was shown'), criterion('It went wrong')],
    },
    { stepIndex: 3, status: 'failed', criteriaResults: [criterion('It failed')] },
  ];
  const results = steps();
  const found = applyNoteContradictionFloor(results, { enforce: true });
  expect(found.map(({ criterionIndex, marker }) => [criterionIndex, marker])).toEqual([
    [1, 'timeout'],
    [2, 'went wrong'],
  ]);
  expect(results.map(({ status }) => status)).toEqual(['warning', 'failed']);
  expect(results[0]!.note).toBe(
    'Evidence for this step reports an error state the plan did not assert: "A timeout was shown". Verdict capped to warning. Done.',
  );
  const shadow = steps();
  expect(applyNoteContradictionFloor(shadow, { enforce: false })).toEqual(found);
  expect(shadow).toEqual(steps());
});

test.each([
  ['There are no errors or failed requests', 'passed'],
  ['There is no "error", warning or "failed" text', 'passed'],
  ['There is no error, but the upload failed', 'warning'],
  ['No error was shown or the request failed', 'warning'],
])('a passed step whose note says "%s" ends as %s', (note, status) => {
  const grade = { check: 'The list is shown', strict: true, passed: true, note };
  const result = { stepIndex: 1, status: 'passed' as const, criteriaResults: [grade] };
  applyNoteContradictionFloor([result], { enforce: true });
  expect(result.status).toBe(status);
});

test('a story in place of a value is marked, unless it holds the value', () => {
  const story =
    'In step 3 we retried the submission and confirmed the total was shown on the page afterwards';
  expect(detectNarrativeObservedValue(story, '42')).toMatchObject({
    strongMarkers: ['step_reference_strong', 'retry_strong', 'run_sequence'],
    truncated: false,
  });
  expect(detectNarrativeObservedValue(`${story}: 42`, '42')).toBeUndefined();
  expect(detectNarrativeObservedValue(story, 'It is saved. Close the page!')).toBeUndefined();
});

test.each<[string, Partial<SetupNoteInput>, string | undefined]>([
  ['Entered the email address', {}, 'type_*'],
  ['Entered the email address', { toolCallsInWindow: ['type_text_at'] }, undefined],
  ['Entered the email address', { toolCallsInWindow: ['mobile_type_text'] }, undefined],
  ['Entered the email address', { stepType: 'verify' }, undefined],
  ['Selected "Express" and attached the file', {}, 'click'],
  ['"Express" was already selected', {}, undefined],
  ['Checked that the page is open', {}, undefined],
  ['Nothing had to be uploaded', {}, undefined],
])('%s %j: %s is missing', (note, step, missing) => {
  const input = {
    stepIndex: 1,
    stepType: 'setup',
    status: 'passed',
    toolCallsInWindow: ['screenshot'],
  } as const;
  expect(
    findGhostSetupNotes([{ ...input, note, ...step }]).map(({ missingAction }) => missingAction),
  ).toEqual(missing ? [missing] : []);
});
