import { type CredentialRecord, credentialNameKey, newId } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { getPlatform } from '../services/platformServices.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { loadRecords, showingFailure } from '../state/projectRecords.ts';
import { dropFromProject, type PerProject, putInProject } from '../state/recordLists.ts';

/** A test account as screens and agents know it. Its secret lies with the host, which types it where it belongs. */
export type CredentialEntry = Omit<CredentialRecord, 'secret'>;

/** The user's own test accounts, without those that a team shares. */
export const credentialsAtom = persistedAtom<PerProject<CredentialEntry[]>>('cache:credentials', {});
/** True only while there is nothing to show yet. */
export const credentialsLoadingAtom = atom(false);
export const credentialsErrorAtom = atom<string | null>(null);

export async function listCredentials(projectId: string): Promise<CredentialEntry[]> {
  const records = await getPlatform().data.credentials.list({ projectId });
  return records.filter(({ pooled }) => !pooled).map(withoutSecret);
}

const withoutSecret = ({ secret: _, ...entry }: CredentialRecord): CredentialEntry => entry;

export const loadCredentialsAction = atom(null, (get, set, projectId: string) =>
  loadRecords(
    { get, set },
    { lists: credentialsAtom, isLoading: credentialsLoadingAtom, error: credentialsErrorAtom },
    projectId,
    'Failed to load credentials',
    () => listCredentials(projectId),
  ),
);

export interface NewCredential {
  projectId: string;
  /** What plans and agents call the account. One that exists gets the new secret. */
  name: string;
  secret: string;
  login?: string;
}

export const saveCredentialAction = atom(
  null,
  (_get, set, { projectId, name: typedName, secret, login }: NewCredential): Promise<CredentialEntry> =>
    showingFailure(set, credentialsErrorAtom, 'Failed to save credential', () =>
      // Two agents that open the same account at once would both find none, and list it twice.
      navigator.locks.request(`zorvanta:credentials:${projectId}`, async () => {
        const name = typedName.trim();
        const known = await listCredentials(projectId);
        const same = known.find(credential => credential.name === name);
        const now = Date.now();
        const ownLogin = resolveCredentialLogin(known, name, login);
        const record: CredentialRecord = {
          id: same?.id ?? newId('cred'),
          projectId,
          name,
          secret,
          ...(ownLogin && { login: ownLogin }),
          createdAt: same?.createdAt ?? now,
          updatedAt: now,
        };
        // First the secret: an account in the list without one would fail in the middle of a test.
        await getDesktopApi()?.secrets.upsertProjectCredential({ projectId, name, secret });
        await getPlatform().data.credentials.upsert(record);
        const entry = withoutSecret(record);
        set(credentialsAtom, lists => putInProject(lists, entry));
        return entry;
      }),
    ),
);

/** Whoever only renews a secret gives no login, and the account keeps the one it has. */
export function resolveCredentialLogin(
  credentials: readonly Pick<CredentialRecord, 'name' | 'login' | 'pooled'>[],
  name: string,
  login?: string,
): string | undefined {
  const sameName = credentials.filter(
    known => !known.pooled && credentialNameKey(known.name) === credentialNameKey(name),
  );
  return [login, ...sameName.map(known => known.login)].map(text => text?.trim()).find(Boolean);
}

export interface CredentialRef {
  projectId: string;
  credentialId: string;
}

export const deleteCredentialAction = atom(
  null,
  async (_get, set, { projectId, credentialId }: CredentialRef) => {
    await showingFailure(set, credentialsErrorAtom, 'Failed to delete credential', async () => {
      const { credentials } = getPlatform().data;
      const record = await credentials.get(credentialId);
      // First the secret: without its entry in the list nobody could delete it any more.
      if (record) await getDesktopApi()?.secrets.deleteProjectCredential(projectId, record.name);
      await credentials.delete(credentialId);
    });
    set(credentialsAtom, lists => dropFromProject(lists, projectId, credentialId));
  },
);
