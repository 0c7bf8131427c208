import { expect, test, vi } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import {
  keepTypedAccounts,
  secretsInAnswer,
  typedPasswordsIn,
  typedSecretsIn,
  withoutRepeatedPasswords,
  withoutTypedPasswords,
} from './typedAccounts.ts';

test.each([
  ['Log in as dana, password: copper kettle. Test the cart', 'copper kettle'],
  ['Log in as dana with password kettle and test the cart', 'kettle'],
  ['Das Passwort lautet Sonnenschein', 'Sonnenschein'],
  ['Prends marmelade comme mot de passe', 'marmelade'],
  ['La contraseña es mariposa', 'mariposa'],
  ['TEST_USER=dana\nTEST_PASSWORD=kettle', 'kettle'],
  ['{"username": "dana", "password": "hunter2"}', 'hunter2'],
  ['Log in met piet en wachtwoord fietsbel', 'fietsbel'],
  // What else is one, only a model can tell.
  ['Log in as dana with kettle and test the cart'],
])('what stands beside the word for a password: %s', (text, ...secrets) => {
  expect(typedSecretsIn(text).map(({ secret }) => secret)).toEqual(secrets);
});

test.each([
  'test that a wrong password is refused',
  'the password field should have 8 characters',
  'log in as admin',
  'Check that the password reset mail arrives at ada@shop.test',
  'Does the login page show an error when the password is empty?',
  'The password must contain a number, a capital letter and a symbol',
  'Prüfe, ob das Passwort mindestens 8 Zeichen haben muss',
  'Teste, dass man mit falschem Passwort nicht hineinkommt',
  'Vérifie que le mot de passe oublié fonctionne',
  'Comprueba que la contraseña se puede cambiar en el perfil',
  'change the password of the account to something new and sign in again',
  'make sure that password and username are required',
  'Test sign in / sign up and the API key page',
  'Sign in with the stored account and check that the password is hidden behind dots',
  'Log in with Google/Facebook',
  'Sign in as anna@shop.test and order SKU-1234',
  'Send an invitation to bob@shop.test, subject "Welcome"',
  'Sign in as dana with password [project credential "dana"] and look around',
  'Test the login page on https://app.example.com/login',
  'Test the login: app.example.com/signup is broken',
  'Test login localhost:3000/account2',
  'The login: it hangs',
  'Approved. Testing all areas. Credentials provided: anna Test email: anna@shop.test',
  'Check the password: it must have eight characters',
  'Look at the account settings/profile page',
  'Test the login/signup flows',
  'Invite anna@shop.test/bobby42@shop.test',
  'Register anna@shop.test with a password of 8 characters',
  'Check that the password is wrong.',
  'Use the voucher Bike2030! on the order',
  'The password is case-sensitive, but the login is not',
  'The password is auto-generated.',
  'The password is one-time',
  'パスワードは8文字以上です',
  'The password is 8characters long',
  'See whether the password is base64-encoded.',
  'It says "The password is too short"',
  'Verify that the form says password is "required" when I leave it empty',
  'Compare the login page in Chrome/Firefox',
  'Check that users can log in with email/phone',
  'After login the cart shows 3 items / 59.90',
  'Does the password eye icon work?',
  'Log in as admin with Firefox',
  'Log in as buyer with premium, and open the shelf',
  'Export the user list as PDF / CSV',
  'Email: valid, invalid, empty\nPassword: short, long, spaces',
  'Passwort: falsch eingeben und Meldung prüfen',
  'Check the labels: Username, Password, Remember me',
  'Test the form.\nEmail: required\nPassword: required\nPhone: optional',
  'Benutzername: Textfeld\nPasswort: Textfeld\nAlter: Zahl',
  'Campos: correo obligatorio, contraseña obligatoria',
  'POST /api/login takes {"username": "string", "password": "string"}',
  'Test login, logout / relogin and the session timeout',
  'I log in as dana and use SAVE-10, the price stays the same',
  '[retest:i1] Re-test issue "Password: secret1 is refused for anna@shop.test"',
  '',
])('no password: %s', text => {
  expect(typedPasswordsIn(text)).toEqual([]);
});

test.each<[question: string, answer: string, ...secrets: string[]]>([
  ['What is the password for dana?', 'kettle', 'kettle'],
  ['What is the password for dana?', "It's kettle, thanks.", 'kettle'],
  ['What is the password for dana?', 'No idea'],
  ['Which account may I use?', 'dana / kettle', 'kettle'],
  ['Which account may I use?', 'dana'],
  ['Which user name and password may I use?', 'dana kettle', 'kettle'],
  ['Shall I use the stored password?', 'Yes please'],
  ['Which page comes first?', 'kettle'],
])('%s %s', (question, answer, ...secrets) => {
  expect(secretsInAnswer(question, answer)).toEqual(secrets);
});

test.each([
  ['Enter "hunter2!x" into the "Password" field', ['hunter2!x']],
  ['Fill "Password" with "hunter2!x" and click "Sign in"', ['hunter2!x']],
  ['Sign in as anna@shop.test with the password "hunter2!x"', ['hunter2!x']],
  ['Click "Forgot password?" and enter "anna@shop.test" into "E-mail"', []],
  ['Check that "Wrong password" is shown under "Password"', []],
  ['Sign in as anna@shop.test with the wrong password nope99', ['nope99']],
])('what a step types as a password: %s', (text, passwords) => {
  expect([...new Set(typedPasswordsIn(text))]).toEqual(passwords);
});

test('a note on what the server asks for makes no account of the app', async () => {
  const [upsertProjectCredential, setSiteSignIn] = [vi.fn(async () => {}), vi.fn(async () => {})];
  const text = 'Staging has basic auth: preview / kettle-7. The admin is root@shop.test / otter-5.';
  const judged = [
    { login: 'preview', secret: 'kettle-7', isValid: true, isOfServer: true },
    { login: 'root@shop.test', secret: 'otter-5', isValid: true },
  ].map(account => ({ ...account, start: text.indexOf(account.secret) }));
  const note = { text, isNote: true, app: 'https://stage.shop.test/', judged };
  const kept = await keepTypedAccounts({ upsertProjectCredential, setSiteSignIn }, 'p1', note);
  const signIn = { origin: 'https://stage.shop.test', username: 'preview', password: 'kettle-7' };
  expect(setSiteSignIn.mock.calls).toEqual([['p1', signIn]]);
  expect(upsertProjectCredential.mock.calls).toEqual([['p1', 'root@shop.test', 'otter-5']]);
  expect(kept.text).toMatch(/preview \/ \[stored password\].*\[project credential "root@shop.test"\]/);
});

test('a text is told without its password, and with the same word elsewhere', () => {
  const told = withoutTypedPasswords({ title: 'Sign in as admin with password admin' }, '…');
  expect(told).toEqual({ title: 'Sign in as admin with password …' });
});

test.each([
  ['the field "PIN" went from "" to "1111"', 'the field "PIN" went from "" to "[REDACTED]"'],
  ['type text "Kennwort" with "1111"\nclick "1111"', 'type text "Kennwort" with "[REDACTED]"\nclick "1111"'],
  ['the field "Amount" went from "" to "1111"', undefined],
  ['the field "PIN" went from "" to "2222"', undefined],
])('a known PIN is hidden where it fills the field of one: %s', (text, told = text) => {
  expect(withoutRepeatedPasswords(text, new Set(['1111']))).toBe(told);
});

testHostileTexts({
  'typedSecretsIn of a text about accounts': text => typedSecretsIn(`password ${text}`),
  typedPasswordsIn,
});
