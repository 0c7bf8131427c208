import { nameForLogin } from '@zorvanta/engine-core';
import {
  accountCalled,
  CREDENTIALS_SECTION_PATH,
  type CredentialRecord,
  credentialNameKey,
  quoteNames,
  referencedNameKeysLongestFirst,
  type TestPlanRecord,
  typedCredentialRole,
} from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { getWebClient } from '../bridge/webClient.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { loadRecords, showingFailure } from '../state/projectRecords.ts';
import { dropFromProject, type PerProject, putInProject } from '../state/recordLists.ts';
import { findProject } from './chatSessionConfig.ts';
import { idEverywhere } from './idEverywhere.ts';
import { noteAccountsFor } from './written.ts';

/** A test account as screens and agents know it. Its secret lies with the host, which types it where it belongs. */
export type CredentialEntry = Omit<CredentialRecord, 'secret'>;

/** The user's own test accounts, without those that a team shares. */
export const credentialsAtom = persistedAtom<PerProject<CredentialEntry[]>>('cache:credentials', {});
/** True only while there is nothing to show yet. */
export const credentialsLoadingAtom = atom(false);
export const credentialsErrorAtom = atom<string | null>(null);

export async function listCredentials(projectId: string): Promise<CredentialEntry[]> {
  const asked = performance.now();
  const records = await getPlatform().data.credentials.list({ projectId });
  const own = records.filter(({ pooled }) => !pooled);
  await handOverSecrets(own, asked);
  await forgetDeleted(projectId, records, asked);
  return own.map(withoutSecret);
}

const withoutSecret = ({ secret: _, ...entry }: CredentialRecord): CredentialEntry => entry;

/** By project and name: whose secret this window has given to the host, and how new it is. */
const handedOver = new Map<string, string>();

/** By project and name: since when lists tell of what the user has last done to the account. */
const decidedAt = new Map<string, number>();
const keyOf = ({ projectId, name }: Pick<CredentialRecord, 'projectId' | 'name'>) => `${projectId}/${name}`;

/** A list that was asked for before would give the host the old secret back, which would then pass for the new one. */
async function decide(accounts: Pick<CredentialRecord, 'projectId' | 'name'>[], work: () => Promise<void>) {
  const note = (time: number) => accounts.forEach(account => void decidedAt.set(keyOf(account), time));
  note(Number.POSITIVE_INFINITY);
  await work().finally(() => note(performance.now()));
}

/** An account may have been made on another machine, or got a new secret there. Agents type what the host has. */
async function handOverSecrets(accounts: readonly CredentialRecord[], asked: number): Promise<void> {
  const host = getDesktopApi()?.secrets;
  // Without an answer of the web service there are none. Two people may have made an account of one name: the newer counts.
  const known = accounts.filter(({ secret }) => secret).toSorted(byChange);
  const newest = [...new Map(known.map(account => [account.name, account])).values()];
  const [first] = newest;
  if (!host || !first) return;
  try {
    const held = new Set((await host.listProjectCredentials(first.projectId)).map(({ name }) => name));
    for (const account of newest) {
      const { id, projectId, name, secret, updatedAt } = account;
      const [key, version] = [keyOf(account), `${id} ${updatedAt}`];
      if (held.has(name) && handedOver.get(key) === version) continue;
      if (asked < (decidedAt.get(key) ?? 0)) continue;
      await host.upsertProjectCredential({ projectId, name, secret });
      handedOver.set(key, version);
    }
  } catch (error) {
    console.warn('[credentials] The host did not take the secrets of test accounts:', error);
  }
}

/** On another machine. Plans that name the account would go on signing in with it here alone. */
async function forgetDeleted(
  projectId: string,
  listed: readonly CredentialRecord[],
  asked: number,
): Promise<void> {
  const host = getDesktopApi()?.secrets;
  // Without a web service nobody else deletes any, and what is missing may come back from its copy.
  if (!host || !getWebClient()) return;
  const names = new Set(listed.map(({ name }) => name));
  for (const account of appStore.get(credentialsAtom)[projectId] ?? []) {
    if (names.has(account.name) || asked < (decidedAt.get(keyOf(account)) ?? 0)) continue;
    await host.deleteProjectCredential(projectId, account.name);
    appStore.set(credentialsAtom, lists => dropFromProject(lists, projectId, account.id));
  }
}

/** Those that stand in a text of the user. */
export const findProjectSecrets = async (
  projectId: string,
  text: string,
): Promise<{ name: string; secret: string }[]> =>
  (await getDesktopApi()?.secrets.findProjectSecrets(projectId, text)) ?? [];

const byChange = (a: CredentialRecord, b: CredentialRecord): number => a.updatedAt - b.updatedAt;

