import { expect, test } from 'vitest';
import { parseChatCredentials, typedPasswordsIn } from './typedAccounts.ts';

const ACCOUNT = ['anna@shop.test', 'hunter2'] as const;

test.each<[text: string, username: string | undefined, password?: string]>([
  // Accounts, as people write them
  ['user: anna@shop.test, password: hunter2', ...ACCOUNT],
  ['Use email=anna@shop.test and pwd = "hunter2".', ...ACCOUNT],
  ['{"username": "anna@shop.test", "password": "hunter2"}', ...ACCOUNT],
  ['Log in with credentials: anna@shop.test / hunter2', ...ACCOUNT],
  ['login anna@shop.test/hunter2', ...ACCOUNT],
  ['log in with anna@shop.test / hunter2 and look at the orders', ...ACCOUNT],
  ['Sign in as anna@shop.test with password hunter2.', ...ACCOUNT],
  ['Sign in as anna@shop.test with the password "hunter 2".', 'anna@shop.test', 'hunter 2'],
  ['Melde dich mit anna@shop.test und dem Passwort hunter2 an', ...ACCOUNT],
  ['войди как anna@shop.test, пароль hunter2', ...ACCOUNT],
  ['credentials: admin/admin', 'admin', 'admin'],
  ['login: admin\npassword: pass word', 'admin', 'pass'],
  ['login: admin\npassword: “pass word”', 'admin', 'pass word'],
  ['The password: Pässwört;1/x.', undefined, 'Pässwört;1/x'],
  ['password: swordfish', undefined, 'swordfish'],
  ['My email: anna@shop.test', 'anna@shop.test'],
  ['The password is hunter2', undefined, 'hunter2'],
  ['Test the orders. The user name is anna, the password is “hunter 2!”.', 'anna', 'hunter 2!'],
  ['Log in as anna@shop.test. The password is hunter2 and never changes.', ...ACCOUNT],
  ['Das Passwort ist hunter2.', undefined, 'hunter2'],
  ['Try the wrong password: nope99, then user: anna@shop.test, password: hunter2', ...ACCOUNT],
  ['I get "Invalid credentials" with user: anna@shop.test, password: hunter2', ...ACCOUNT],
  ['Why is there an invalid password error for anna@shop.test / hunter2', ...ACCOUNT],
  ['The password is bench-password', undefined, 'bench-password'],
  ['パスワード: hunter2', undefined, 'hunter2'],
  ['私のユーザー名：anna、パスワード：hunter2。', 'anna', 'hunter2'],
  ['パスワードはhunter2です', undefined, 'hunter2'],
  ['用户名：anna@shop.test，密码：hunter2', ...ACCOUNT],
  ['Usuario: anna, contraseña: hunter2', 'anna', 'hunter2'],
  // Passwords that the login has to refuse
  ['Log in as anna@shop.test with a wrong password (nope99)', undefined],
  ['Test the login with invalid credentials: anna@shop.test / nope99', undefined],
  ['Check the error for user: anna@shop.test, password: wrong123', undefined],
  ['Проверь вход с неверным паролем: anna@shop.test / nope99', undefined],
  // Sentences that name none
  ['Test the login page on https://app.example.com/login', undefined],
  ['Test the login: app.example.com/signup is broken', undefined],
  ['Test login localhost:3000/account2', undefined],
  ['The login: it hangs', undefined],
  ['Approved. Testing all areas. Credentials provided: anna Test email: anna@shop.test', undefined],
  ['Check the password: it must have eight characters', undefined],
  ['Look at the account settings/profile page', undefined],
  ['Test the login/signup flows', undefined],
  ['Invite anna@shop.test/bobby42@shop.test', undefined],
  ['Register anna@shop.test with a password of 8 characters', undefined],
  ['Check that the password is wrong.', undefined],
  ['The password is case-sensitive, but the login is not', undefined],
  ['The password is auto-generated.', undefined],
  ['The password is one-time', undefined],
  ['パスワードは8文字以上です', undefined],
  ['The password is 8characters long', undefined],
  ['See whether the password is base64-encoded.', undefined],
  ['It says "The password is too short"', undefined],
  ['', undefined],
])('%s', (text, username, password) => {
  const found = parseChatCredentials(text).map(({ name, secret }) => [name, secret]);
  expect(Object.fromEntries(found)).toEqual({ ...(username && { username }), ...(password && { password }) });
});

test.each([
  ['Enter "hunter2!x" into the "Password" field', ['hunter2!x']],
  ['Fill "Password" with "hunter2!x" and click "Sign in"', ['hunter2!x']],
  ['Sign in as anna@shop.test with the password "hunter2!x"', ['hunter2!x']],
  ['Click "Forgot password?" and enter "anna@shop.test" into "E-mail"', []],
  ['Check that "Wrong password" is shown under "Password"', []],
])('what a step types as a password: %s', (text, passwords) => {
  expect([...new Set(typedPasswordsIn(text))]).toEqual(passwords);
});
