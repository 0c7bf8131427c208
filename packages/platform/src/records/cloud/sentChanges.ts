// The web service keeps whichever version of a record comes last. A machine that looked at it before another one wrote takes back
// what that one has written, and neither hears of it. That happens above all when the service was away, and all machines send
// at once what has waited. An earlier version of this machine's own may come last as well, when nobody has heard an answer to it.
// So whatever was sent is looked at again, and what is missing then waits in the outbox once more.
import { pause } from '@zorvanta/engine-core';
import type { ApiClient, RequestError } from '../../bridge/webClient.ts';
import { type DatabaseShape, requestToPromise } from '../connection.ts';
import { RecordStore } from '../recordStore.ts';
import { holdingEntity } from './entityLocks.ts';
import { isRefusal, readEntity, userOf } from './entityRequests.ts';
import { changedFields, isSame, layOver, mergeChange, withArrived } from './mergeChange.ts';
import { isPeoplesField } from './peoplesFields.ts';
import type { Entity, RecordChange, StoredFields } from './recordChange.ts';
import { enqueueFirst, joinChanges, type SyncOutboxEntry } from './syncQueue.ts';

/** Longer than a machine takes from its look at a record to its own version of it. */
export const SAME_MOMENT_MS = 2000;
export const ALL_HAVE_LOOKED_MS = SAME_MOMENT_MS * 4;
const LONGEST_PAUSE_MS = 60_000;
/** Whoever writes so long after a change has seen it, and leaves it out on purpose. Where it has arrived, a moment is enough. */
const SEEN_MS = 60_000;
/** In five minutes. Later no service stores a version that it was sent before. */
const LOOKS_FOR_EARLIER_VERSIONS = 8;
/** In half a minute. What others have sent before they could know of a change has arrived by then. */
const LOOKS_FOR_OTHERS = 3;
/** A service may also store less than it is given. */
const MOST_LOSSES = 4;
const NOT_KEPT = 'It was taken back each time that it was saved.';

/** All that the user has sent of one record since somebody last looked, and nothing that others have done in between. */
export interface SentChange extends RecordChange {
  id: string;
  userId: string | null;
  payload: StoredFields;
  /** As it was sent last, with what others had done. */
  record: StoredFields;
  sentAt: number;
  /** How often in a row something was missing. */
  losses: number;
  looks: number;
  /** The record when somebody last looked. */
  last?: StoredFields;
}

const SentChangesDatabase = {
  name: 'zorvanta-sent-changes',
  version: 2,
  isCache: true,
  stores: { changes: { keyPath: 'id', indexes: [] }, deletions: { keyPath: 'id', indexes: [] } },
} satisfies DatabaseShape;

const changes = new RecordStore<SentChange>(SentChangesDatabase, 'changes');

/** A record that was deleted although versions of it may still be on their way to the service. */
export interface Deletion extends Entity {
  id: string;
  userId: string | null;
  versions: readonly unknown[];
  deletedAt: number;
}

export const deletions = new RecordStore<Deletion>(SentChangesDatabase, 'deletions');

export const listSentChanges = async (userId: string | null): Promise<SentChange[]> =>
  (await changes.list()).filter(change => change.userId === userId);

/** Nothing of it is to come back: of one record, of all that belongs to a project, or of everything. */
export async function forgetSent(
  userId: string | null,
  { entityPath, entityId }: Partial<Entity> = {},
): Promise<void> {
  for (const change of await listSentChanges(userId)) {
    const isOfProject = entityPath === 'projects' && change.payload.projectId === entityId;
    const isMeant = change.entityPath === entityPath && change.entityId === entityId;
    if (!entityPath || isOfProject || isMeant) await changes.delete(change.id);
  }
  if (entityPath) return;
  for (const deletion of await deletions.list()) {
    if (deletion.userId === userId) await deletions.delete(deletion.id);
  }
}

let tellMissing: (change: SyncOutboxEntry) => void = () => {};

/** Looks at what closed windows have not looked at any more. `tell` hears of all that waits in the outbox again. */
export async function startLooking(apiClient: ApiClient, tell: typeof tellMissing): Promise<void> {
  tellMissing = tell;
  // Another window may be about to look at its own.
  for (const change of await listSentChanges(userOf(apiClient))) {
    void keepLooking(apiClient, change, ALL_HAVE_LOOKED_MS);
  }
}

interface SentVersion {
  /** What `record` took the place of. Absent for the end of a run or a batch. */
  before?: StoredFields;
  record: StoredFields;
  /** Earlier versions that may still arrive. */
  sent?: RecordChange['sent'];
}

/** Whoever holds the record looks whether `record` is still part of what the service has. */
export async function lookAgain(
  apiClient: ApiClient,
  { entityPath, entityId }: Entity,
  { before, record, sent }: SentVersion,
): Promise<void> {
  const userId = userOf(apiClient);
  const change: SentChange = {
    ...{ id: `${userId}/${entityPath}/${entityId}`, userId, entityPath, entityId, operation: 'upsert' },
    ...{ payload: record, record, sentAt: Date.now(), losses: 0, looks: 0, last: undefined },
    ...(before && { base: before }),
    ...(sent && { sent }),
  };
  // Without space for it nobody looks: the service has taken the change all the same.
  const noted = await note(change).catch(() => undefined);
  // The service may still be busy with a version for whose answer this machine has not waited.
  if (noted) void keepLooking(apiClient, noted, before ? SAME_MOMENT_MS : ALL_HAVE_LOOKED_MS);
}

