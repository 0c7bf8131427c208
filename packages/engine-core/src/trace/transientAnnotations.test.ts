/*
 * Checks both ends of a toast's way through a snapshot: a line is written from the page's text,
 * then found again, unquoted and judged as success or not. The verdict rests on word patterns,
 * where a negation or a failed action outweighs any word of success.
 */
import { expect, test } from 'vitest';
import {
  formatTransientDomAnnotation,
  getTransientDomAnnotationLines,
  isPositiveTransientFeedbackText,
  positiveTransientTexts,
  transientAnnotationText,
} from './transientAnnotations.ts';

test.each([
  ['Saved successfully', true],
  ['Successfully saved', true],
  ['Message sent', true],
  ['Unsaved draft', false],
  ['Could not be saved', false],
  ["Your changes weren't saved", false],
  ['Your changes weren’t saved', false],
  ['Not done yet', false],
  ['Update failed, changes saved locally', false],
  // Too careful on purpose: praise that is overlooked costs less than a failure taken for success.
  ['No worries, your changes were saved', false],
])('whether "%s" reports success: %s', (text, isPositive) => {
  expect(isPositiveTransientFeedbackText(text)).toBe(isPositive);
});

test('what is written is read back, whatever the page put into its toast', () => {
  const line = formatTransientDomAnnotation(
    'Saved\n  "Plan A"',
    '(role=status, appeared T+0.4s, lasted 900ms)',
  );
  expect(line).toBe('\u26a1 transient: "Saved \'Plan A\'" (role=status, appeared T+0.4s, lasted 900ms)');
  // The indent, the Windows line endings and a last line that has the word without its colon show
  // that lines are trimmed and that only the label marks them.
  const snapshot = `- button "Save"\r\n[Between screenshots]\r\n  ${line}\r\nsomething transient happened`;
  expect(getTransientDomAnnotationLines(snapshot)).toEqual([line]);
  expect(transientAnnotationText(line)).toBe("Saved 'Plan A'");
  expect(positiveTransientTexts(snapshot)).toHaveLength(1);
});

test('only the quoted text of an annotation counts, and the whole line when nothing is quoted', () => {
  // "done" stands in the details, outside the quotation marks, so only "Loading" is judged.
  expect(positiveTransientTexts('Transient: "Loading" (role=done)')).toEqual([]);
  expect(positiveTransientTexts('TRANSIENT: order created')).toHaveLength(1);
  expect(positiveTransientTexts('order created')).toEqual([]);
});
