/*
 * Runs the credential tools through an Explorer from the fixture and checks what the model is told
 * against what the turn remembers. Selecting a role leaves its mark on the turn, and later calls
 * are judged by that mark, so the tests look at answer and turn together. The last two tests
 * follow stored credentials from the secrets service to the browser, and a secrets service that
 * fails.
 */
import { expect, test, vi } from 'vitest';
import type { ExplorerDeps } from '../contracts/explorer.ts';
import { newExplorer } from './explorer.fixture.ts';

/**
 * The spelling differs on purpose between "admin" and the seeded "Admin", which still have to
 * match. "support" comes out as busy because `seeded` lacks it; `busy` itself is not read when a
 * role is selected.
 */
const credentialRoleCatalog = { roles: ['admin', 'support'], seeded: ['Admin'], busy: ['support'] };

test.each([
  [' Admin ', { status: 'configured', role: 'admin' }, []],
  ['support', { status: 'busy', role: 'support', code: 'CREDENTIAL_POOL_EXHAUSTED' }, ['support']],
  ['owner', { status: 'not_configured', role: 'owner', code: 'CREDENTIAL_ROLE_NOT_CONFIGURED' }, ['owner']],
])('selecting %j', async (role, expected, unavailable) => {
  const { runtime, messages, answerTo } = newExplorer({ config: { credentialRoleCatalog } });
  expect(await answerTo('select_credential_role', { role })).toMatchObject(expected);
  expect(runtime.turn._lastCredentialRoleSelection).toMatchObject({ role: expected.role });
  expect(runtime.turn.selectedUnavailableCredentialRoles()).toEqual(unavailable);
  expect(messages).toMatchObject([{ actionName: 'select_credential_role', actionArgs: expected }]);
});

test.each([
  ['in a project without roles', undefined, 'admin'],
  ['without a role', credentialRoleCatalog, ' '],
])('a selection %s blocks nothing and points to the stored accounts', async (_name, catalog, role) => {
  // Both cases return before anything is remembered. A recorded "not_configured" would make the
  // gate in dispatch refuse the history call below.
  const { runtime, answerTo } = newExplorer({ config: { credentialRoleCatalog: catalog } });
  const { instruction } = await answerTo('select_credential_role', { role });
  expect(instruction).toContain('type_project_credential_at');
  expect(runtime.turn._lastCredentialRoleSelection).toBeUndefined();
  expect(await answerTo('recall_history', { query: 'x' })).toHaveProperty('results');
});

test('roles that the draft uses have to be selected first', async () => {
  const { runtime, answerTo } = newExplorer({ config: { credentialRoleCatalog } });
  // The set holds keys, not names as people write them, which is why "Admin" settles it further
  // down.
  runtime.turn._pendingCredentialRoleSelections.add('admin');
  expect(await answerTo('select_credential_role', { role: 'support' })).toMatchObject({
    status: 'credential_role_selection_required',
    roles: ['admin'],
  });
  // The refusal comes before the catalogue is consulted, so "support" is not recorded as busy
  // either.
  expect(runtime.turn._credentialRoleSelections.size).toBe(0);
  await answerTo('select_credential_role', { role: 'Admin' });
  expect(runtime.turn._pendingCredentialRoleSelections.size).toBe(0);
});

test('changed credentials reach the browser; of their secrets, model, chat and log see nothing', async () => {
  const credential = { name: 'Admin', login: 'ann@shop.test' };
  const withSecrets = [{ ...credential, secret: 'correct horse' }];
  // Stands in for the browser's side, the one place where the list with secrets should arrive.
  const seedCredentials = vi.fn(async () => {});
  const { session, messages, sinkEvents, answerTo } = newExplorer({
    deps: {
      secretsService: {
        listProjectCredentials: async () => [credential],
        getProjectCredentialsWithSecrets: async () => withSecrets,
      },
      computerUseService: { seedCredentials } as unknown as ExplorerDeps['computerUseService'],
    },
  });
  const answer = await answerTo('refresh_context');
  expect(answer).toEqual({
    credentials: [
      'Credential "Admin": sign in as "ann@shop.test", and enter its secret with type_project_credential_at',
    ],
    memory: ['(empty)'],
  });
  expect(seedCredentials).toHaveBeenCalledExactlyOnceWith(session.id, withSecrets);
  expect(session.config.loginCredentialIdentities).toEqual(['ann@shop.test']);
  // Turning everything into one string finds the secret at any depth, also in fields that no other
  // assertion names.
  expect(JSON.stringify([answer, session, messages, sinkEvents])).not.toContain('correct horse');
});

test('a store that fails is a refusal to the model, not the end of the turn', async () => {
  // The promise rejects instead of giving an empty list, which would read as a project without
  // accounts.
  const listProjectCredentials = () => Promise.reject(new Error('The store is locked'));
  const { answerTo } = newExplorer({ deps: { secretsService: { listProjectCredentials } } });
  const answer = await answerTo('refresh_context');
  expect(answer).toMatchObject({ status: 'error', error: expect.stringContaining('The store is locked') });
});
