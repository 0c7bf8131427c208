/*
 * Checks the three judgements behind a report of a wrong start: which entrance a scope is about,
 * whether the screen shows somebody signed in too early, and whether an action may itself have
 * signed the agent in.
 */
import { expect, test } from 'vitest';
import {
  authSurfaceFromScope,
  detectWrongStartStateForAuthSurface,
  isSignInAttempt,
} from './authStartStateDetector.ts';

// Entries are tried in order, so "/signup" before "/login" gives signup; within one entry the
// login pattern goes first, so "/login/forgot-password" gives login. Queries and host names do not
// count, nor do entries that are neither an address nor a path with a leading slash.
test.each([
  [['/account/login'], 'login'],
  [['https://shop.test/users/sign_in?next=/signup'], 'login'],
  [['/signup', '/login'], 'signup'],
  [['/login/forgot-password'], 'login'],
  [[null, ' ', 'login', '/logout', 'https://login.shop.test/', '/forgot-password'], 'password_reset'],
  [['/logout'], null],
  [undefined, null],
])('the scope %j is about %s', (scope, entrance) => {
  expect(authSurfaceFromScope(scope)).toBe(entrance);
});

/**
 * A complete wrong start; the cases below each change one field to make the report vanish. The
 * spaces around the address show that it is trimmed.
 */
const signedIn = { scope: ['/login'], currentUrl: ' https://shop.test/ ', screenContent: '- link "Log out"' };

test('an agent that is to test the login and finds itself signed in says so', () => {
  expect(detectWrongStartStateForAuthSurface(signedIn)).toMatchObject({
    kind: 'wrong_start_state',
    provenance: 'runtime_observed',
    data: { expectedStartState: 'logged_out', authSurfaceKind: 'login', url: 'https://shop.test/' },
  });
});

test.each([
  ['the agent has signed in itself', { signInAttempted: true }],
  ['the page asks for a login', { screenContent: '- button "Log in"' }],
  ['nothing is on the screen', { screenContent: undefined }],
  ['the agent tests something else', { scope: ['/cart'] }],
])('no wrong start when %s', (_, change) => {
  expect(detectWrongStartStateForAuthSurface({ ...signedIn, ...change })).toBeNull();
});

// Writing counts without any target, while a click depends on it: a link called "Log in" is no
// attempt, though a button of that kind would be.
test.each([
  ['type_project_credential_at', undefined, true],
  ['click_at', { tag: 'button', accessibleName: 'Continue with Google' }, true],
  ['click_at', { tag: 'a', accessibleName: 'Log in' }, false],
  ['click_at', { tag: 'button', accessibleName: 'Menu' }, false],
  ['screenshot', undefined, false],
])('%s on %j may sign in: %s', (action, target, attempt) => {
  expect(isSignInAttempt(action, target)).toBe(attempt);
});
