import { expect, test } from 'vitest';
import {
  describesLoginIdentityFailure,
  indicatesAccountCreationIntent,
  indicatesEmailVerificationIntent,
  screenIndicatesVerificationPending,
} from './testingEmailIntent.ts';

test.each([
  ['Sign-up form', true, true],
  ['Registering a customer', true, true],
  ['Create an account', true, true],
  ['Newsletter', true, false],
  ['Click the e-mail link', true, false],
  ['Confirm your subscription', true, false],
  ['Assign upgrades', false, false],
  ['Choose an option', false, false],
])('"%s": leads to a verification e-mail %s, creates an account %s', (text, verification, creation) => {
  expect(indicatesEmailVerificationIntent(undefined, text)).toBe(verification);
  expect(indicatesAccountCreationIntent(undefined, text)).toBe(creation);
});

test.each([
  ['Please check your\n inbox', true],
  ["We've sent you an email", true],
  ['We’ve sent a confirmation', true],
  ['A confirmation email is on its way', true],
  ['Verification link has been sent', true],
  ['Verify your account to continue', true],
  ['Your e-mail was changed', false],
  ['Message sent', false],
])('the screen "%s" waits for an e-mail: %s', (screen, pending) => {
  expect(screenIndicatesVerificationPending(screen)).toBe(pending);
});

test.each([
  ['We couldn’t find your account', true],
  ["Account doesn't exist", true],
  ['This e-mail is not registered', true],
  ['Log-in failed', true],
  ['Invalid email or password', true],
  ['The account page is empty', false],
  ['Login button does nothing', false],
])('"%s" tells of an unknown login: %s', (text, unknown) => {
  expect(describesLoginIdentityFailure(text)).toBe(unknown);
});
