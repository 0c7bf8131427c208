// Changes whose maker waits for the answer of the web service. They wait in no outbox: where it refuses them or is away,
// nothing has happened.
import type { ApiClient } from '../../bridge/webClient.ts';
import { keepCopy } from './cloudCache.ts';
import { holdingEntity } from './entityLocks.ts';
import { readEntity, userOf } from './entityRequests.ts';
import { changedFields } from './mergeChange.ts';
import { recordToSend } from './outgoingChange.ts';
import {
  type Entity,
  isEndOfWork,
  isNewRecord,
  isWork,
  type RecordChange,
  type StoredFields,
} from './recordChange.ts';
import { type SendFailure, sendChanges, sendHeld } from './sendChanges.ts';
import { lookAgain } from './sentChanges.ts';
import { enqueueSyncEntries, listChangesOf, listSyncEntries, removeSyncEntry } from './syncQueue.ts';
import { deleteRecord, forgetChangesIn, keepDeleted, noteDeletion, storeRecord } from './writtenRecords.ts';

/** It goes between what was changed before and after it. */
export async function storeNow(
  apiClient: ApiClient,
  change: RecordChange,
  signal?: AbortSignal,
): Promise<void> {
  const now = Date.now();
  // Whoever holds a record never waits for another one: that one's holder may wait for theirs.
  await sendEndedRuns(apiClient, change);
  return holdingEntity(change, async () => {
    await sendHeld(apiClient, change, now);
    const known = await listChangesOf(change, userOf(apiClient));
    const earlier = known.filter(({ createdAt }) => createdAt < now);
    if (earlier.some(({ status }) => status !== 'failed')) {
      throw new Error('Earlier changes are still on their way. Try again in a moment.');
    }
    const { record, newest, left, isStored } = await recordToSend(apiClient, change);
    if (left) throw new Error(`${left.reason} Look at it once more.`);
    // Whoever did not wait has gone on with it, and would find this version in place of theirs.
    if (!record || isStored || signal?.aborted) return;
    await storeRecord(apiClient, change, record).catch(async (failure: SendFailure) => {
      // Only the answer may have got lost.
      const isThere = failure.status === undefined && (await hasArrived(apiClient, change));
      if (isThere === undefined) await lookLater(apiClient, change);
      if (newest && failure.status === undefined && !isThere) {
        // It may still arrive, long after newer versions.
        const sent = { updatedAt: [record.updatedAt] };
        await lookAgain(apiClient, change, { before: newest, record: newest, sent });
      }
      if (!isThere) throw isThere === undefined ? new Error(IN_DOUBT, { cause: failure }) : failure;
      await keepCopy(change.entityPath, record);
    });
    for (const refused of earlier.filter(isNewRecord)) await removeSyncEntry(refused.id);
    if (newest) await lookAgain(apiClient, change, { before: newest, record });
  });
}

/** The service lets one run or batch into a project at a time, and may not have heard of the end of the last one. */
async function sendEndedRuns(apiClient: ApiClient, begin: RecordChange): Promise<void> {
  if (!isWork(begin)) return;
  for (const change of await listSyncEntries(userOf(apiClient))) {
    if (!isEndOfWork(change) || change.payload?.projectId !== begin.payload?.projectId) continue;
    if ((await sendChanges(apiClient, change)) !== 'sent') return;
  }
}

const IN_DOUBT =
  'The web service has not answered, so this may have been saved or not. You will see it here as soon as the service answers.';

/** A change of nothing: when the service has answered it, all windows read anew what there is. */
async function lookLater(apiClient: ApiClient, change: RecordChange): Promise<void> {
  const { base } = change;
  if (base) await enqueueSyncEntries([{ ...change, payload: base }], userOf(apiClient));
}

/** Undefined when nobody can tell. */
async function hasArrived(
  apiClient: ApiClient,
  { entityPath, entityId, base, payload }: RecordChange,
): Promise<boolean | undefined> {
  const stored = await readEntity<StoredFields>(apiClient, entityPath, entityId).catch(() => undefined);
  if (stored === undefined) return undefined;
  if (!stored || !payload) return false;
  const missing = new Set(changedFields(stored, payload));
  return changedFields(base, payload).every(field => !missing.has(field));
}

/** `known` is the record as this machine knows it. */
export function deleteNow(apiClient: ApiClient, entity: Entity, known?: StoredFields | null): Promise<void> {
  return holdingEntity(entity, async () => {
    const own = await listChangesOf(entity, userOf(apiClient));
    const isOnlyHere = own.some(change => isNewRecord(change) && !change.sent);
    if (!isOnlyHere) {
      await deleteRecord(apiClient, entity).catch(async (failure: SendFailure) => {
        const { entityPath, entityId } = entity;
        const isGone = async () => (await readEntity(apiClient, entityPath, entityId)) === null;
        if (failure.status !== undefined || !(await isGone().catch(() => false))) throw failure;
      });
    } else if (entity.entityPath === 'projects') {
      await forgetChangesIn(entity.entityId, userOf(apiClient));
    }
    for (const change of own) await removeSyncEntry(change.id);
    const versions = own.flatMap(({ payload, sent }) => [payload?.updatedAt, ...(sent?.updatedAt ?? [])]);
    void keepDeleted(apiClient, await noteDeletion(apiClient, entity, [known?.updatedAt, ...versions]));
  });
}
