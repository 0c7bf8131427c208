/*
 * Runs two detectors over sample texts: one marks an observed value that tells a story, the other
 * names the action that a setup note claims without a matching tool call. Both are tested from
 * both sides, with texts that must be reported and close variants that must not.
 */
import { expect, test } from 'vitest';
import { detectNarrativeObservedValue } from './narrativeValue.ts';
import { findGhostSetupNotes, type SetupNoteInput } from './setupNotes.ts';

test('a story in place of a value is marked, unless it holds the value', () => {
  const story =
    'In step 3 we retried the submission and confirmed the total was shown on the page afterwards';
  expect(detectNarrativeObservedValue(story, '42')).toMatchObject({
    strongMarkers: ['step_reference_strong', 'retry_strong', 'run_sequence'],
    truncated: false,
  });
  // The same story with the expected value at its end is no longer marked.
  expect(detectNarrativeObservedValue(`${story}: 42`, '42')).toBeUndefined();
  // At 28 characters this expected text is within the length limit, so its punctuation alone rules
  // it out.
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
  // The defaults describe a passed setup step that only took a screenshot; each row's own fields
  // are spread last and so replace them.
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
