/*
 * Settles when a failed check still stands against a run. A list of actions goes in, oldest first,
 * and either a conflict or null comes out. The table asks only whether there is a conflict, and
 * the last test looks at what it says.
 */
import { expect, test } from 'vitest';
import type { EvidenceAction } from '../contracts/loop.ts';
import { findUnresolvedVerificationConflict } from './verificationGate.ts';

/**
 * All actions share one timestamp, so only their place in the list tells which came later.
 */
const action = (toolName: string, more: Partial<EvidenceAction> = {}): EvidenceAction => ({
  timestamp: 7,
  toolName,
  ...more,
});
const waitFor = (verificationTarget: string, more: Partial<EvidenceAction> = {}) =>
  action('wait_for_element', { verificationTarget, ...more });
/**
 * The blanks around the error are deliberate: the conflict is expected to carry it trimmed.
 */
const failed = (target: string, more: Partial<EvidenceAction> = {}) =>
  waitFor(target, { error: ' Not found ', ...more });
/**
 * Has no target of its own, so it can settle an earlier failure only through what its page shows.
 */
const look = (pageSnapshot: string, more: Partial<EvidenceAction> = {}) =>
  action('screenshot', { pageSnapshot, ...more });
const click = action('click_at');

// One click after the failure leaves the conflict standing, five clicks let it lapse. In the row
// with two failed waits, the wait for "Sent" is itself open, as its page shows only "Saved". An
// absence excuses a failure only if it concerns the awaited text: "no longer open" says nothing
// about "Paid".
test.each([
  ['a check that was never repeated', [failed('Saved'), click], true],
  ['a later success', [failed('Saved'), click, waitFor(' saved')], false],
  ['the text on a later page', [failed('Saved'), look('- status: Saved')], false],
  [
    'a later failure that shows the text',
    [failed('Saved'), failed('Sent', { pageSnapshot: '- text: Saved' })],
    true,
  ],
  ['a text that came as the wait ended', [failed('Saved', { pageSnapshot: '- status: Saved' })], false],
  ['an older failure', [failed('Saved'), click, click, click, click, click], false],
  ['an identifier', [failed('Confirmation code'), look('- text: "Confirmation: X7Y2Z9"')], false],
  ['a bare label', [failed('Confirmation code'), look('- text: Confirmation code')], true],
  // Not to be found is what the agent hoped for.
  ['an absence', [failed('Lamp', { intent: 'Check that "Lamp" is no longer in the cart' })], false],
  ['an absence in German', [failed('Lampe', { intent: 'Prüfe, dass die Lampe nicht mehr da ist' })], false],
  ['an error that must not come', [failed('Oops', { intent: 'Check that "Oops" does not appear' })], false],
  ['another absence', [failed('Paid', { intent: 'Check that the order is no longer open' })], true],
])('%s: %j', (_case, actions, isConflict) => {
  expect(findUnresolvedVerificationConflict(actions) !== null).toBe(isConflict);
});

test('names the newest failed check', () => {
  const actions = [failed('Saved'), failed('Sent', { intent: 'Check the mail' })];
  expect(findUnresolvedVerificationConflict(actions)).toEqual({
    check: 'Check the mail',
    target: 'Sent',
    toolName: 'wait_for_element',
    error: 'Not found',
    at: 7,
  });
  // A mismatch without an error text is a failure too, and gets a general wording in place of the
  // error.
  const mismatch = [waitFor('Sent', { valueMismatch: true })];
  expect(findUnresolvedVerificationConflict(mismatch)?.error).toBe('the expected content did not appear');
});
