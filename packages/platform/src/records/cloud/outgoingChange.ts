import type { ApiClient } from '../../bridge/webClient.ts';
import { readEntity, sendEntityRequest } from './entityRequests.ts';
import { hasNewContent, mergeChange } from './mergeChange.ts';
import type { RecordChange, StoredFields } from './syncQueue.ts';

/** A change of the user's that has no place any more in the record as others have changed it. */
export interface OvertakenChange {
  entityPath: string;
  /** The record as it was when the user began. */
  base: StoredFields;
  /** What they have made of it. Null when they have deleted it. */
  changed: StoredFields | null;
}

const listeners = new Set<(change: OvertakenChange) => void | Promise<void>>();

/** The change is forgotten when all listeners are done. Returns a function that removes the listener. */
export function onOvertakenChange(listener: (change: OvertakenChange) => void | Promise<void>): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/**
 * The record that the web service is to store for a change by now. Null when it was deleted there, and the change alone is
 * no reason to bring it back.
 */
export async function recordToSend(apiClient: ApiClient, change: RecordChange): Promise<StoredFields | null> {
  const { entityPath, base, payload } = change;
  if (!base || !payload) return payload;
  const newest = await readNewest(apiClient, change);
  if (newest === null) return hasNewContent(change) ? payload : null;
  if (!newest) return payload;
  const { record, isOvertaken } = mergeChange(newest, base, payload);
  if (isOvertaken) await tell({ entityPath, base, changed: payload });
  return record;
}

/** Whoever has gone on with a plan since it was deleted here would lose their work. */
export async function isDeletionOvertaken(apiClient: ApiClient, change: RecordChange): Promise<boolean> {
  const { entityPath, base } = change;
  if (!base || entityPath !== 'test-plans') return false;
  const newest = await readNewest(apiClient, change);
  if (!newest || !hasNewContent({ ...change, payload: newest })) return false;
  await tell({ entityPath, base, changed: null });
  return true;
}

/** Null when it was deleted, undefined when the answer does not tell. */
async function readNewest(
  apiClient: ApiClient,
  { entityPath, entityId }: RecordChange,
): Promise<StoredFields | null | undefined> {
  const response = await sendEntityRequest(apiClient, entityPath, 'GET', `/${encodeURIComponent(entityId)}`);
  return response.status === 404 ? null : readEntity<StoredFields>(response);
}

async function tell(change: OvertakenChange): Promise<void> {
  for (const listener of listeners) await listener(change);
}
