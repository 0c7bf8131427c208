import type { ApiClient } from '../../bridge/webClient.ts';
import { connectivityMonitor } from './connectivityMonitor.ts';
import { userOf } from './entityRequests.ts';
import { sendChanges, tellRefused } from './sendChanges.ts';
import { startLooking } from './sentChanges.ts';
import { listChangesOf, listSyncEntries, type SyncOutboxEntry } from './syncQueue.ts';
import { keepAllDeleted } from './writtenRecords.ts';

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
  void startLooking(newConfig.apiClient, change => {
    if (change.status === 'failed') return tellRefused(change);
    drain();
    // The drain that runs may have been too early for it.
    newConfig.onQueueChange();
  });
  keepAllDeleted(newConfig.apiClient).catch(() => {});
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
  const userId = userOf(current.apiClient);
  const waiting = async () => (await listSyncEntries(userId)).filter(({ status }) => status !== 'failed');
  const entries = await waiting();
  if (entries.length === 0) return;
  console.info(`[syncDrain] Starting drain of ${entries.length} entries`);
  publish(current, entries.length, 0);

  // One that never gets through holds up no other.
  for (const entry of entries.toSorted((a, b) => a.retryCount - b.retryCount)) {
    if (!connectivityMonitor.online) {
      console.info('[syncDrain] Went offline during drain, stopping');
      break;
    }
    // It went along with an earlier change of its record, or with another window.
    if ((await listChangesOf(entry, userId)).length === 0) continue;
    const outcome = await sendChanges(current.apiClient, entry);
    current.onQueueChange();
    // The others would fare no better.
    if (outcome === 'needs-sign-in' || outcome === 'out-of-reach') break;
    if (outcome === 'retry') await backOff(entry);
  }

  const { length: pending } = await waiting();
  const failed = (await listSyncEntries(userId)).length - pending;
  if (pending === 0) {
    console.info('[syncDrain] Queue drained, refreshing entity state from server');
    current.onDrained();
  }
  publish(current, pending, failed);
  console.info(`[syncDrain] Drain complete: ${pending} pending, ${failed} failed`);
}

function backOff({ retryCount }: SyncOutboxEntry): Promise<void> {
  const delay = Math.min(FIRST_BACKOFF_MS * 2 ** retryCount, LONGEST_BACKOFF_MS);
  console.info(`[syncDrain] Retryable error, backing off ${delay}ms`);
  return new Promise(resolve => setTimeout(resolve, delay));
}

function publish({ onStateChange }: SyncDrainConfig, pendingCount: number, failedCount: number): void {
  const status = pendingCount > 0 ? 'syncing' : failedCount > 0 ? 'error' : 'idle';
  onStateChange({ pendingCount, failedCount, status, isOnline: connectivityMonitor.online });
}
