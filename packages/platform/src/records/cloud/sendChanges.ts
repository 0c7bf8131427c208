// The only way of a change to the web service, whether somebody waits for it or not.
import { pause } from '@zorvanta/engine-core';
import { logOf } from '../../bridge/telemetry.ts';
import { type ApiClient, isAuthExpiredStatus } from '../../bridge/webClient.ts';
import { keepCopy } from './cloudCache.ts';
import { holdingEntity } from './entityLocks.ts';
import { isRefusal, userOf } from './entityRequests.ts';
import { isDeletionOvertaken, recordToSend } from './outgoingChange.ts';
import { type Entity, firstAttempt, isEndOfWork, isNewRecord, type OutgoingChange } from './recordChange.ts';
import { ALL_HAVE_LOOKED_MS, type Deletion, listSentChanges, lookAgain } from './sentChanges.ts';
import {
  listChangesOf,
  refuseSyncEntry,
  returnSyncEntry,
  type SyncOutboxEntry,
  settleSyncEntry,
  takeSyncEntry,
} from './syncQueue.ts';
import { deleteRecord, forgetDeletion, keepDeleted, noteDeletion, storeRecord } from './writtenRecords.ts';

/** "waits": something else has to arrive before. */
export type Outcome = 'sent' | 'refused' | 'waits' | 'retry' | 'out-of-reach' | 'needs-sign-in';

export type SendFailure = Error & { status?: number; code?: string };

const log = logOf('syncDrain', 'syncDrain');

const listeners = new Set<(change: SyncOutboxEntry) => void>();

/** For what the service has refused, and only the user can decide. Returns a function that removes the listener. */
export function onRefusedChange(listener: (change: SyncOutboxEntry) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function tellRefused(change: SyncOutboxEntry): void {
  for (const listener of listeners) listener(change);
}

/** Sends what waits of one record, in its order. Never fails, and loses nothing that could not be sent. */
export async function sendChanges(apiClient: ApiClient, entity: Entity): Promise<Outcome> {
  if (!(await isProjectThere(apiClient, entity))) return 'waits';
  return holdingEntity(entity, () => sendHeld(apiClient, entity));
}

/** For whoever holds the record already. */
export async function sendHeld(apiClient: ApiClient, entity: Entity, madeBefore?: number): Promise<Outcome> {
  for (let outcome: Outcome = 'sent'; ; ) {
    const entry = await takeSyncEntry(entity, userOf(apiClient), madeBefore);
    if (!entry) return outcome;
    outcome = await sendEntry(apiClient, entry);
    if (outcome !== 'sent' && outcome !== 'refused') return outcome;
  }
}

/** The service takes nothing of a project that it does not know. */
async function isProjectThere(apiClient: ApiClient, entity: Entity): Promise<boolean> {
  const userId = userOf(apiClient);
  const [change] = await listChangesOf(entity, userId);
  const projectId = (change?.payload ?? change?.base)?.projectId;
  if (entity.entityPath === 'projects' || typeof projectId !== 'string') return true;
  const project = { entityPath: 'projects', entityId: projectId };
  if (!(await isUnknownToService(project, userId))) return true;
  await sendChanges(apiClient, project);
  return !(await isUnknownToService(project, userId));
}

export const isUnknownToService = async (entity: Entity, userId: string | null): Promise<boolean> =>
  (await listChangesOf(entity, userId)).some(isNewRecord);

/** A project may take a moment to belong to whoever has just made it. */
const OWNERSHIP_DELAY_MS = 1000;

async function sendEntry(apiClient: ApiClient, entry: SyncOutboxEntry): Promise<Outcome> {
  try {
    const left = await transmit(apiClient, entry).catch(async failure => {
      if (!isProjectOwnershipForbidden(failure)) throw failure;
      const { entityPath, entityId, retryCount } = entry;
      const { code, message } = failure;
      const details = { entityPath, entityId, retryCount, code, message };
      log('warn', 'project_ownership_403_retrying', details);
      await pause(OWNERSHIP_DELAY_MS);
      return transmit(apiClient, entry);
    });
    if (!left) {
      await settleSyncEntry(entry);
      return 'sent';
    }
    const { reason: lastError, ...change } = left;
    const rest = { ...entry, ...change, sent: undefined, lastError };
    await settleSyncEntry(entry, rest);
    tellRefused(rest);
    return 'refused';
  } catch (error) {
    return settleFailure(entry, error as SendFailure);
  }
}

/** Gives what the user has to decide. */
async function transmit(apiClient: ApiClient, entry: SyncOutboxEntry): Promise<OutgoingChange['left']> {
  if (entry.operation === 'delete') {
    if (await isDeletionOvertaken(apiClient, entry)) return undefined;
    const versions = await versionsOnTheirWay(entry);
    await deleteRecord(apiClient, entry);
    const deletion = await noteDeletion(apiClient, entry, versions);
    void lookAfterDeletion(apiClient, entry, deletion).catch(() => {});
    return undefined;
  }
  const { record, newest, left, isStored } = await recordToSend(apiClient, entry);
  if (!record) return left;
  // The next change is made from what lies on this machine.
  await (isStored ? keepCopy(entry.entityPath, record) : storeRecord(apiClient, entry, record));
  // A record that the service did not have may still be on its way as an earlier attempt has told it.
  const before = newest ?? entry.base ?? firstAttempt(entry);
  const { sent } = entry;
  if (before || isEndOfWork(entry)) await lookAgain(apiClient, entry, { before, record, sent });
  return left;
}

async function versionsOnTheirWay({ entityPath, entityId, userId, sent }: SyncOutboxEntry) {
  const earlier = (await listSentChanges(userId).catch(() => [])).filter(
    change => change.entityPath === entityPath && change.entityId === entityId,
  );
  return [sent, ...earlier.map(change => change.sent)].flatMap(attempts => attempts?.updatedAt ?? []);
}

async function lookAfterDeletion(
  apiClient: ApiClient,
  entry: SyncOutboxEntry,
  deletion: Deletion,
): Promise<void> {
  const { entityPath, userId } = entry;
  if (entityPath === 'test-plans') {
    await pause(ALL_HAVE_LOOKED_MS);
    // Whoever has written in a plan at the same moment brings it back.
    if (userOf(apiClient) !== userId) return;
    if (await isDeletionOvertaken(apiClient, entry)) return forgetDeletion(deletion);
  }
  await keepDeleted(apiClient, deletion);
}

/** Whatever may pass is tried again for as long as it takes: nobody else has the change. */
async function settleFailure(entry: SyncOutboxEntry, failure: SendFailure): Promise<Outcome> {
  const { status, message } = failure;
  if (status !== undefined && isAuthExpiredStatus(status)) {
    console.warn('[sync] The sign-in has ended:', message);
    await returnSyncEntry(entry.id);
    return 'needs-sign-in';
  }
  if (isRefusal(status)) {
    console.warn(`[sync] The web service refuses a change (${status}):`, message);
    const reason = isProjectOwnershipForbidden(failure) ? NOT_SHARED : message;
    const refused = await refuseSyncEntry(entry.id, reason);
    if (refused) tellRefused(refused);
    return 'refused';
  }
  await returnSyncEntry(entry.id, message);
  return status === undefined ? 'out-of-reach' : 'retry';
}

const NOT_SHARED = 'The project is not yours, and not shared with you any more.';

function isProjectOwnershipForbidden({ status, code, message }: SendFailure): boolean {
  return (
    status === 403 && (code === 'PROJECT_OWNERSHIP_FORBIDDEN' || /\bproject\s+not\s+owned\b/i.test(message))
  );
}
