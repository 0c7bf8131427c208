/*
 * Checks two readings of what a verification brought back. The first table takes the result of a
 * check and expects both the verdict and the words for it. The second takes an awaited text and a
 * piece of page outline, and expects whether the piece proves that the text was there.
 */
import { expect, test } from 'vitest';
import {
  isVerificationFailureResult,
  pageSnapshotSatisfiesTarget,
  verificationFailureText,
} from './verificationEvidence.ts';

// An error text wins over the mismatch, and an empty one counts as none. A missing result is no
// failure, yet still gets a wording.
test.each([
  [{ error: 'not found', valueMismatch: true }, true, 'not found'],
  [{ error: '', valueMismatch: true }, true, 'expected value did not match'],
  [{ error: '' }, false, 'the verification did not pass'],
  [null, false, 'the verification did not pass'],
] as const)('the result %j of a check: failed %s, "%s"', (response, failed, text) => {
  expect(isVerificationFailureResult(response)).toBe(failed);
  expect(verificationFailureText(response)).toBe(text);
});

// For "Order number" the word "order" must be followed by an identifier. "AB-99812" has letters
// and digits and will do; "10293" is a mere number and passes because "no." announces it, which
// nothing does for the 100 in "Order 100 sheets".
test.each([
  // Plain texts.
  ['Saved', '- status: All changes  SAVED', true],
  ['Total:', '- text: Total 12.00', true],
  ['Saved', '- status: Loading', false],
  ['Paid', '- cell "Unpaid"', false],
  // Marks of the outline, and words of addresses.
  ['Active', '- button "Save" [active]', false],
  ['Orders', '- link "Shop":\n    - /url: /orders', false],
  ['3 items', '- text: 13 items', false],
  ['', '- status: Saved', false],
  ['Заказ оформлен', '- heading "Заказ оформлен"', true],
  // A label announces an identifier, and only the identifier proves it.
  ['Order number', '- heading "Order #AB-99812"', true],
  ['Order number', '- text: Your order number is ORD-20931', true],
  ['Order number', '- text: "Order no. 10293"', true],
  ['Order number', '- cell "Order number" [ref=e123]', false],
  ['Order number', '- text: Order 100 sheets', false],
  ['Booking reference', '- term: Booking reference\n  - definition: XK42PQ', true],
  ['Booking reference', '- term: Booking reference\n  - definition: pending', false],
  ['Confirmation code', '- text: "Confirmation: X7Y2Z9"', true],
  ['Confirmation code', '- text: Confirmation code', false],
  ['Order ORD-20931', '- heading "Order ORD-20932"', false],
  ['Your code is 4711', '- text: Your code is 4711', true],
  // Messages that merely sound like labels.
  ['No results found', '- text: No results found', true],
  ['Invalid code', '- alert: Invalid code', true],
  // Lines that prove nothing.
  ['Saved', '- text: Saved [hidden]', false],
  ['Saved', '- textbox "Prompt": Saved', false],
  ['Saved', '⚡ transient: "Saved" (role=status, lasted 900ms)', true],
  ['Saved', '⚡ transient: "Saved" disappeared', false],
  ['Request submitted', '- heading "Request submitted"', true],
  ['Request submitted', '- text: "User asked: request submitted"', false],
  ['Item removed', '⚡ transient: "Item removed" (role=status)', true],
])('waiting for "%s", the outline %s satisfies: %s', (target, line, satisfied) => {
  // The piece is put below a parent, after a Windows line end, so nesting and mixed line ends are
  // tried in every row. Rows of two lines must bring the indentation of their second line
  // themselves.
  expect(pageSnapshotSatisfiesTarget(target, `- main:\r\n  ${line}\n`)).toBe(satisfied);
});
