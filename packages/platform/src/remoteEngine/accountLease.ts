// The accounts that agents on an engine sign in with: the user's own, and those that the team shares, which are borrowed for
// as long as they are needed.
import { pause } from '@zorvanta/engine-core';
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
import type { RequestError } from '../bridge/webClient.ts';
import {
  deletePoolLease,
  leasePooledCredentials,
  splitPooledCredentials,
} from '../projects/credentialPool.ts';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { logEngine } from './engineClient.ts';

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

const RELEASE_ATTEMPTS = 4;

/** What a chat borrows. It outlives the engine's sessions, and the page: the next one finds it in the chat's record. */
export class AccountLease {
  readonly #sessionId: string;
  /** Whatever was ever given to the engine. Reports must not tell it. */
  readonly secrets = new Set<string>();
  #lease: Lease | undefined;
  /** The user's own, as the engine has them. */
  #known = '';

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
  }

  adopt(lease: Lease): void {
    this.#lease = lease;
  }

  /** Fails with a refusal for the user when others use all accounts of a role that is needed. */
  async acquire(projectId: string, scopeOf: ScopeOfRoles): Promise<SessionAccounts> {
    const { personal, poolNames } = await this.#read(projectId);
    const ownNames = personal.map(({ name }) => name);
    const scope = scopeOf(uniqueNamesExcept(poolNames, ownNames));
    const granted = await this.#borrow(projectId, scope);
    const credentials = mergeCredentialsByName(personal, granted.accounts);
    this.#hide(credentials);
    return {
      credentials,
      catalog: {
        roles: uniqueNamesExcept([...ownNames, ...poolNames], []),
        seeded: credentials.map(({ name }) => name),
        busy: granted.busy,
      },
    };
  }

  /** For an engine that has accounts already: those that it lacks now. */
  async renew(projectId: string, scopeOf: ScopeOfRoles): Promise<SessionAccounts | undefined> {
    const known = this.#known;
    if (!this.#lease) {
      const accounts = await this.acquire(projectId, scopeOf);
      const hasShared = this.#lease !== undefined || accounts.catalog.busy.length > 0;
      return hasShared || this.#known !== known ? accounts : undefined;
    }
    const { personal, poolNames } = await this.#read(projectId);
    if (this.#known === known) return undefined;
    const seeded = personal.map(({ name }) => name);
    const roles = uniqueNamesExcept([...seeded, ...poolNames], []);
    return { credentials: personal, catalog: { roles, seeded, busy: [] } };
  }

  async #read(projectId: string) {
    const accounts = splitPooledCredentials(await readCredentials(projectId));
    this.#known = JSON.stringify(accounts.personal);
    this.#hide(accounts.personal);
    return accounts;
  }

  #hide(accounts: readonly LeasedCredential[]): void {
    for (const { secret } of accounts) if (secret) this.secrets.add(secret);
  }

  async #borrow(projectId: string, scope: CredentialRoleScope) {
    const { required, optional } = scope;
    if (required.length + optional.length === 0) return { accounts: [], busy: [] };
    const lease = this.#lease ?? { id: newId('lease'), projectId };
    this.#lease = lease;
    // Before anything is borrowed: a page that goes away now leaves word of it.
    await this.#record(lease.id);
    try {
      const outcome = await CredentialLeasePreflight({
        scope,
        lease: (names, optionalNames) => leasePooledCredentials(projectId, lease.id, names, optionalNames),
      });
      if (!outcome.ok) {
        throw credentialPreflightRefusedError(sharedCredentialPoolExhaustedMessage(outcome.refused));
      }
      const { granted, skipped } = outcome;
      const data = { ...scope, granted: granted.map(({ name }) => name), skipped };
      logRunLifecycle('WebRuntimeBase', 'createSession:pool-lease', { sessionId: this.#sessionId, data });
      return { accounts: granted, busy: skipped };
    } catch (error) {
      void this.release('required-role-busy');
      throw error;
    }
  }

  /** Whoever calls this has stopped the engine before. Never fails. */
  async release(reason: string): Promise<void> {
    const lease = this.#lease;
    this.#lease = undefined;
    if (!lease) return;
    const { id: leaseId, projectId } = lease;
    for (let attempt = 1; attempt <= RELEASE_ATTEMPTS; attempt++) {
      try {
        await deletePoolLease(projectId, leaseId).catch((error: Partial<RequestError>) => {
          if (error.status !== 404) throw error;
        });
        logEngine(this.#sessionId, 'info', 'pool_lease_released', { reason, leaseId, projectId });
        // Only now, or a page that went away meanwhile would leave the accounts borrowed.
        if (!this.#lease) await this.#record(undefined);
        return;
      } catch {
        await pause(1000 * 2 ** attempt);
      }
    }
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
