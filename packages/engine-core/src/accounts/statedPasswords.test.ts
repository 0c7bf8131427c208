import { expect, test } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { statedPasswordsIn, withoutStatedPasswords } from './statedPasswords.ts';

test.each<[text: string, ...passwords: string[]]>([
  ['Log in as dana, password: kettle. Test the cart', 'kettle'],
  ['Log in as dana with password kettle and test the cart', 'kettle'],
  ['{"username": "dana", "password": "hunter2"}', 'hunter2'],
  ['Enter "hunter2!x" into the "Password" field', 'hunter2!x'],
  ['Fill "Password" with "hunter2!x" and click "Sign in"', 'hunter2!x'],
  ['Sign in as anna@shop.test with the password "kettle"', 'kettle'],
  ['Enter "1234" as the password', '1234'],
  ['Sign in as anna@shop.test with the wrong password nope99', 'nope99'],
  // What else is one, only a model can tell.
  ['Log in as dana with kettle and test the cart'],
])('what a step states as a password: %s', (text, ...passwords) => {
  expect(statedPasswordsIn(text).map(({ secret }) => secret)).toEqual(passwords);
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
  'It says "The password is too short"',
  'Verify that the form says password is "required" when I leave it empty',
  'Compare the login page in Chrome/Firefox',
  'Check that users can log in with email/phone',
  'After login the cart shows 3 items / 59.90',
  'Does the password eye icon work?',
  'Log in as admin with Firefox',
  'Log in as buyer with premium, and open the shelf',
  'Export the user list as PDF / CSV',
  'Passwort: falsch eingeben und Meldung prüfen',
  'Check the labels: Username, Password, Remember me',
  'Test the form.\nEmail: required\nPassword: required\nPhone: optional',
  'Campos: correo obligatorio, contraseña obligatoria',
  'POST /api/login takes {"username": "string", "password": "string"}',
  'Test login, logout / relogin and the session timeout',
  'I log in as dana and use SAVE-10, the price stays the same',
  '',
])('no password: %s', text => {
  expect(statedPasswordsIn(text)).toEqual([]);
});

test('a text is told without its password, and with the same word elsewhere', () => {
  const told = withoutStatedPasswords({ title: 'Sign in as admin with password admin' }, '…');
  expect(told).toEqual({ title: 'Sign in as admin with password …' });
});

testHostileTexts({ statedPasswordsIn: text => statedPasswordsIn(`password ${text}`) });
