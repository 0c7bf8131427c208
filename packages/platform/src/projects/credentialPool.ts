// Test accounts that a team shares under the name of a role. The web service keeps them, and nobody reads their passwords.
import {
  CREDENTIAL_POOL_EXHAUSTED_CODE,
  type CredentialRecord,
  type LeasedCredential,
  sharedCredentialPoolExhaustedMessage,
  uniqueNamesExcept,
} from '@zorvanta/shared-types';
import { askWebService, getWebClient, type RequestError } from '../bridge/webClient.ts';
import { wholeList } from '../records/wholeRecords.ts';

export interface PooledAccount {
  id: string;
  /** The role. */
  name: string;
  login?: string;
  /** Counted from 0 within the role. */
  slot: number;
  /** A run uses it at the moment. */
  busy?: boolean;
}

export interface CredentialPool {
  items: PooledAccount[];
  /** The user may add and remove accounts. */
  canAdminister: boolean;
}

const pathOf = (projectId: string): string =>
  `/api/projects/${encodeURIComponent(projectId)}/credential-pool`;

/** Empty where nobody shares anything, and for whom it is not shared with. */
export async function getCredentialPool(projectId: string): Promise<CredentialPool> {
  const pool: Partial<CredentialPool> = getWebClient() ? await askForPool(projectId) : {};
  return { items: wholeList('sharedAccounts', pool?.items), canAdminister: pool?.canAdminister === true };
}

const askForPool = (projectId: string): Promise<Partial<CredentialPool>> =>
  askWebService<Partial<CredentialPool>>(pathOf(projectId)).catch((refusal: Partial<RequestError>) => {
    if (refusal.status === 403 || refusal.status === 404) return {};
    throw refusal;
  });

export function putPoolCredential(
  projectId: string,
  name: string,
  login: string,
  secret: string,
): Promise<void> {
  return askWebService(pathOf(projectId), { method: 'PUT', json: { name, login, secret } });
}

export function deletePoolCredential(projectId: string, credentialId: string): Promise<void> {
  const query = `credentialId=${encodeURIComponent(credentialId)}`;
  return askWebService(`${pathOf(projectId)}?${query}`, { method: 'DELETE' });
}

// ---- Borrowing

/** Somebody else uses all accounts of some role. */
export class CredentialPoolExhaustedError extends Error {
  override readonly name = 'CredentialPoolExhaustedError';
  readonly code = CREDENTIAL_POOL_EXHAUSTED_CODE;
  /** The roles. */
  readonly names: string[];

  constructor(names: string[], message = sharedCredentialPoolExhaustedMessage(names)) {
    super(message);
    this.names = names;
  }
}

/** Fails as a whole when the accounts of any role are all in use. The same lease may borrow again. */
export async function leasePooledCredentials(
  projectId: string,
  leaseId: string,
  names: string[],
  optionalNames: string[] = [],
): Promise<LeasedCredential[]> {
  if (names.length === 0) return [];
  const request = { method: 'POST', json: { leaseId, names, optionalNames } };
  try {
    const path = `${pathOf(projectId)}/lease`;
    const { granted = [] } = await askWebService<{ granted?: LeasedCredential[] }>(path, request);
    return granted;
  } catch (failure) {
    const { code, data } = failure as Partial<RequestError>;
    if (code !== CREDENTIAL_POOL_EXHAUSTED_CODE) throw failure;
    const busy = Array.isArray(data?.names) ? data.names.filter(name => typeof name === 'string') : [];
    throw new CredentialPoolExhaustedError(busy, typeof data?.error === 'string' ? data.error : undefined);
  }
}

export function deletePoolLease(projectId: string, leaseId: string): Promise<void> {
  const query = `leaseId=${encodeURIComponent(leaseId)}`;
  return askWebService(`${pathOf(projectId)}/lease?${query}`, { method: 'DELETE' });
}

/** The user's own accounts with their secrets, and the roles for which the team shares some. */
export function splitPooledCredentials(records: readonly CredentialRecord[]): {
  personal: LeasedCredential[];
  poolNames: string[];
} {
  const named = records.filter(({ name }) => name);
  const personal = named
    .filter(({ pooled }) => !pooled)
    .map(({ name, secret, login }) => ({ name, secret: secret ?? '', ...(login?.trim() && { login }) }));
  const pooled = named.filter(({ pooled }) => pooled);
  return {
    personal,
    poolNames: uniqueNamesExcept(
      pooled.map(({ name }) => name),
      [],
    ),
  };
}
