/*
 * Runs the repair of a task's typed controls on wordings in several languages and on controls that
 * are partly given. The table starts from no controls, so whatever comes out was read from the
 * words, and the rows that expect {} pin wordings that must not be taken for a hint. The other
 * test mixes given, unusable and missing values.
 */
import { expect, test } from 'vitest';
import { type IntentProducerControls, repairIntentProducerControls } from './intentRepair.ts';

const loginTest = { authMode: 'under_test', authSurfaceKind: 'login' } as const;

test.each<[string, IntentProducerControls]>([
  ['Test the wrong-password error on the login page', loginTest],
  ['Проверь вход с неверным паролем', loginTest],
  ['Teste die Anmeldung mit falschem Passwort', loginTest],
  ['Check the sign-in flow', loginTest],
  ['pls test login', loginTest],
  ['Проверь регистрацию', { authMode: 'under_test', authSurfaceKind: 'signup' }],
  ['Check the login history', {}],
  // Forms behind the login: an agent that starts signed out would never get there.
  ['In my profile, enter a wrong password when changing the address', {}],
  ['Newsletter form: invalid email', {}],
  ['Sign in, then test the cart', {}],
  ['Test the inbox: search and archive messages', {}],
  ['Send a text message to a contact', {}],
  ['Confirm the inbox receives the welcome mail', { requiredCapabilities: ['email_verification'] }],
  [
    'Enter the SMS code, then use check_email',
    { requiredCapabilities: ['email_verification', 'sms_verification'] },
  ],
  ['Validate the external documentation links', { allowExternalNavigation: true }],
  ['Do not open external links; verify the external link list', {}],
])('what "%s" implies', (taskText, expected) => {
  expect(repairIntentProducerControls({}, { taskText }).controls).toEqual(expected);
});

test('what is given stays, and what is named first is meant', () => {
  // The posture is not a known one and is dropped without counting as a repair, while false is an
  // answer that the external docs in the prompt do not overturn.
  const given = { authMode: 'under_test', allowExternalNavigation: false, identityPosture: 'a thief' };
  const evidence = {
    area: 'Forgot password',
    prompt: 'Open the login page, ask for a new password and check the external docs',
  };
  // The area precedes the prompt in the joined text, so the forgotten password is found at
  // position 0, ahead of the login page.
  expect(repairIntentProducerControls(given, evidence)).toEqual({
    controls: { authMode: 'under_test', allowExternalNavigation: false, authSurfaceKind: 'password_reset' },
    repairedFields: ['authSurfaceKind'],
  });
});
