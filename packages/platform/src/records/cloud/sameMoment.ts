// The web service keeps whichever version of a record comes last. A machine that looked at it before another one wrote takes back
// what that one has written, and neither hears of it. That happens above all when the service was away, and all machines send
// at once what has waited.
import { pause } from '@zorvanta/engine-core';
import type { ApiClient } from '../../bridge/webClient.ts';
import { holdingEntity } from './entityLocks.ts';
import { readEntity } from './entityRequests.ts';
import { ontoNewest } from './outgoingChange.ts';
import type { Entity, RecordChange, StoredFields } from './recordChange.ts';
import { storeRecord } from './writtenRecords.ts';

/** Longer than a machine takes from its look at a record to its own version of it. */
const SAME_MOMENT_MS = 2000;

/** By record: all that this window has changed in it a moment ago. */
const fresh = new Map<string, RecordChange>();

/** Looks whether `record`, which took the place of `before`, is still part of what the service has, and puts it back. */
export function lookAgain(
  apiClient: ApiClient,
  { entityPath, entityId }: Entity,
  before: StoredFields,
  record: StoredFields,
): void {
  const name = `${entityPath}/${entityId}`;
  const base = fresh.get(name)?.base ?? before;
  const change: RecordChange = { entityPath, entityId, operation: 'upsert', base, payload: record };
  fresh.set(name, change);
  void pause(SAME_MOMENT_MS).then(async () => {
    if (fresh.get(name) !== change) return;
    fresh.delete(name);
    await holdingEntity(change, () => putBack(apiClient, change, record)).catch(error =>
      console.warn('[sync] Nobody knows whether a change has stayed:', error),
    );
  });
}

async function putBack(apiClient: ApiClient, change: RecordChange, record: StoredFields): Promise<void> {
  const newest = await readEntity<StoredFields>(apiClient, change.entityPath, change.entityId);
  const whole = newest ? await ontoNewest(change, record, newest) : {};
  if (whole.record) await storeRecord(apiClient, change, whole.record);
}