/** Fails, in words for the user, when a plan needs an account whose secret is not here: it would find faults in a sound app. */
export async function demandSecrets(
  projectId: string,
  { steps }: Pick<TestPlanRecord, 'steps'>,
): Promise<void> {
  const host = getDesktopApi()?.secrets;
  const accounts = host ? await listCredentials(projectId).catch(() => []) : [];
  if (!host || accounts.length === 0) return;
  const held = new Set((await host.listProjectCredentials(projectId)).map(({ name }) => name));
  const text = steps.map(step => `${step.text} ${typedCredentialRole(step) ?? ''}`).join(' \n ');
  const needed = accounts.filter(
    ({ name, login = '' }) => referencedNameKeysLongestFirst(text, [name, login]).size > 0,
  );
  const missing = needed.filter(({ name }) => !held.has(name));
  if (missing.length === 0) return;
  const names = quoteNames(missing.map(({ name }) => name));
  throw new Error(
    `This machine does not have the password of ${names} yet. It comes with the next answer of the web service, or when you enter it in ${CREDENTIALS_SECTION_PATH}.`,
  );
}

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
  /** What plans and agents call the account; without a login also what it signs in as. One that exists gets the new secret. */
  name: string;
  secret: string;
  login?: string;
  /** The secret that the account had becomes one of this name. */
  replacedAs?: string;
  /** Whoever writes an account into a chat does not see to which address others have changed the project. */
  isFromChat?: boolean;
}

export const saveCredentialAction = atom(
  null,
  (
    _get,
    set,
    { projectId, name: typedName, secret, login, replacedAs, isFromChat }: NewCredential,
  ): Promise<CredentialEntry> =>
    showingFailure(set, credentialsErrorAtom, 'Failed to save credential', async () => {
      // Two agents that open the same account at once would both find none, and list it twice.
      const saved = await navigator.locks.request(`zorvanta:credentials:${projectId}`, async () => {
        const wanted = typedName.trim();
        const { credentials } = getPlatform().data;
        const listed = await credentials.list({ projectId }, { fromHere: true });
        const known = listed.filter(({ pooled }) => !pooled);
        // Whoever gives no login means the account that signs in so, and never one of somebody else that is called so.
        const name = login?.trim()
          ? (accountCalled(wanted, known)?.name ?? wanted)
          : nameForLogin(wanted, known);
        const now = Date.now();
        const recordOf = async (name: string): Promise<CredentialRecord> => {
          const same = known.find(credential => credential.name === name);
          const id = same?.id ?? (await idEverywhere('cred', projectId, name));
          return { id, projectId, name, secret: '', createdAt: same?.createdAt ?? now, updatedAt: now };
        };
        const ownLogin = resolveCredentialLogin(known, name, login) ?? (name === wanted ? undefined : wanted);
        const record = { ...(await recordOf(name)), secret, ...(ownLogin && { login: ownLogin }) };
        const host = getDesktopApi()?.secrets;
        const held = replacedAs ? await host?.listProjectCredentials(projectId) : [];
        const isKept = held?.some(each => each.name === name);
        const records = isKept && replacedAs ? [record, await recordOf(replacedAs)] : [record];
        await decide(records, async () => {
          // First the secret: an account in the list without one would fail in the middle of a test.
          await host?.upsertProjectCredential({ projectId, name, secret, replacedAs });
          for (const each of records) {
            // Whichever the service has then, the next list brings it here.
            handedOver.delete(keyOf(each));
            await credentials.upsert(each);
          }
        });
        for (const each of records) set(credentialsAtom, lists => putInProject(lists, withoutSecret(each)));
        return withoutSecret(record);
      });
      const project = isFromChat ? null : await findProject(projectId).catch(() => null);
      if (project) await noteAccountsFor(projectId, project);
      return saved;
    }),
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
  async (get, set, { projectId, credentialId }: CredentialRef) => {
    await showingFailure(set, credentialsErrorAtom, 'Failed to delete credential', async () => {
      const { credentials } = getPlatform().data;
      const shown = get(credentialsAtom)[projectId]?.find(({ id }) => id === credentialId);
      await decide([{ projectId, name: shown?.name ?? '' }], async () => {
        // Where the web service refuses that, the account comes back with its secret.
        await credentials.delete(credentialId);
        if (!shown) return;
        try {
          await getDesktopApi()?.secrets.deleteProjectCredential(projectId, shown.name);
        } catch (error) {
          // Without its entry in the list nobody could delete the secret any more.
          await credentials.upsert({ ...shown, secret: '' });
          throw error;
        }
      });
    });
    set(credentialsAtom, lists => dropFromProject(lists, projectId, credentialId));
  },
);
