import type { DiagnosticSink } from '@zorvanta/engine-core';
import { type ApiClient, isAuthExpiredStatus } from '../../bridge/webClient.ts';
import { connectivityMonitor } from './connectivityMonitor.ts';
import { holdingEntities } from './entityLocks.ts';
import { refusalOf, sendEntityRequest } from './entityRequests.ts';
import { isDeletionOvertaken, recordToSend } from './outgoingChange.ts';
import {
  getSyncEntry,
  listSyncEntries,
  markEntryFailed,
  markEntryForRetry,
  markEntryInFlight,
  markEntryWaiting,
  removeSyncEntry,
  type SyncOutboxEntry,
  settleSyncEntry,
} from './syncQueue.ts';

export const SYNC_MAX_RETRIES = 5;
const FIRST_BACKOFF_MS = 1000;
const LONGEST_BACKOFF_MS = 30_000;

export interface SyncDrainState {
  pendingCount: number;
  failedCount: number;
  status: 'syncing' | 'error' | 'idle';
  isOnline: boolean;
}

export interface SyncDrainConfig {
  apiClient: ApiClient;
  /** The outbox has changed. */
  onQueueChange: () => void;
  onStateChange: (state: SyncDrainState) => void;
  /** The web service has everything: what it holds can be read afresh. */
  onDrained: () => void;
  telemetry?: DiagnosticSink;
}

let config: SyncDrainConfig | undefined;
let running: Promise<void> | undefined;

/** Sends what waits in the outbox now and each time the network comes back. Returns a function that ends it. */
export function startSyncDrain(newConfig: SyncDrainConfig): () => void {
  config = newConfig;
  const drain = () => {
    drainSyncQueue().catch(error => console.error('[syncDrain] Drain failed:', error));
  };
  const removeListener = connectivityMonitor.onChange(online => {
    if (online) drain();
  });
  if (connectivityMonitor.online) drain();
  return () => {
    removeListener();
    config = undefined;
  };
}

/** One at a time: while a drain runs, this is that drain. */
export async function drainSyncQueue(): Promise<void> {
  if (!config) return;
  running ??= drain(config).finally(() => {
    running = undefined;
  });
  return running;
}

async function drain(current: SyncDrainConfig): Promise<void> {
  const userId = current.apiClient.userId?.() ?? null;
  await resetStaleSyncEntries(userId);
  const withStatus = async (status: SyncOutboxEntry['status']) =>
    (await listSyncEntries(userId)).filter(entry => entry.status === status);
  const entries = await withStatus('pending');
  if (entries.length === 0) return;
  console.info(`[syncDrain] Starting drain of ${entries.length} entries`);
  publish(current, entries.length, 0);

  let synced = 0;
  for (const entry of entries) {
    if (!connectivityMonitor.online) {
      console.info('[syncDrain] Went offline during drain, stopping');
      break;
    }
    const outcome = await holdingEntities([entry], () => sendEntry(current, entry));
    if (outcome === 'replaced') continue;
    current.onQueueChange();
    if (outcome === 'sent') synced++;
    // The others would fare no better.
    if (outcome === 'needs-sign-in' || outcome === 'out-of-reach') break;
    if (outcome === 'retry') await backOff(entry.retryCount);
  }

  const [{ length: pending }, { length: failed }] = [await withStatus('pending'), await withStatus('failed')];
  if (pending === 0) {
    console.info('[syncDrain] Queue drained, refreshing entity state from server');
    current.onDrained();
  }
  publish(current, pending, failed);
  console.info(`[syncDrain] Drain complete: ${synced} synced, ${pending} pending, ${failed} failed`);
}

/** Gives what an earlier drain left unfinished, or gave up too early, another chance. */
async function resetStaleSyncEntries(userId: string | null): Promise<void> {
  for (const { id, status, lastError, retryCount } of await listSyncEntries(userId)) {
    if (status === 'in-flight') {
      console.info(`[syncDrain] Resetting stale in-flight entry ${id} to pending`);
      await markEntryForRetry(id, lastError ?? 'stale in-flight reset');
    } else if (status === 'failed' && retryCount < SYNC_MAX_RETRIES) {
      console.info(`[syncDrain] Resetting failed entry ${id} for retry (${retryCount}/${SYNC_MAX_RETRIES})`);
      await markEntryForRetry(id, lastError ?? 'reset for retry');
    }
  }
}

