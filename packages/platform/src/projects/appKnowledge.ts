// What a project's agents have learned about its app: the map of its pages, and a journal of what was tested.
import type { AppMap, JournalEntry } from '@zorvanta/shared-types';
import { getPlatform } from '../services/platformServices.ts';

export async function readAppMap(projectId: string): Promise<AppMap | null> {
  const [record] = await getPlatform().data.appMap.list({ projectId });
  return record?.data ?? null;
}

export function saveAppMap(projectId: string, map: AppMap): Promise<void> {
  return getPlatform().data.appMap.upsert({ id: `appmap_${projectId}`, projectId, data: map });
}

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