/** Together with what was sent before it and nobody has looked at yet. */
function note(change: SentChange): Promise<SentChange> {
  const { id, base } = change;
  return changes.inStore('readwrite', async store => {
    const earlier: SentChange | undefined = await requestToPromise(store.get(id));
    let all = change;
    if (earlier && !(base && isSeen(earlier, base))) {
      const joined = earlier.base && base ? withEarlier(earlier, change) : joinChanges(earlier, change);
      all = { ...earlier, ...change, ...(joined as SentChange), losses: earlier.losses };
    }
    await requestToPromise(store.put(all));
    return all;
  });
}

/** What somebody has taken back of the earlier change is no part of what the later one was made from. */
function withEarlier(earlier: SentChange, later: SentChange): Pick<SentChange, 'base' | 'payload'> {
  const [before, between] = [earlier.base!, later.base!];
  const { record: others } = mergeChange(between, earlier.payload, before);
  const { record: both } = mergeChange(between, withoutArrived(earlier, between), earlier.payload);
  return {
    base: { ...others, updatedAt: before.updatedAt },
    payload: layOver(both, between, later.payload),
  };
}

/** What is left of a change to be found missing: others may have moved what was added. */
function withoutArrived({ base, payload }: SentChange, newest: StoredFields): StoredFields {
  const known = changedFields(base, payload).map(field => [
    field,
    withArrived(base![field], payload[field], newest[field]),
  ]);
  return { ...base!, ...Object.fromEntries(known) };
}

async function keepLooking(apiClient: ApiClient, change: SentChange, first: number): Promise<void> {
  let left: SentChange | undefined = change;
  for (let delay = first; left; delay = Math.min(delay * 2, LONGEST_PAUSE_MS)) {
    const current: SentChange = left;
    // Machines that have sent at once must not look at once as well.
    await pause(delay * (1 + Math.random()));
    left = await holdingEntity(current, () => look(apiClient, current));
  }
}

/** Gives what has to be looked at again. */
async function look(apiClient: ApiClient, change: SentChange): Promise<SentChange | undefined> {
  const { id, userId, entityPath, entityId, sent } = change;
  // What was sent since then is looked at together with this.
  const isLatest = (await changes.get(id))?.sentAt === change.sentAt;
  if (!isLatest || userOf(apiClient) !== userId) return undefined;
  let newest: StoredFields | null | undefined;
  try {
    newest = await readEntity<StoredFields>(apiClient, entityPath, entityId);
  } catch (error) {
    if (!isRefusal((error as Partial<RequestError>).status)) return change;
  }
  const missing = newest === undefined ? undefined : missingIn(newest, change);
  if (missing) tellMissing(await enqueueFirst(missing.change, userId, missing.refusal));
  const losses = missing && !missing.refusal ? change.losses + 1 : 0;
  const looks = change.looks + 1;
  const isOver = looks >= (sent ? LOOKS_FOR_EARLIER_VERSIONS : LOOKS_FOR_OTHERS);
  if (!newest || (isOver && losses === 0)) {
    await changes.delete(id);
    return undefined;
  }
  const isDone = missing || looks >= LOOKS_FOR_OTHERS;
  const left = { ...change, ...(isDone && { base: newest, payload: newest }), last: newest, losses, looks };
  await changes.upsert(left);
  return isOver ? undefined : left;
}

/** Whether others knew of the change when they made their version, or deleted the record. */
function isSeen({ sentAt, payload, last }: SentChange, version: StoredFields | null): boolean {
  const time = Number(version?.updatedAt ?? Number.POSITIVE_INFINITY);
  // Whoever goes on with a version gives it a later time, although their clock may be wrong.
  if (time <= Number(payload.updatedAt)) return false;
  const writtenAt = Math.min(Date.now(), time);
  return writtenAt > sentAt + (last ? SAME_MOMENT_MS : SEEN_MS);
}

interface Missing {
  change: RecordChange;
  /** Why the user has to decide. */
  refusal?: string;
}

function missingIn(newest: StoredFields | null, change: SentChange): Missing | undefined {
  const { entityPath, entityId, operation, base, payload, record = payload, sent, losses } = change;
  const { last = record } = change;
  const own: RecordChange = { entityPath, entityId, operation, payload, ...(base && { base }) };
  // Work that has ended never begins again, and whoever took it for lost meanwhile has told of an error.
  if (!base) {
    const isOverruled =
      newest?.status !== payload.status && ['running', 'error'].includes(String(newest?.status));
    return isOverruled
      ? { change: { ...own, payload: { ...newest, errorMessage: undefined, ...payload } } }
      : undefined;
  }
  const isEarlierVersion =
    newest !== null &&
    sent?.updatedAt?.includes(newest.updatedAt) &&
    Number(newest.updatedAt) < Number(last.updatedAt);
  if (isEarlierVersion) return { change: { ...own, base: newest, payload: last } };
  if (isSame(base, payload) || isSeen(change, newest)) return undefined;
  // Whoever has deleted it did not know of the change. The outbox knows what is to come back.
  if (!newest) return { change: own };
  own.base = withoutArrived(change, newest);
  const wanted = layOver(newest, own.base, payload);
  const missing = changedFields(newest, wanted).filter(field => field !== 'updatedAt');
  if (missing.length === 0) return undefined;
  if (losses + 1 < MOST_LOSSES) return { change: own };
  // Nobody decides about the others.
  if (!missing.some(field => isPeoplesField(entityPath, field))) return undefined;
  return { change: { ...own, base: newest, payload: wanted }, refusal: NOT_KEPT };
}
