import { basename, dirname } from 'node:path';
import type { StoredFile } from '../storedTree.ts';

/** Well below the limit, so that not every recording after it brings the next clean-up. */
const GROOM_TARGET_RATIO = 0.7;

/** The files of one turn. */
export interface VideoCleanupEntry {
  /** Their common path, without the ending. */
  key: string;
  sizeBytes: number;
  lastAccessedMs: number;
}

export function collectVideoEntries(files: StoredFile[]): VideoCleanupEntry[] {
  const entries = new Map<string, VideoCleanupEntry>();
  for (const { path, sizeBytes, modifiedMs } of files) {
    if (basename(dirname(dirname(path))) !== 'sessions') continue;
    const key = path.replace(/\.(webm|mp4|json)$/i, '');
    const entry = entries.get(key) ?? { key, sizeBytes: 0, lastAccessedMs: 0 };
    entry.sizeBytes += sizeBytes;
    entry.lastAccessedMs = Math.max(entry.lastAccessedMs, modifiedMs);
    entries.set(key, entry);
  }
  return [...entries.values()];
}

/** Gives the keys of what has to go: nothing below the limit, else whatever was not used for the longest time. */
export function selectVideoEntriesForCleanup(
  entries: VideoCleanupEntry[],
  limitBytes: number,
  targetRatio = GROOM_TARGET_RATIO,
): string[] {
  let total = entries.reduce((sum, entry) => sum + entry.sizeBytes, 0);
  if (total <= limitBytes) return [];
  const selected: string[] = [];
  for (const entry of entries.toSorted((one, other) => one.lastAccessedMs - other.lastAccessedMs)) {
    if (total <= limitBytes * targetRatio) break;
    selected.push(entry.key);
    total -= entry.sizeBytes;
  }
  return selected;
}
