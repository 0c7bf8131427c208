// What a project's agents have learned about its app: the map of its pages, and a journal of what was tested.
import type { AppMap, JournalEntry } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getPlatform } from '../bridge/platformServices.ts';
import { showingFailure } from './projectRecords.ts';
import type { PerProject } from './recordLists.ts';

/**
 * Null for a project without a map. It grows with every turn, and local storage has little room: tabs and settings could
 * not be saved any more.
 */
export const appMapAtom = atom<PerProject<AppMap | null>>({});
/** True only while there is nothing to show yet. */
export const appMapLoadingAtom = atom(false);
export const appMapErrorAtom = atom<string | null>(null);

export async function readAppMap(projectId: string): Promise<AppMap | null> {
  const [record] = await getPlatform().data.appMap.list({ projectId });
  return record?.data ?? null;
}

export const loadAppMapAction = atom(null, async (get, set, projectId: string) => {
  if (!projectId) return;
  const before = get(appMapAtom)[projectId];
  if (!before) set(appMapLoadingAtom, true);
  try {
    const map = await showingFailure(set, appMapErrorAtom, 'Failed to load app map', () =>
      readAppMap(projectId),
    );
    // An agent may have changed it meanwhile.
    set(appMapAtom, maps => (maps[projectId] === before ? { ...maps, [projectId]: map } : maps));
  } finally {
    set(appMapLoadingAtom, false);
  }
});

export const saveAppMapAction = atom(
  null,
  async (_get, set, { projectId, map }: { projectId: string; map: AppMap }) => {
    const record = { id: `appmap_${projectId}`, projectId, data: map };
    await getPlatform().data.appMap.upsert(record);
    set(appMapAtom, maps => ({ ...maps, [projectId]: map }));
  },
);

/** Newest first. */
export async function listJournal(
  projectId: string,
  { limit, ...query }: { limit: number; sessionId?: string },
): Promise<JournalEntry[]> {
  const records = await getPlatform().data.journal.list({ ...query, projectId, limit: String(limit) });
  return records.map(flattened);
}

/** A web service keeps what it does not know in a field of its own. */
function flattened({ data, ...record }: JournalEntry & { data?: Partial<JournalEntry> }): JournalEntry {
  const timestamp = record.timestamp ?? data?.timestamp ?? record.createdAt;
  return { ...record, ...data, timestamp };
}

export function addJournalEntry(entry: JournalEntry): Promise<void> {
  // The lists are in the order of this time.
  return getPlatform().data.journal.upsert({ createdAt: entry.timestamp, ...entry });
}