type Outcome = 'sent' | 'replaced' | 'refused' | 'retry' | 'out-of-reach' | 'needs-sign-in';

async function sendEntry(current: SyncDrainConfig, { id }: SyncOutboxEntry): Promise<Outcome> {
  // While it waited for its turn, a later change may have taken its place, or another window may have sent it.
  const entry = await getSyncEntry(id);
  if (!entry) return 'replaced';
  await markEntryInFlight(id);
  try {
    await sendSyncEntry(current.apiClient, entry);
  } catch (error) {
    return settleFailure(current, entry, error as SendFailure);
  }
  await settleSyncEntry(entry);
  return 'sent';
}

async function sendSyncEntry(apiClient: ApiClient, entry: SyncOutboxEntry): Promise<void> {
  const path = `/${encodeURIComponent(entry.entityId)}`;
  const isDeletion = entry.operation === 'delete';
  const record = isDeletion ? null : await recordToSend(apiClient, entry);
  if (isDeletion ? await isDeletionOvertaken(apiClient, entry) : !record) return;
  const response = record
    ? await sendEntityRequest(apiClient, entry.entityPath, 'PUT', path, record)
    : await sendEntityRequest(apiClient, entry.entityPath, 'DELETE', path);
  if (!response.ok) throw await refusalOf(response, `HTTP ${response.status}`);
}

type SendFailure = Error & { status?: number; code?: string };

/** Whatever may pass is tried again for as long as it takes: nobody else has the change. */
async function settleFailure(
  current: SyncDrainConfig,
  entry: SyncOutboxEntry,
  failure: SendFailure,
): Promise<Outcome> {
  const { status, message } = failure;
  if (status !== undefined && isAuthExpiredStatus(status)) {
    console.warn('[syncDrain] Auth error, stopping drain:', message);
    await markEntryWaiting(entry.id);
    return 'needs-sign-in';
  }
  if (status === 404 && entry.operation === 'delete') {
    console.info('[syncDrain] DELETE 404, treating as success:', entry.entityId);
    await removeSyncEntry(entry.id);
    return 'sent';
  }
  // A new project belongs to the user only after its own change has arrived.
  const isEarly = isProjectOwnershipForbidden(failure) && entry.retryCount < SYNC_MAX_RETRIES;
  if (isEarly) reportEarly(current, entry, failure);
  if (!isEarly && isRefusal(status)) {
    const isConflict = status === 409;
    const refusal = isConflict ? 'Conflict (409)' : `Client error (${status})`;
    console.warn(`[syncDrain] ${refusal}, marking as permanently failed:`, message);
    await markEntryFailed(entry.id, isConflict ? `Conflict: ${message}` : message);
    return 'refused';
  }
  await markEntryForRetry(entry.id, message);
  return status === undefined ? 'out-of-reach' : 'retry';
}

/** The service has looked at the change and does not want it. It was only too busy where it says 408 or 429. */
const isRefusal = (status = 0): boolean => status >= 400 && status < 500 && ![408, 429].includes(status);

export function isProjectOwnershipForbidden({ status, code, message }: SendFailure): boolean {
  return (
    status === 403 && (code === 'PROJECT_OWNERSHIP_FORBIDDEN' || /\bproject\s+not\s+owned\b/i.test(message))
  );
}

function backOff(retryCount: number): Promise<void> {
  const delay = Math.min(FIRST_BACKOFF_MS * 2 ** retryCount, LONGEST_BACKOFF_MS);
  console.info(`[syncDrain] Retryable error, backing off ${delay}ms`);
  return new Promise(resolve => setTimeout(resolve, delay));
}

function publish({ onStateChange }: SyncDrainConfig, pendingCount: number, failedCount: number): void {
  const status = pendingCount > 0 ? 'syncing' : failedCount > 0 ? 'error' : 'idle';
  onStateChange({ pendingCount, failedCount, status, isOnline: connectivityMonitor.online });
}

function reportEarly(
  { telemetry }: SyncDrainConfig,
  { entityPath, entityId, retryCount }: SyncOutboxEntry,
  { code, message }: SendFailure,
): void {
  telemetry?.emit({
    kind: 'log',
    ts: Date.now(),
    sessionId: 'syncDrain',
    source: 'syncDrain',
    level: 'warn',
    msg: 'project_ownership_403_retrying',
    data: { entityPath, entityId, retryCount, code, message },
  });
}
