// The web service keeps whichever version of a record comes last. A machine that looked at it before another one wrote takes back
// what that one has written, and neither hears of it. That happens above all when the service was away, and all machines send
// at once what has waited.
import { pause } from '@zorvanta/engine-core';
import type { ApiClient, RequestError } from '../../bridge/webClient.ts';
import { holdingEntity } from './entityLocks.ts';
import { isRefusal, readEntity, userOf } from './entityRequests.ts';
import { changedFields, layOver } from './mergeChange.ts';
import { isPeoplesField } from './peoplesFields.ts';
import { type Entity, isEndOfWork, type RecordChange, type StoredFields } from './recordChange.ts';
import { enqueueFirst, type SyncOutboxEntry } from './syncQueue.ts';

/** Longer than a machine takes from its look at a record to its own version of it. */
const SAME_MOMENT_MS = 2000;
export const ALL_HAVE_LOOKED_MS = SAME_MOMENT_MS * 4;

type FreshChange = RecordChange & {
  payload: StoredFields;
  userId: string | null;
  /** Others may have taken it back on purpose since then, so the user decides on what is missing. */
  isLate?: true;
};

/** By record: all that this window has changed in it a moment ago. */
const fresh = new Map<string, FreshChange>();
/** By record: how often in a row something was missing. A service may also store less than it is given. */
const losses = new Map<string, number>();
const MOST_LOSSES = 4;
/** They lie there as well for as long, because a window may be closed right after the last change. */
const PLACE = 'zorvanta:sent:';

let tellMissing: (change: SyncOutboxEntry) => void = () => {};

/** Looks at what closed windows have not looked at any more. `tell` hears of all that waits in the outbox again. */
export async function startLooking(apiClient: ApiClient, tell: typeof tellMissing): Promise<void> {
  tellMissing = tell;
  const names = Object.keys(localStorage).flatMap(key =>
    key.startsWith(PLACE) ? key.slice(PLACE.length) : [],
  );
  const left = names.map(name => [name, localStorage.getItem(PLACE + name)] as const);
  // Another window may be about to look at its own.
  if (left.length > 0) await pause(ALL_HAVE_LOOKED_MS);
  for (const [name, text] of left) {
    const change = leftBehind(name, userOf(apiClient));
    if (!change || localStorage.getItem(PLACE + name) !== text || fresh.has(name)) continue;
    fresh.set(name, change);
    void lookUntilAnswered(apiClient, name);
  }
}

function leftBehind(name: string, userId: string | null): FreshChange | undefined {
  const change: FreshChange | null = JSON.parse(localStorage.getItem(PLACE + name) ?? 'null');
  return change?.userId === userId ? { ...change, isLate: true } : undefined;
}

/**
 * Looks whether `record`, which took the place of `before`, is still part of what the service has. Where something is missing,
 * it waits in the outbox again.
 */
export function lookAgain(
  apiClient: ApiClient,
  { entityPath, entityId }: Entity,
  { before, record }: { before?: StoredFields; record: StoredFields },
): void {
  const name = `${entityPath}/${entityId}`;
  const userId = userOf(apiClient);
  const earlier = fresh.get(name) ?? leftBehind(name, userId);
  const own = before ? withEarlier(earlier, before, record) : { payload: record };
  const change: FreshChange = { entityPath, entityId, operation: 'upsert', userId, ...own };
  if (earlier?.isLate) change.isLate = true;
  fresh.set(name, change);
  keepFor(name, change);
  void lookUntilAnswered(apiClient, name);
}

const LONGEST_PAUSE_MS = 30_000;

async function lookUntilAnswered(apiClient: ApiClient, name: string): Promise<void> {
  const change = fresh.get(name)!;
  // The service may still be busy with a version for whose answer this machine has not waited.
  const first = change.base ? SAME_MOMENT_MS : ALL_HAVE_LOOKED_MS;
  for (let delay = first; ; delay = Math.min(delay * 2, LONGEST_PAUSE_MS)) {
    // Machines that have sent at once must not look at once as well.
    await pause(delay * (1 + Math.random()));
    try {
      const missing = await holdingEntity(change, async () => {
        // What was sent since then, or just now, is looked at together with this.
        if (fresh.get(name) !== change) return undefined;
        const found = await queueWhatIsMissing(apiClient, change);
        forget(name);
        return found;
      });
      if (missing) tellMissing(missing);
      return;
    } catch (error) {
      if (isRefusal((error as Partial<RequestError>).status)) return forget(name);
      change.isLate = true;
    }
  }
}

