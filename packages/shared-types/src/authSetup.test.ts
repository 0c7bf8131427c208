import { expect, test } from 'vitest';
import { processorTime } from '../../../tests/processorTime.ts';
import { detectAuthMethod, detectCredential, normalizeAuthSetup } from './authSetup.ts';
import type { PlanStep } from './records/plans.ts';

const login = (text: string, credentialRole?: string): PlanStep => ({
  type: 'setup',
  text,
  authRole: 'login',
  ...(credentialRole && { credentialRole }),
});
const pay: PlanStep = { type: 'action', text: 'Pay' };

test.each<[string, PlanStep[], PlanStep[]]>([
  [
    'one sign-in in two steps',
    [login('Open the login page'), login('Type email anna@shop.test and the password, submit'), pay],
    [login("Sign in with Email/Password as 'anna@shop.test'"), pay],
  ],
  [
    'a typed role beside a step without one',
    [login('Open the site'), login('Continue with Google', 'Buyer')],
    [login("Sign in with Google as 'Buyer'", 'Buyer')],
  ],
  [
    'the same role in two spellings',
    [login('a', 'Admin'), login('b', 'admin')],
    [login("Log in as 'Admin'", 'Admin')],
  ],
  [
    'a sign-in through the buttons of its form',
    [login("Type the e-mail and click 'Next'"), login("Type the password and click 'Sign in'")],
    [login('Log in')],
  ],
  ...[
    login('Open https://shop.test/admin/login'),
    login("Choose the workspace 'North'"),
    { ...login('Log in'), criteria: [{ check: 'The dashboard opens' }] },
  ].map((step): [string, PlanStep[], PlanStep[]] => [
    `more than signing in: ${step.text}`,
    [step, login('Log in', 'Admin')],
    [step, login('Log in', 'Admin')],
  ]),
  ['nothing that is known', [login('a'), login('b'), login('c')], [login('Log in')]],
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
  expect(normalizeAuthSetup(steps, { authModeHint: 'under_test' })).toEqual({
    steps,
    authMode: 'under_test',
  });
  expect(normalizeAuthSetup([pay])).toEqual({ steps: [pay] });
});

test.each([
  ['Type the email address or continue with Google', 'Email/Password'],
  ['Enter email / password', 'Email/Password'],
  ['Sign in through Entra ID', 'Microsoft'],
  ['Open the central page and enter the password', undefined],
  ['Use SSO', 'SSO'],
  ['Type the password after the\n email', 'Email/Password'],
])('%s means %s', (text, method) => {
  expect(detectAuthMethod([{ text }])).toBe(method);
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
  const texts = ['a'.repeat(200_000), `'${'@'.repeat(200_000)}`, `email${' '.repeat(200_000)}`];
  const time = processorTime(() => {
    for (const text of texts) {
      detectCredential([{ text }]);
      detectAuthMethod([{ text }]);
    }
  });
  expect(time).toBeLessThan(1000);
});
