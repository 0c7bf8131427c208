// The accounts that agents on an engine sign in with: the user's own, and those that the team shares, which are borrowed for
// as long as they are needed.
import {
  CredentialLeasePreflight,
  type CredentialRecord,
  type CredentialRoleCatalog,
  type CredentialRoleScope,
  credentialPreflightRefusedError,
  type LeasedCredential,
  mergeCredentialsByName,
  newId,
  sharedCredentialPoolExhaustedMessage,
  uniqueNamesExcept,
} from '@zorvanta/shared-types';
import { logRunLifecycle } from '../bridge/telemetry.ts';
import {
  deletePoolLease,
  getCredentialPool,
  leasePooledCredentials,
  splitPooledCredentials,
} from '../projects/credentialPool.ts';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { logEngine } from './engineClient.ts';
import { untilAnswered } from './untilAnswered.ts';

export interface SessionAccounts {
  credentials: LeasedCredential[];
  catalog: CredentialRoleCatalog;
}

/** Which of the team's roles are needed, by their names. */
export type ScopeOfRoles = (poolNames: readonly string[]) => CredentialRoleScope;

interface Lease {
  id: string;
  projectId: string;
}

/** An engine that answers late has not stopped before, and nobody else may sign in until then. */
const RELEASE_PATIENCE_MS = 15_000;

/** Held, in any window, while accounts of a project are given back. */
const lockOf = (projectId: string): string => `zorvanta:returned-accounts:${projectId}`;

/** The projects of leases that are on their way back, by their ids. */
const returningAtom = persistedAtom<Readonly<Record<string, string>>>('zorvanta:returnedAccounts', {});

async function giveBack({ id, projectId }: Lease): Promise<void> {
  appStore.set(returningAtom, leases => ({ ...leases, [id]: projectId }));
  await untilAnswered(() => deletePoolLease(projectId, id).then(() => ({ status: 200 })));
  appStore.set(returningAtom, ({ [id]: _returned, ...others }) => others);
}

/** For pages that went away before the service had answered. Others would wait a quarter of an hour for the accounts. */
export function giveBackLeftAccounts(): void {
  for (const [id, projectId] of Object.entries(appStore.get(returningAtom))) {
    void navigator.locks.request(lockOf(projectId), { mode: 'shared' }, () => giveBack({ id, projectId }));
  }
}

/** Whoever runs the next plan at once would find the own accounts in use. Never fails. */
const untilGivenBack = (projectId: string): Promise<void> =>
  navigator.locks
    .request(lockOf(projectId), { signal: AbortSignal.timeout(RELEASE_PATIENCE_MS) }, () => {})
    .catch(() => {});

/** The team's roles that nobody can sign in with at the moment, as others use all their accounts. */
export async function rolesInUse(projectId: string): Promise<string[]> {
  await untilGivenBack(projectId);
  const [stored, { items }] = await Promise.all([
    readCredentials(projectId),
    // Whoever borrows finds out.
    getCredentialPool(projectId).catch(() => ({ items: [] })),
  ]);
  const usable = [...splitPooledCredentials(stored).personal, ...items.filter(({ busy }) => !busy)];
  return uniqueNamesExcept(
    items.map(({ name }) => name),
    usable.map(({ name }) => name),
  );
}

