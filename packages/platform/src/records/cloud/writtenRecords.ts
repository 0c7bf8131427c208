// Records on their way into the web service, and what this machine remembers of them from then on.
import { pause } from '@zorvanta/engine-core';
import type { ApiClient } from '../../bridge/webClient.ts';
import { sendByHost } from './accountChange.ts';
import { dropCopy, keepCopy } from './cloudCache.ts';
import { holdingEntity } from './entityLocks.ts';
import { readEntity, refusalOf, sendEntityRequest, userOf } from './entityRequests.ts';
import type { Entity, StoredFields } from './recordChange.ts';
import { ALL_HAVE_LOOKED_MS, forgetSent } from './sentChanges.ts';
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
 * Versions that this machine has sent in vain may still be on their way to the service, and would bring back what was deleted.
 * Nobody has gone on with them.
 */
export async function keepDeleted(
  apiClient: ApiClient,
  entity: Entity,
  versions: readonly unknown[],
  deletedAt = Date.now(),
): Promise<void> {
  const { entityPath, entityId } = entity;
  const userId = userOf(apiClient);
  if (versions.length === 0) return;
  for (let delay = ALL_HAVE_LOOKED_MS; Date.now() < deletedAt + LATEST_MS; delay *= 2) {
    await pause(delay);
    // The user may have put it there anew.
    const isOver = userOf(apiClient) !== userId || (storedAt.get(entityId) ?? 0) > deletedAt;
    if (isOver) return;
    await holdingEntity(entity, async () => {
      const left = await readEntity<StoredFields>(apiClient, entityPath, entityId).catch(() => undefined);
      if (left && versions.includes(left.updatedAt)) await deleteRecord(apiClient, entity).catch(() => {});
    });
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
