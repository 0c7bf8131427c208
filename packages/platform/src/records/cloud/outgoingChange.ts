import type { ApiClient } from '../../bridge/webClient.ts';
import { wholeRecord } from '../wholeRecords.ts';
import { accountToSend } from './accountChange.ts';
import { readEntity } from './entityRequests.ts';
import { changedFields, fieldsWith, isSame, mergeChange, withArrived } from './mergeChange.ts';
import { tellOvertaken } from './overtakenChanges.ts';
import { hasNewContent, isPeoplesField } from './peoplesFields.ts';
import {
  firstAttempt,
  isLog,
  isNewRecord,
  type OutgoingChange,
  type RecordChange,
  type StoredFields,
} from './recordChange.ts';
import { SAME_MOMENT_MS } from './sentChanges.ts';

/** The record that the web service is to store for a change by now. */
export async function recordToSend(apiClient: ApiClient, change: RecordChange): Promise<OutgoingChange> {
  const { entityPath, payload } = change;
  if (!payload) return {};
  if (isLog(change) && !change.base) return { record: payload };
  if (entityPath === 'credentials') return accountToSend(apiClient, change, payload);
  const newest = await readJustNow(apiClient, change);
  if (newest === undefined) return { record: payload };
  return newest ? ontoNewest(change, payload, newest) : withoutNewest(change, payload);
}

/** Whoever has written while an answer was long on its way no longer looks whether that is still there. */
async function readJustNow(apiClient: ApiClient, { entityPath, entityId }: RecordChange) {
  const read = () => readEntity<StoredFields>(apiClient, entityPath, entityId);
  const asked = Date.now();
  const newest = await read();
  return Date.now() - asked < SAME_MOMENT_MS ? newest : read();
}

/** The record was deleted, if it was ever there. */
function withoutNewest(change: RecordChange, payload: StoredFields): OutgoingChange {
  if (isNewRecord(change) || hasNewContent(change)) return { record: payload };
  // By now steps can differ only in what runs have learned.
  const isDecision = changedFields(change.base, payload).some(
    field => field !== 'steps' && isPeoplesField(change.entityPath, field),
  );
  return isDecision
    ? { left: { payload, base: undefined, reason: 'It was deleted elsewhere meanwhile.' } }
    : {};
}

export async function ontoNewest(
  change: RecordChange,
  payload: StoredFields,
  newest: StoredFields,
): Promise<OutgoingChange> {
  const { entityPath } = change;
  const whole = wholeRecord(entityPath, newest);
  const base = knownBase(change, whole);
  const { record: merged, contested } = mergeChange(whole, base, payload);
  const record = withUnknownValues(merged, whole, newest);
  const isNews = changedFields(newest, record).some(field => field !== 'updatedAt' || contested.length === 0);

  if (entityPath === 'test-plans' && contested.includes('steps')) {
    const began = { ...payload, steps: [], ...change.base };
    await tellOvertaken({ entityPath, base: began, changed: payload, merged });
  }
  const undecided = contested.filter(
    field => isPeoplesField(entityPath, field) && !(entityPath === 'test-plans' && field === 'steps'),
  );
  const own = Object.fromEntries(undecided.flatMap(fieldsWith).map(field => [field, payload[field]]));
  return {
    ...{ record, newest: withoutChange(change, payload, { newest, record }), isStored: !isNews },
    ...(undecided.length > 0 && {
      left: {
        base: merged,
        payload: { ...merged, ...own },
        reason: 'Somebody else has changed it meanwhile.',
      },
    }),
  };
}

/** `newest` without what the user has done: an earlier attempt may have put it there, or somebody else has decided the same. */
function withoutChange(
  change: RecordChange,
  payload: StoredFields,
  { newest, record }: { newest: StoredFields; record: StoredFields },
): StoredFields {
  const base = change.base ?? firstAttempt(change);
  if (!base) return newest;
  const own = changedFields(base, payload).filter(field => {
    // By it everybody knows whose version it is.
    if (field === 'updatedAt') return change.sent?.updatedAt?.includes(newest.updatedAt);
    // Of a decision the first field tells what it is.
    const [first = field, ...others] = fieldsWith(field);
    return (change.sent || others.length > 0) && isSame(record[first], payload[first]);
  });
  return { ...newest, ...Object.fromEntries(own.map(field => [field, base[field]])) };
}

/** What the change was made from. What an earlier attempt has put there is nobody else's, if it has arrived. */
export function knownBase(
  { base, payload, sent }: RecordChange,
  newest: StoredFields,
): Partial<StoredFields> {
  const known = Object.fromEntries(
    Object.entries(sent ?? {}).flatMap(([field, values]) => {
      const isThere = values.some((_, attempt) =>
        fieldsWith(field).every(part => isSame(newest[part], sent?.[part]?.[attempt])),
      );
      if (isThere) return [[field, newest[field]]];
      if (!base || !Array.isArray(newest[field])) return [];
      const follow = (before: unknown, value: unknown) =>
        withArrived(before, value, newest[field], payload?.[field]);
      return [[field, values.reduce(follow, base[field])]];
    }),
  );
  if (base) return { ...base, ...known };
  // Nobody else can have made the record, so that an attempt has.
  if (sent) return { ...firstAttempt({ sent }), ...known };
  // Older versions told of no base. Whoever has changed the record since then knew what they did.
  const isOlder = Number(payload?.updatedAt) < Number(newest.updatedAt);
  const own = Object.keys(payload ?? {}).map(field => [field, newest[field]]);
  return isOlder ? {} : Object.fromEntries(own);
}

/** What this release does not know was mended for its readers, and goes back as it came. */
function withUnknownValues(merged: StoredFields, whole: StoredFields, newest: StoredFields): StoredFields {
  if (whole === newest) return merged;
  const record = { ...newest };
  for (const field of changedFields(whole, merged)) {
    const [value, mended, original] = [merged[field], whole[field], newest[field]];
    if (value === undefined) delete record[field];
    else record[field] = withOriginals(value, mended, original);
  }
  return record;
}

/** The items of a list that nobody has changed. */
function withOriginals(value: unknown, mended: unknown, original: unknown): unknown {
  if (!Array.isArray(value) || !Array.isArray(mended) || !Array.isArray(original)) return value;
  if (mended.length !== original.length) return value;
  return value.map(item => original[mended.indexOf(item)] ?? item);
}

/** Whoever has gone on with a record since it was deleted here would lose their work. */
export async function isDeletionOvertaken(apiClient: ApiClient, change: RecordChange): Promise<boolean> {
  const { entityPath, entityId, base, replaces = [] } = change;
  if (!['test-plans', 'memory', 'credentials'].includes(entityPath)) return false;
  // Nobody knows what the user has seen of it.
  if (!base && replaces.length === 0) return false;
  const newest = await readEntity<StoredFields>(apiClient, entityPath, entityId);
  if (!newest) return false;
  const payload = wholeRecord(entityPath, newest);
  const isGoneOnWith = base
    ? hasNewContent({ ...change, base: knownBase(change, payload) as StoredFields, payload })
    : !replaces.includes(newest.updatedAt);
  if (isGoneOnWith) await tellOvertaken({ entityPath, base: base ?? payload, changed: null });
  return isGoneOnWith;
}
