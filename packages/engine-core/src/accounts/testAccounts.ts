import type { AppMap } from '@zorvanta/shared-types';
import type { ExplorerDeps } from '../contracts/explorer.ts';
import type { AppMapRepo, CredentialSummary, ISecretsService } from '../contracts/services.ts';
import { isFurtherPassword } from './projectCredentials.ts';

interface TestAccountDeps extends Pick<ExplorerDeps, 'isForeignAccount'> {
  secretsService?: Pick<ISecretsService, 'listProjectCredentials'>;
  appMapRepo?: Pick<AppMapRepo, 'get'> | null;
}

/**
 * The accounts that agents may sign in with. The keys of service endpoints are kept among the same credentials, and
 * must not end up in a login form. Further passwords come last: hurried agents take the first one.
 */
export async function listTestAccounts(
  { secretsService, appMapRepo, isForeignAccount }: TestAccountDeps,
  projectId: string,
): Promise<CredentialSummary[]> {
  const credentials = (await secretsService?.listProjectCredentials?.(projectId)) ?? [];
  if (credentials.length === 0) return [];
  const map = await appMapRepo?.get(projectId).catch(() => null);
  const keys = endpointKeyNames(map);
  const own = credentials.filter(({ name }) => !keys.has(name) && !isForeignAccount?.(name));
  return own.toSorted((one, other) => Number(isFurtherPassword(one)) - Number(isFurtherPassword(other)));
}

const endpointKeyNames = (map: AppMap | null | undefined): Set<string | undefined> =>
  new Set(map?.entities.flatMap(({ service_endpoints = [] }) => service_endpoints.map(({ auth }) => auth)));
