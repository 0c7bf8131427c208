// Records on their way into the web service, and what this machine remembers of them from then on.
import type { ApiClient } from '../../bridge/webClient.ts';
import { sendByHost } from './accountChange.ts';
import { dropCopy, keepCopy } from './cloudCache.ts';
import { refusalOf, sendEntityRequest, userOf } from './entityRequests.ts';
import type { Entity, StoredFields } from './recordChange.ts';
import { forgetSent } from './sentChanges.ts';
import { listSyncEntries, removeSyncEntry } from './syncQueue.ts';

/** Fails when the service does not take it. */
export async function storeRecord(apiClient: ApiClient, entity: Entity, record: StoredFields): Promise<void> {
  const { entityPath, entityId } = entity;
  const path = `/${encodeURIComponent(entityId)}`;
  const response =
    (entityPath === 'credentials' && (await sendByHost(record))) ||
    (await sendEntityRequest(apiClient, entityPath, 'PUT', path, record));
  if (!response.ok) throw await refusalOf(response, `HTTP ${response.status}`);
  await keepCopy(entityPath, record);
}

/** With what still waits of its project, when it is one. */
export async function deleteRecord(apiClient: ApiClient, entity: Entity): Promise<void> {
  const { entityPath, entityId } = entity;
  const response = await sendEntityRequest(
    apiClient,
    entityPath,
    'DELETE',
    `/${encodeURIComponent(entityId)}`,
  );
  if (!response.ok && response.status !== 404) throw await refusalOf(response, `HTTP ${response.status}`);
  await forgetSent(userOf(apiClient), entity);
  await dropCopy(entityPath, entityId);
  if (entityPath === 'projects') await forgetChangesIn(entityId, userOf(apiClient));
}

/** Nobody can send them any more. */
export async function forgetChangesIn(projectId: string, userId: string | null): Promise<void> {
  for (const { id, payload, base } of await listSyncEntries(userId)) {
    if ((payload ?? base)?.projectId === projectId) await removeSyncEntry(id);
  }
}
