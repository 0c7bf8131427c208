import { atom } from 'jotai';

/** How far the user's changes have come on their way to the web service. */
export interface SyncStatus {
  status: 'idle' | 'syncing' | 'error';
  /** When the web service was last found to know everything, or came back: what it holds may be news here. */
  lastSyncedAt: number | null;
  lastError: string | null;
  enabled: boolean;
  /** Changes that wait or are being sent. */
  pendingCount: number;
  failedCount: number;
  isOnline: boolean;
}

export const syncStatusAtom = atom<SyncStatus>({
  status: 'idle',
  lastSyncedAt: null,
  lastError: null,
  enabled: true,
  pendingCount: 0,
  failedCount: 0,
  isOnline: true,
});
