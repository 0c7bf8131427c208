/*
 * Checks which stored credential a text means and whether a plan may start with the credentials at
 * hand. The decision first looks at the plan's mode and its login steps, then at typed roles or
 * names found in the texts, and falls back on `resolveReferencedCredential` only when no role is
 * typed.
 */
import { expect, test } from 'vitest';
import {
  credentialPreflightRefusedError,
  decideCredentialPreflight,
  isCredentialPreflightRefusedError,
  resolveReferencedCredential,
} from './credentialPreflight.ts';
import type { PlanStep } from './records/plans.ts';

const login = (text: string, credentialRole?: string): PlanStep => ({
  type: 'setup',
  text,
  authRole: 'login',
  credentialRole,
});

// Longer names are searched first and blanked out, so 'Admin User' alone does not also count as
// 'Admin'. In the 'Switch from' row a separate 'Admin' survives the blanking, two names are found,
// and the answer is null. Dots end a name unless a word character follows them, as in
// 'admin.shop'. 'password' is a field label and is dropped from the candidates.
test.each([
  ['Log in as admin, then pay', ['Admin'], 'Admin'],
  ['Log in as Admin.', ['Admin'], 'Admin'],
  ['Log in as Admin... Then pay', ['Admin'], 'Admin'],
  ['Log in as admin.shop', ['Admin'], null],
  ['Log in as admin@shop.test', ['Admin'], null],
  ['Log in as administrator', ['Admin'], null],
  ['Log in as José', ['Jos'], null],
  ['Войти как Админ.', ['админ'], 'админ'],
  ['Sign in as Admin User', ['Admin', 'Admin User'], 'Admin User'],
  ['Switch from Admin to Admin User', ['Admin', 'Admin User'], null],
  ['Type the password of a+b (test)', ['password', 'a+b (test)'], 'a+b (test)'],
  [undefined, ['Admin'], null],
])('"%s" means, of %j, %s', (text, names, credential) => {
  expect(resolveReferencedCredential(text, names)).toBe(credential);
});

// A typed role must be stored, even if the text mentions another stored name. With quoted names
// one hit is enough: of two referenced, one is missing, and 1 < 2 passes. For 'Root' 1 < 1 fails,
// so the text is searched for stored names and yields 'Buyer'.
test.each<[string, PlanStep[], string[], object]>([
  ['the role is stored', [login('Log in', 'Admin')], [' admin'], { ok: true, satisfiedBy: 'name_match' }],
  [
    'the role is not stored',
    [login('Log in as viewer', 'Admin')],
    ['viewer'],
    {
      ok: false,
      missing: ['Admin'],
      code: 'CREDENTIAL_ROLE_NOT_CONFIGURED',
      message: expect.stringContaining('the credential "Admin", which'),
    },
  ],
  [
    'one of the quoted names is stored',
    [login("Log in as 'Admin'"), login("Log in as 'b@shop.test'")],
    ['admin'],
    { ok: true, satisfiedBy: 'name_match', missing: ['b@shop.test'] },
  ],
  [
    'another stored name stands in the text',
    [login("Log in as 'Root' with the Buyer account.")],
    ['Buyer'],
    { ok: true, satisfiedBy: 'step_reference', missing: ['Root'] },
  ],
  [
    'no name is given',
    [login('Log in')],
    ['Admin'],
    { ok: false, missing: [], message: expect.stringContaining('does not name the credential') },
  ],
  [
    'nobody signs in',
    [{ type: 'action', text: "Log in as 'x'" }],
    [],
    { ok: true, satisfiedBy: 'no_signin_step' },
  ],
])('before a run: %s', (_, steps, names, decision) => {
  expect(decideCredentialPreflight({ steps }, names)).toMatchObject(decision);
});

test('a plan that tests signing in needs no credential, and a refusal is told from other errors', () => {
  const plan = { steps: [login('Log in', 'Admin')], authMode: 'under_test' as const };
  // The mode is looked at before the roles, so the empty list of stored names does not matter.
  expect(decideCredentialPreflight(plan, []).ok).toBe(true);
  expect(isCredentialPreflightRefusedError(credentialPreflightRefusedError('No'))).toBe(true);
  expect(isCredentialPreflightRefusedError(new Error('No'))).toBe(false);
});
