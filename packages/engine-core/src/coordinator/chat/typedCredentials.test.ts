import { expect, test } from 'vitest';
import { ChatState } from '../chatState.ts';
import { rememberTypedSecrets, withoutTypedSecrets } from './typedCredentials.ts';

test.each([
  [
    'user: admin, password: admin, then test the admin page',
    'user: admin, password: [project credential "admin"], then test the admin page',
  ],
  [
    'Log in with hunter2!x and change hunter2!x',
    'Log in with [project credential "password"] and change [project credential "password"]',
  ],
  ['Nothing to hide', 'Nothing to hide'],
])('a typed password gives way to its name: %s', (text, hidden) => {
  const runtime = { chat: new ChatState() };
  rememberTypedSecrets(runtime, 'password: hunter2!x');
  rememberTypedSecrets(runtime, 'user: admin, password: admin');
  expect(withoutTypedSecrets(runtime, text)).toBe(hidden);
});
