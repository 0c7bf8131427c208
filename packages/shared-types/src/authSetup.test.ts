/*
 * Checks how consecutive sign-in steps are folded into one and how an account name is read out of
 * step texts. The tables run plans through `normalizeAuthSetup`, which merges a run of login steps
 * only when they name at most one identity and none carries criteria, verbatim input or files.
 * `detectCredential` is tested directly too, since its answer stands in for a missing role when
 * identities are compared.
 */
import { expect, test } from 'vitest';
import { processorTime } from '../../../tests/processorTime.ts';
import { detectCredential, normalizeAuthSetup } from './authSetup.ts';
import type { PlanStep } from './records/plans.ts';

const login = (text: string, credentialRole?: string): PlanStep => ({
  type: 'setup',
  text,
  authRole: 'login',
  ...(credentialRole && { credentialRole }),
});
const pay: PlanStep = { type: 'action', text: 'Pay' };

// A closing full stop is cut before the texts are joined with '. ', so none is doubled. A step
// without any name counts for no identity and does not block a merge. Where texts repeat, as in
// 'Log in' twice, one copy remains, and the first role's spelling wins.
test.each<[string, PlanStep[], PlanStep[]]>([
  [
    'one sign-in in several steps',
    [login('Open the login page'), login('Type anna@shop.test and the password.'), login('Submit'), pay],
    [login('Open the login page. Type anna@shop.test and the password. Submit'), pay],
  ],
  [
    'a sign-in that leads somewhere',
    [login('Log in as admin'), login('Choose the Acme workspace')],
    [login('Log in as admin. Choose the Acme workspace')],
  ],
  [
    'a typed role beside a step without one',
    [login('Open the site'), login('Continue with Google', 'Buyer')],
    [login('Open the site. Continue with Google', 'Buyer')],
  ],
  [
    'the same role in two spellings',
    [login('Log in', 'Admin'), login('Log in', 'admin')],
    [login('Log in', 'Admin')],
  ],
  [
    'a sign-in with a check',
    [{ ...login('Log in'), criteria: [{ check: 'The dashboard opens' }] }, login('Go on', 'Admin')],
    [{ ...login('Log in'), criteria: [{ check: 'The dashboard opens' }] }, login('Go on', 'Admin')],
  ],
  [
    'two identities',
    [login('a', 'admin'), login('b', 'viewer')],
    [login('a', 'admin'), login('b', 'viewer')],
  ],
  ['sign-ins apart from each other', [login('a'), pay, login('b')], [login('a'), pay, login('b')]],
])('the set-up of %s', (_, steps, normalized) => {
  expect(normalizeAuthSetup(steps)).toEqual({ steps: normalized, authMode: 'precondition' });
});

test('a plan that tests signing in keeps every step, and one without sign-in gets no mode', () => {
  const steps = [login('Type the email'), login('Type a wrong password')];
  // Without the hint these two steps would become 'Type the email. Type a wrong password'.
  expect(normalizeAuthSetup(steps, { authModeHint: 'under_test' })).toEqual({
    steps,
    authMode: 'under_test',
  });
  expect(normalizeAuthSetup([pay])).toEqual({ steps: [pay] });
});

test.each([
  ['Sign in as "Shop Admin" with credential \'x\'', 'Shop Admin'],
  ["Type 'anna@shop.test', then sign in as 'Admin'", 'anna@shop.test'],
  ['Mail bob@shop.test. Sign in with credential `Admin`', 'Admin'],
  ['Sign in as bob.k+1@mail.shop.test.', 'bob.k+1@mail.shop.test'],
  ["Click 'Continue'", undefined],
])('%s names %s', (text, credential) => {
  expect(detectCredential([{ text }])).toBe(credential);
});

test('long texts of a careless model are read in no time', () => {
  // Each text tempts a pattern to start over at many positions. The look-behind of the e-mail
  // pattern lets the run of 'a' be tried from its first letter only.
  const texts = ['a'.repeat(200_000), `'${'@'.repeat(200_000)}`, `email${' '.repeat(200_000)}`];
  const time = processorTime(() => {
    for (const text of texts) detectCredential([{ text }]);
  });
  expect(time).toBeLessThan(1000);
});
