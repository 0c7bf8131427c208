// Test accounts that a team shares under the name of a role. The web service keeps them, and nobody reads their passwords.
import { askWebService, getWebClient } from '../bridge/webClient.ts';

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

/** Empty where nobody shares anything. */
export async function getCredentialPool(projectId: string): Promise<CredentialPool> {
  const pool: Partial<CredentialPool> = getWebClient() ? await askWebService(pathOf(projectId)) : {};
  return { items: pool.items ?? [], canAdminister: pool.canAdminister === true };
}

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
