/*
 * Lists step texts by the session their plan is expected to begin with. A small helper wraps each
 * text in a plan of one step, asks beginsSignedOut, and turns the answer into words that read well
 * when a case fails. The two tables hold near misses of each other, such as a login history and a
 * login page.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { beginsSignedOut } from './signedOutStart.ts';

/**
 * The type defaults to 'action', so the tables need to give a text alone.
 */
const begins = (text: string, type: PlanStep['type'] = 'action') =>
  beginsSignedOut({ steps: [{ type, text }] }) ? 'signed out' : 'signed in';

test.each([
  'Open the "Login history"',
  'Open the sign-in log',
  'Check the login activity',
  "Ouvrir l'historique de connexion",
  'Sort the users by last login',
  'Open the activity log in the sidebar',
  'Turn on two-factor authentication',
  'Register the return',
  'Register a new delivery van',
  'Create a new account for the customer',
  'As a registered user, open the cart',
])('"%s" needs somebody who is signed in', text => {
  expect(begins(text)).toBe('signed in');
});

test.each([
  'Log in as "Ada" and open the login history',
  'Open the login page',
  'Click the "Sign in" button in the header',
  'Enter the login data',
  'Login successfully',
  'As a customer log in the shop',
  'Enter the registered e-mail address in the login form',
  'Register a new test user',
  'Register with a fresh e-mail address',
  'Click the Register button',
  'Create a new account for testing',
  'Sign up for an account',
])('"%s" needs a form that signed-in people do not get', text => {
  expect(begins(text)).toBe('signed out');
});

// In checks the same words can point either way: a missing "Sign in" button means somebody is
// signed in, a visible login page means nobody is.
test('a check may want the way in to be gone, or not to be needed', () => {
  expect(begins('Verify that no "Sign in" button is shown', 'verify')).toBe('signed in');
  expect(begins('Verify that the login page is shown', 'verify')).toBe('signed out');
  expect(begins('Verify that the cart works without login', 'verify')).toBe('signed out');
  expect(begins('Do not log in', 'action')).toBe('signed out');
});