function forget(name: string): void {
  fresh.delete(name);
  localStorage.removeItem(PLACE + name);
}

/** All that this window has changed, and nothing that others have done in between. */
function withEarlier(
  earlier: FreshChange | undefined,
  before: StoredFields,
  record: StoredFields,
): Pick<FreshChange, 'base' | 'payload'> {
  if (!earlier) return { base: before, payload: record };
  if (!earlier.base) return { payload: record };
  // Somebody may have taken it back already.
  const whole = layOver(before, earlier.base, earlier.payload);
  return {
    base: layOver(whole, earlier.payload, earlier.base),
    payload: layOver(whole, before, record),
  };
}

function keepFor(name: string, change: FreshChange): void {
  const { entityPath, base, payload } = change;
  // Nobody decides about the others.
  const isDecision = changedFields(base, payload).some(field => isPeoplesField(entityPath, field));
  if (!isDecision && (base || !isEndOfWork(change))) return;
  // What was said in a run may be too long for this place.
  const { messages: _, ...kept } = payload;
  try {
    localStorage.setItem(PLACE + name, JSON.stringify({ ...change, payload: kept }));
  } catch {
    // No space is left. This window looks all the same.
  }
}

/** The user has deleted it, or the project that it belongs to: nothing of it is to come back. */
export function forgetFresh({ entityPath, entityId }: Entity): void {
  for (const [name, { payload }] of fresh) {
    const isOfProject = entityPath === 'projects' && payload.projectId === entityId;
    if (!isOfProject && name !== `${entityPath}/${entityId}`) continue;
    forget(name);
  }
}

// ---- Versions that come late

const FIRST_LOOK_MS = 5000;
const LAST_LOOK_MS = 320_000;

/**
 * For a version to which the service has not answered in time. It may store that one long after newer ones, which then wait in
 * the outbox again.
 */
export async function watchForLate(apiClient: ApiClient, entity: Entity, late: StoredFields): Promise<void> {
  const { entityPath, entityId } = entity;
  const userId = userOf(apiClient);
  let newer: StoredFields | undefined;
  for (let delay = FIRST_LOOK_MS; delay <= LAST_LOOK_MS; delay *= 2) {
    await pause(delay);
    const newest = await readEntity<StoredFields>(apiClient, entityPath, entityId).catch(() => undefined);
    // Whoever has signed in since then has nothing to do with it.
    if (newest === null || userOf(apiClient) !== userId) return;
    if (newest && newer && newest.updatedAt === late.updatedAt) {
      const change = { entityPath, entityId, operation: 'upsert', base: newest, payload: newer } as const;
      tellMissing(await enqueueFirst(change, userId));
    }
    if (newest && Number(newest.updatedAt) > Number(late.updatedAt)) newer = newest;
  }
}

// ---- What is missing

const CHANGED_SINCE = 'Somebody else has changed it meanwhile.';
const NOT_KEPT = 'It was taken back each time that it was saved.';

async function queueWhatIsMissing(
  apiClient: ApiClient,
  { isLate, userId, ...change }: FreshChange,
): Promise<SyncOutboxEntry | undefined> {
  const { entityPath, entityId, base, payload } = change;
  const newest = await readEntity<StoredFields>(apiClient, entityPath, entityId);
  // Work that has ended never begins again.
  if (!base) {
    const ended = { ...change, payload: { ...newest, ...payload } };
    return newest?.status === 'running' ? enqueueFirst(ended, userId) : undefined;
  }
  // Whoever has deleted it in the same moment did not know of the change. The outbox knows what is to come back.
  if (newest === null && !isLate) return enqueueFirst(change, userId);
  if (!newest) return undefined;
  const wanted = layOver(newest, base, payload);
  const missing = changedFields(newest, wanted);
  const name = `${entityPath}/${entityId}`;
  const count = missing.some(field => field !== 'updatedAt') ? (losses.get(name) ?? 0) + 1 : 0;
  losses.set(name, count % MOST_LOSSES);
  if (count === 0) return undefined;
  const reason = isLate ? CHANGED_SINCE : count === MOST_LOSSES ? NOT_KEPT : undefined;
  // Nobody decides about the others.
  if (reason && !missing.some(field => isPeoplesField(entityPath, field))) return undefined;
  return enqueueFirst(reason ? { ...change, base: newest, payload: wanted } : change, userId, reason);
}
