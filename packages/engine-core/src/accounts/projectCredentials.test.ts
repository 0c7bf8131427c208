import { expect, test } from 'vitest';
import { type CredentialForLoginPolicy, deriveLoginCredentialIdentities } from './projectCredentials.ts';
import { listTestAccounts } from './testAccounts.ts';

test.each<[string, CredentialForLoginPolicy[], string[]]>([
  [
    'the login, but no password, even of one named "Account"',
    [{ name: 'Account', login: ' Ann@Shop.test ', secret: 'correct horse' }],
    ['ann@shop.test'],
  ],
  ['a login that is kept as the secret', [{ name: 'Email', secret: 'ann@shop.test' }], ['ann@shop.test']],
  ['a name that is the login', [{ name: 'bob', secret: 'x' }, { name: 'BOB' }], ['bob']],
  ['nothing of a key', [{ name: 'API key', secret: 'sk-live-1' }], []],
  ['nothing of a second password', [{ name: 'password (2)', secret: 'kettle' }], []],
  ['whom a test has registered', [{ name: 'mira@shop.test (2)', secret: 'kettle' }], ['mira@shop.test']],
  [
    'names that only sound like a field or a secret',
    ['demo-account', 'token-tester', 'login-bob'].map(name => ({ name, secret: 'kettle' })),
    ['demo-account', 'token-tester', 'login-bob'],
  ],
  [
    'the name of one whose secret can only be a password',
    [{ name: 'account', secret: 'Kettle#9' }],
    ['account'],
  ],
  ['nothing that looks like a secret', [{ name: 'Account', secret: 'q7Rt9Kx2Lm4Zp8Vw1Ns6' }], []],
])('login identities: %s', (_name, credentials, expected) => {
  expect(deriveLoginCredentialIdentities(credentials)).toEqual(expected);
});

test('further passwords stand behind the accounts, of which hurried agents take the first', async () => {
  const stored = ['dana (2)', 'dana', 'bob'].map(name => ({ name }));
  const accounts = await listTestAccounts(
    { secretsService: { listProjectCredentials: async () => stored } },
    'p1',
  );
  expect(accounts.map(({ name }) => name)).toEqual(['dana', 'bob', 'dana (2)']);
});
