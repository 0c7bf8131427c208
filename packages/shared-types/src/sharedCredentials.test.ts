import { expect, test, vi } from 'vitest';
import type { PlanStep } from './records/plans.ts';
import {
  CREDENTIAL_POOL_EXHAUSTED_CODE,
  CredentialLeasePreflight,
  mergeCredentialsByName,
  resolveCredentialRoleScope,
  sharedCredentialPoolExhaustedMessage,
} from './sharedCredentials.ts';

const login = (text: string, credentialRole?: string): PlanStep => ({
  type: 'setup',
  text,
  authRole: 'login',
  credentialRole,
});
const roles = ['Admin', 'buyer', 'BUYER', ' '];

test.each<[string, PlanStep[][], object]>([
  ['a chat without plans', [], { required: [], optional: ['Admin', 'buyer'] }],
  [
    'a login step and a later change of user',
    [[login('Log in as the buyer.'), { type: 'verify', text: 'Log in as Admin shows the orders' }]],
    { required: ['buyer'], optional: ['Admin'] },
  ],
  [
    'roles that some plan needs for certain',
    [[login('Log in', 'admin')], [{ type: 'action', text: 'Sign in as Admin' }]],
    { required: ['Admin'], optional: [] },
  ],
  ['a plan that names nobody', [[login('Log in')]], { required: [], optional: ['Admin', 'buyer'] }],
  ['a plan that names an account of its own', [[login("Log in as 'root'")]], { required: [], optional: [] }],
])('shared accounts for %s', (_, plans, scope) => {
  expect(
    resolveCredentialRoleScope(
      plans.map(steps => ({ steps })),
      roles,
    ),
  ).toEqual(scope);
});

const exhausted = (...names: string[]) =>
  Object.assign(new Error('busy'), { code: CREDENTIAL_POOL_EXHAUSTED_CODE, names });
const scope = { required: ['Admin'], optional: ['Buyer', 'admin'] };

test('a run does without an optional account that is in use', async () => {
  const admin = { name: 'Admin', secret: 's', login: 'a' };
  const lease = vi.fn().mockRejectedValueOnce(exhausted('buyer')).mockResolvedValueOnce([admin]);
  expect(await CredentialLeasePreflight({ scope, lease })).toEqual({
    ok: true,
    granted: [admin],
    skipped: ['Buyer'],
  });
  expect(lease.mock.calls).toEqual([
    [['Admin', 'Buyer'], ['Buyer']],
    [['Admin'], []],
  ]);
});

test.each([
  ['a required account is in use', [exhausted('admin')], 1],
  ['the service names accounts that nobody asked for', [exhausted('Other')], 1],
  ['every attempt meets another lack', [exhausted('Buyer'), exhausted('admin')], 2],
])('a run is refused when %s', async (_, errors, calls) => {
  const lease = vi.fn();
  for (const error of errors) lease.mockRejectedValueOnce(error);
  expect(await CredentialLeasePreflight({ scope, lease })).toEqual({ ok: false, refused: ['Admin'] });
  expect(lease).toHaveBeenCalledTimes(calls);
});

test('any other failure reaches the caller, and nothing to borrow is no failure', async () => {
  const lease = vi.fn().mockRejectedValue(new Error('offline'));
  await expect(CredentialLeasePreflight({ scope, lease })).rejects.toThrow('offline');
  const nothing = { required: [], optional: [] };
  expect(await CredentialLeasePreflight({ scope: nothing, lease })).toEqual({
    ok: true,
    granted: [],
    skipped: [],
  });
});

test("the user's own credential goes before a borrowed one", () => {
  const merged = mergeCredentialsByName(
    [{ name: 'Admin', secret: 'mine', login: ' ' }],
    [
      { name: 'admin', secret: 'shared', login: 'a@shop.test' },
      { name: 'Buyer', secret: 'shared', login: 'b@shop.test' },
      { name: 'Guest', secret: 'shared' },
    ],
  );
  expect(merged).toEqual([
    { name: 'Admin', secret: 'mine' },
    { name: 'Buyer', secret: 'shared', login: 'b@shop.test' },
  ]);
});

test('the refusal counts the roles that it names', () => {
  expect(sharedCredentialPoolExhaustedMessage(['Admin', ' '])).toContain('for role "Admin" is currently');
  expect(sharedCredentialPoolExhaustedMessage(['Admin', 'Buyer'])).toContain(
    'for roles "Admin", "Buyer" are currently',
  );
});