/** What a chat borrows. It outlives the engine's sessions, and the page: the next one finds it in the chat's record. */
export class AccountLease {
  readonly #sessionId: string;
  /** Whatever was ever given to the engine. Reports must not tell it. */
  readonly secrets = new Set<string>();
  #lease: Lease | undefined;
  #releasing: Promise<void> = Promise.resolve();
  /** What is granted after it was given back would stay borrowed. */
  #asking: Promise<unknown> = Promise.resolve();
  /** What the engine has. */
  #given = '';

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
  }

  adopt(lease: Lease): void {
    this.#lease = lease;
  }

  /** Another window uses it now. */
  leaveToOthers(): void {
    this.#lease = undefined;
  }

  /** Fails with a refusal for the user when others use all accounts of a role that is needed. */
  async acquire(projectId: string, scopeOf: ScopeOfRoles): Promise<SessionAccounts> {
    const { personal, poolNames } = splitPooledCredentials(await readCredentials(projectId));
    const ownNames = personal.map(({ name }) => name);
    const granted = await this.#borrow(projectId, scopeOf(uniqueNamesExcept(poolNames, ownNames)));
    // Without its password, which only the web service has, an account would fail where the app is sound.
    const usable = personal.filter(({ secret }) => secret);
    const credentials = mergeCredentialsByName(usable, granted.accounts);
    this.#hide(credentials);
    const accounts = {
      credentials,
      catalog: {
        roles: uniqueNamesExcept([...ownNames, ...poolNames], []),
        seeded: credentials.map(({ name }) => name),
        busy: granted.busy,
      },
    };
    this.#given = JSON.stringify(accounts);
    return accounts;
  }

  /** For an engine that has accounts already. Nothing when it has them all. */
  async renew(projectId: string, scopeOf: ScopeOfRoles): Promise<SessionAccounts | undefined> {
    const given = this.#given;
    const isHeld = this.#lease !== undefined;
    try {
      const accounts = await this.acquire(projectId, scopeOf);
      return this.#given === given ? undefined : accounts;
    } catch (error) {
      // An agent at work goes on with those that it has.
      if (isHeld) return undefined;
      throw error;
    }
  }

  /** The engine did not get the last ones. */
  bringAgain(): void {
    this.#given = '';
  }

  #hide(accounts: readonly LeasedCredential[]): void {
    for (const { secret } of accounts) if (secret) this.secrets.add(secret);
  }

  async #borrow(projectId: string, scope: CredentialRoleScope) {
    const { required, optional } = scope;
    if (required.length + optional.length === 0) return { accounts: [], busy: [] };
    await untilGivenBack(projectId);
    const held = this.#lease;
    const lease = held ?? { id: newId('lease'), projectId };
    this.#lease = lease;
    // Before anything is borrowed: a page that goes away now leaves word of it.
    await this.#record(lease.id);
    try {
      const asking = CredentialLeasePreflight({
        scope,
        lease: (names, optionalNames) => leasePooledCredentials(projectId, lease.id, names, optionalNames),
      });
      this.#asking = asking.catch(() => {});
      const outcome = await asking;
      if (!outcome.ok) {
        throw credentialPreflightRefusedError(sharedCredentialPoolExhaustedMessage(outcome.refused));
      }
      const { granted, skipped } = outcome;
      const data = { ...scope, granted: granted.map(({ name }) => name), skipped };
      logRunLifecycle('WebRuntimeBase', 'createSession:pool-lease', { sessionId: this.#sessionId, data });
      return { accounts: granted, busy: skipped };
    } catch (error) {
      if (!held) void this.release('required-role-busy');
      throw error;
    }
  }

  /** Resolves when others can use the accounts. They may as soon as the engine has `stopped`. */
  release(reason: string, stopped?: Promise<void>): Promise<void> {
    const lease = this.#lease;
    this.#lease = undefined;
    if (!lease) return this.#releasing;
    this.#releasing = navigator.locks.request(lockOf(lease.projectId), { mode: 'shared' }, async () => {
      await Promise.all([stopped, this.#asking]);
      await this.#giveBack(lease, reason);
    });
    return this.#releasing;
  }

  async #giveBack(lease: Lease, reason: string): Promise<void> {
    const returned = giveBack(lease);
    // Nobody may use again what is on its way back.
    if (!this.#lease) await this.#record(undefined);
    await returned;
    const { id: leaseId, projectId } = lease;
    logEngine(this.#sessionId, 'info', 'pool_lease_released', { reason, leaseId, projectId });
  }

  #record(credentialLeaseId: string | undefined): Promise<void> {
    return chatRepo.updateSessionFields(this.#sessionId, { credentialLeaseId }).catch(() => {});
  }
}

/** With their secrets, which a browser has from the web service alone. */
function readCredentials(projectId: string): Promise<CredentialRecord[]> {
  return getPlatform()
    .data.credentials.list({ projectId })
    .catch(() => []);
}
