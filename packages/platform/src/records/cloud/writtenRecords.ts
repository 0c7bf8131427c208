// Records on their way into the web service, and what this machine remembers of them from then on.
import { pause } from '@zorvanta/engine-core';
import type { ApiClient } from '../../bridge/webClient.ts';
import { sendByHost } from './accountChange.ts';
import { dropCopy, keepCopy } from './cloudCache.ts';
import { holdingEntity } from './entityLocks.ts';
import { readEntity, refusalOf, sendEntityRequest, userOf } from './entityRequests.ts';
import type { Entity, StoredFields } from './recordChange.ts';
import { ALL_HAVE_LOOKED_MS, type Deletion, deletions, forgetSent } from './sentChanges.ts';
import { listSyncEntries, removeSyncEntry } from './syncQueue.ts';

/** Fails when the service does not take it. */
export async function storeRecord(apiClient: ApiClient, entity: Entity, record: StoredFields): Promise<void> {
  const { entityPath, entityId } = entity;
  storedAt.set(entityId, Date.now());
  const path = `/${encodeURIComponent(entityId)}`;
  const response =
    (entityPath === 'credentials' && (await sendByHost(record))) ||
    (await sendEntityRequest(apiClient, entityPath, 'PUT', path, record));
  if (!response.ok) throw await refusalOf(response, `HTTP ${response.status}`);
  await keepCopy(entityPath, record);
}

/** By id: when this window has last stored a record. */
const storedAt = new Map<string, number>();

/** So late a service may still store a version that it was sent before. */
const LATEST_MS = 300_000;

/**
 * Versions that this machine has sent in vain would bring back what was deleted, and nobody has gone on with them. What is noted
 * here is looked after by other windows when this one is closed.
 */
export async function noteDeletion(
  apiClient: ApiClient,
  { entityPath, entityId }: Entity,
  versions: readonly unknown[],
): Promise<Deletion> {
  const userId = userOf(apiClient);
  const id = `${userId}/${entityPath}/${entityId}`;
  const deletion = { id, userId, entityPath, entityId, versions, deletedAt: Date.now() };
  if (versions.length > 0) await deletions.upsert(deletion).catch(() => {});
  return deletion;
}

export const forgetDeletion = ({ id }: Deletion): Promise<void> => deletions.delete(id).catch(() => {});

export async function keepDeleted(
  apiClient: ApiClient,
  deletion: Deletion,
  first = ALL_HAVE_LOOKED_MS,
): Promise<void> {
  const { entityId, userId, versions, deletedAt } = deletion;
  if (versions.length === 0) return;
  let delay = first;
  do {
    await pause(delay);
    if (userOf(apiClient) !== userId) return;
    // The user may have put it there anew.
    if ((storedAt.get(entityId) ?? 0) > deletedAt) break;
    await holdingEntity(deletion, () => deleteAgain(apiClient, deletion));
    delay = Math.max(delay * 2, ALL_HAVE_LOOKED_MS);
  } while (Date.now() < deletedAt + LATEST_MS);
  await forgetDeletion(deletion);
}

async function deleteAgain(apiClient: ApiClient, deletion: Deletion): Promise<void> {
  const { entityPath, entityId, versions } = deletion;
  const left = await readEntity<StoredFields>(apiClient, entityPath, entityId).catch(() => undefined);
  if (left && versions.includes(left.updatedAt)) await deleteRecord(apiClient, deletion).catch(() => {});
}

/** What closed windows have deleted. */
export async function keepAllDeleted(apiClient: ApiClient): Promise<void> {
  for (const deletion of await deletions.list()) {
    if (deletion.userId === userOf(apiClient)) void keepDeleted(apiClient, deletion, 0);
  }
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
