// A project's saved sign-in: kept at the end of one session, and brought into the next.
import { type ChatSession, credentialNameKey, type SessionConfig } from '@zorvanta/shared-types';
import type { ProjectProfile, StorageState } from '../contracts/browserService.ts';
import type { BaseDeps } from '../contracts/runtime.ts';
import type { CredentialSummary } from '../contracts/services.ts';
import { accountOf, isFurtherPassword, otherPasswordsOf, signsInAs } from './projectCredentials.ts';

type Deps = Pick<BaseDeps, 'computerUseService' | 'secretsService'>;

/** Who is signed in, with the login that a stored account had then. The user may give it another one. */
export interface SignedIn {
  account?: string;
  login?: string;
}

type OwnedProfile = ProjectProfile & SignedIn;

/** An account may be deleted, or be somebody else by now, and its sign-in goes with it. */
export function isOutdated({ account, login }: SignedIn, accounts: readonly CredentialSummary[]): boolean {
  if (!account) return false;
  const owner = accountOf(account, accounts);
  // Without its login it was kept by an older version, or for somebody whom a plan spells out.
  return login === undefined ? owner !== undefined : !owner || !signsInAs(owner, login);
}

type SignInSeed = Required<Pick<SessionConfig, 'seedCookies' | 'seedLocalStorage'>>;

export interface ProfileSeedOutcome {
  seeded: boolean;
  cookies: number;
  /** With something in their local storage. */
  origins: number;
  /** Who is signed in by it, where that is known. */
  account?: string;
}

export const NO_PROFILE_SEED: Readonly<ProfileSeedOutcome> = { seeded: false, cookies: 0, origins: 0 };

export interface ProfileCaptureOutcome {
  captured: boolean;
  /** "unavailable": the browser service keeps no profiles. "empty": the browser holds no sign-in to keep. */
  reason?: 'unavailable' | 'empty';
}

/** By the credential that was typed. */
export function signedInAs(credential: string, accounts: readonly CredentialSummary[] = []): SignedIn {
  const owner =
    accounts.find(
      each => !isFurtherPassword(each) && otherPasswordsOf(each.name, accounts).includes(credential),
    ) ?? accountOf(credential, accounts);
  return owner ? { account: owner.name, login: owner.login?.trim() || owner.name } : { account: credential };
}

/**
 * With the passwords of several people nobody knows who is signed in: an admin may have given one of them to a new user. Nor does
 * anybody where the login is a credential of its own, because others may share the password.
 */
export function areOfOne(
  credentials: readonly (string | undefined)[],
  accounts: readonly CredentialSummary[] = [],
): boolean {
  const people = credentials.flatMap(name => (name ? signedInAs(name, accounts) : []));
  return new Set(people.map(({ account = '', login = account }) => credentialNameKey(login))).size <= 1;
}

/**
 * Keeps the browser's sign-in for the project's next sessions. `account` is the test account that is signed in: a plan
 * for another one then signs in anew. Throws when the browser has no such session.
 */
export async function captureProjectBrowserProfile(
  browserSessionId: string,
  projectId: string,
  { computerUseService: browser, secretsService }: Partial<Deps>,
  account?: string,
): Promise<ProfileCaptureOutcome> {
  if (!browser?.getStorageState || !browser.saveProjectProfile) {
    return { captured: false, reason: 'unavailable' };
  }
  const state = await browser.getStorageState(browserSessionId);
  if (!seedOf(state)) return { captured: false, reason: 'empty' };
  const stored = account ? await secretsService?.listProjectCredentials?.(projectId) : [];
  const kept: OwnedProfile = { ...state, ...(account && signedInAs(account, stored)) };
  await browser.saveProjectProfile(projectId, kept);
  return { captured: true };
}

/** Lets the session begin signed in, as the project's last one ended, unless it has to begin signed out. */
export async function seedSessionAuthProfile(
  session: ChatSession,
  projectId: string,
  { computerUseService, secretsService }: Partial<Deps>,
): Promise<ProfileSeedOutcome> {
  const { config } = session;
  if (!config || config.persistBrowserProfile === false || config.forceLoggedOut) return NO_PROFILE_SEED;
  const profile = await computerUseService?.getProjectProfile?.(projectId).catch(() => null);
  const seed = seedOf(profile);
  if (!profile || !seed) return NO_PROFILE_SEED;
  const accounts = await secretsService?.listProjectCredentials?.(projectId);
  if (accounts && isOutdated(profile, accounts)) return NO_PROFILE_SEED;
  session.config = { ...config, ...seed };
  const { account } = profile;
  return { ...outcomeOf(seed), ...(account && { account }) };
}

/** Nothing when nobody can be signed in by it. */
export function seedOf(state: Partial<StorageState> | null | undefined): SignInSeed | undefined {
  const seed = storageStateToSeed(state);
  return seed.seedCookies.length + seed.seedLocalStorage.length > 0 ? seed : undefined;
}

export function outcomeOf({ seedCookies, seedLocalStorage }: SignInSeed): ProfileSeedOutcome {
  return { seeded: true, cookies: seedCookies.length, origins: seedLocalStorage.length };
}

/** Whether the session's browser begins with what an earlier one has kept. */
export const isSeeded = ({ seedCookies = [], seedLocalStorage = [] }: Partial<SessionConfig>): boolean =>
  seedCookies.length + seedLocalStorage.length > 0;

/** What a browser exported, as a session's configuration holds it. */
export function storageStateToSeed(state: Partial<StorageState> | null | undefined): SignInSeed {
  const cookies = Array.isArray(state?.cookies) ? state.cookies : [];
  const origins = Array.isArray(state?.origins) ? state.origins : [];
  return {
    seedCookies: cookies,
    seedLocalStorage: origins
      .filter(({ localStorage }) => localStorage?.length > 0)
      .map(({ origin, localStorage }) => ({
        url: origin,
        items: Object.fromEntries(localStorage.map(({ name, value }) => [name, value])),
      })),
  };
}
