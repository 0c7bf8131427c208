// Others go on with a record while a change of it waits. A change is what lies between two versions of the record, field by
// field and item by item, and goes onto whatever they have made of the record meanwhile.
import { isRecord, matchInOrder, mergeLists, type PlanStep } from '@zorvanta/shared-types';
import type { StoredFields } from './recordChange.ts';

export interface MergedChange {
  record: StoredFields;
  /** Fields that both sides have changed, each to something else. They are as the others have left them. */
  contested: string[];
}

/** `base` is what the change was made from. Without one it is new, and nobody else can have had it. */
export function mergeChange(
  newest: StoredFields,
  base: Partial<StoredFields> = {},
  changed: StoredFields,
): MergedChange {
  const record = { ...newest };
  const contested: string[] = [];
  const fields = changedFields(base, changed);
  for (const field of fields.filter(name => name !== 'updatedAt')) {
    const [mine, theirs] = [changed[field], newest[field]];
    const merged = DECISION.includes(field)
      ? mergeDecisions(field, { base, changed, newest })
      : mergeValues(base[field], mine, theirs, SETS.has(field));
    if (merged === CONTESTED) contested.push(field);
    else if (merged === undefined) delete record[field];
    else record[field] = merged;
  }
  if (fields.includes('updatedAt')) {
    const theirs = Number(newest.updatedAt) || 0;
    // By the time alone a machine knows its own versions, and the clocks of others may be ahead.
    const isNew = changedFields(newest, record).length > 0;
    record.updatedAt = Math.max(Number(changed.updatedAt) || 0, isNew ? theirs + 1 : theirs);
  }
  return { record, contested };
}

/** What the user sees until the others' version has decided: their own. */
export function layOver(
  newest: StoredFields,
  base: Partial<StoredFields> | undefined,
  changed: StoredFields,
): StoredFields {
  const { record, contested } = mergeChange(newest, base, changed);
  for (const field of contested) record[field] = changed[field];
  return record;
}

export function changedFields(base: Partial<StoredFields> = {}, changed: StoredFields): string[] {
  const fields = new Set([...Object.keys(base), ...Object.keys(changed)]);
  const different = [...fields].filter(field => !isSame(base[field], changed[field]));
  return [...new Set(different.flatMap(fieldsWith))];
}

/** Whoever decides once more has decided anew, though the status may be what it was. Only the times tell. */
const DECISION: readonly string[] = ['status', 'resolvedAt', 'dismissedAt'];

/** All that changes together with the field. */
export const fieldsWith = (field: string): readonly string[] =>
  DECISION.includes(field) ? DECISION : [field];

function mergeDecisions(
  field: string,
  { base, changed, newest }: { base: Partial<StoredFields>; changed: StoredFields; newest: StoredFields },
): unknown {
  if (DECISION.every(part => isSame(base[part], newest[part]))) return changed[field];
  return isSame(changed.status, newest.status) ? newest[field] : CONTESTED;
}

const CONTESTED = Symbol('contested');

/** Ids in no order: whoever adds one never means to take another away. */
const SETS: ReadonlySet<string> = new Set(['labels']);

function mergeValues(before: unknown, mine: unknown, theirs: unknown, isSet = false): unknown {
  if (isSame(before, mine)) return theirs;
  if (isSame(mine, theirs)) return theirs;
  const versions = [before, mine, theirs].map(value => value ?? undefined);
  if (versions.every(value => Array.isArray(value) || value === undefined)) {
    const [base = [], own = [], other = []] = versions as (unknown[] | undefined)[];
    return mergeItems({ base, mine: own, theirs: other }, isSet);
  }
  if (isSame(before, theirs)) return mine;
  if (isRecord(mine) && isRecord(theirs) && isRecord(before ?? {})) {
    return mergeParts((before ?? {}) as Parts, mine, theirs);
  }
  return CONTESTED;
}

type Parts = Record<string, unknown>;

function mergeParts(before: Parts, mine: Parts, theirs: Parts): unknown {
  const merged = { ...theirs };
  for (const name of new Set([...Object.keys(before), ...Object.keys(mine)])) {
    const value = mergeValues(before[name], mine[name], theirs[name]);
    if (value === CONTESTED) return CONTESTED;
    if (value === undefined) delete merged[name];
    else merged[name] = value;
  }
  return merged;
}

interface Lists {
  base: unknown[];
  mine: unknown[];
  theirs: unknown[];
}

function mergeItems(lists: Lists, isSet: boolean): unknown {
  const { base, mine, theirs } = lists;
  if (isSet) {
    const added = mine.filter(item => !base.includes(item) && !theirs.includes(item));
    return [...theirs.filter(item => mine.includes(item) || !base.includes(item)), ...added];
  }
  if ([base, mine, theirs].every(haveIds)) return mergeById(lists as unknown as Record<keyof Lists, Named[]>);
  const merged = mergeLists(lists, contentOf, (old, own, other) => (isSame(old, own) ? other : own));
  return merged ?? mergeByPlace(lists) ?? CONTESTED;
}

/**
 * The list from which a change was made, with as much of the change as others have in theirs, in whatever order: it has arrived,
 * and they have gone on from it. Only for what was sent: two people may also add the same without knowing of each other.
 * `wanted` is what the user has made of the list since.
 */
export function withArrived(before: unknown, sent: unknown, theirs: unknown, wanted = sent): unknown {
  const lists = [before ?? [], sent ?? [], theirs ?? [], wanted ?? []];
  // What is as it was tells that nothing has arrived.
  if (!lists.every(Array.isArray) || contentOf(before) === contentOf(theirs)) return before;
  const [base, changed, others, latest] = lists.map(counted) as [Counted[], Counted[], Counted[], Counted[]];
  const own = inOrderOf(others, base, changed);
  const stayed = matchInOrder(base.map(keyOf), own.map(keyOf));
  const known: Counted[] = [];
  let [b, o] = [0, 0];
  for (const place of [...stayed.keys(), base.length]) {
    const end = stayed.get(place) ?? own.length;
    const added = own.slice(o, end);
    const isThere = (item: Counted) => has(base, item) || has(others, item);
    const missing = added.findIndex(item => !isThere(item));
    // What stood there is gone because of this change where its new wording is there, or where the user puts it back by now.
    // Otherwise others may have reworded it, too.
    const isGone = (item: Counted) =>
      !has(others, item) && (added.length > 0 ? missing < 0 : has(latest, item));
    const left = base.slice(b, place).filter(item => !has(own, item) && !isGone(item));
    const arrived = added.filter(isThere).toSpliced(Math.max(missing, 0), 0, ...left);
    known.push(...arrived, ...base.slice(place, place + 1));
    [b, o] = [place + 1, end + 1];
  }
  return known.map(({ item }) => item);
}

/** `changed`, with what was there before in its old order unless others have it in the new one. */
function inOrderOf(others: Counted[], base: Counted[], changed: Counted[]): Counted[] {
  const before = base.filter(item => has(changed, item));
  const after = changed.filter(item => has(base, item));
  const shared = (items: Counted[]) => matchInOrder(items.map(keyOf), others.map(keyOf)).size;
  if (shared(after) > shared(before)) return changed;
  const old = before.values();
  return changed.map(item => (has(base, item) ? old.next().value! : item));
}

/** The third of several that read the same is there when a list has three of them. */
interface Counted {
  item: unknown;
  key: string;
  count: number;
}

function counted(items: unknown[]): Counted[] {
  const counts = new Map<string, number>();
  return items.map(item => {
    const key = contentOf(item);
    const count = (counts.get(key) ?? 0) + 1;
    counts.set(key, count);
    return { item, key, count };
  });
}

const keyOf = ({ key }: Counted): string => key;

const has = (list: readonly Counted[], { key, count }: Counted): boolean =>
  list.some(item => item.key === key && item.count === count);

/** Neighbours that were both reworded, each by somebody else. */
function mergeByPlace({ base, mine, theirs }: Lists): unknown[] | undefined {
  if (mine.length !== base.length || theirs.length !== base.length) return undefined;
  const merged = base.map((item, place) => {
    const [before, own, other] = [item, mine[place], theirs[place]].map(contentOf);
    if (own === before || own === other) return theirs[place];
    return other === before ? mine[place] : CONTESTED;
  });
  return merged.includes(CONTESTED) ? undefined : merged;
}

type Named = Parts & { id: string };

const haveIds = (items: unknown[]): boolean =>
  items.every(item => isRecord(item) && typeof item.id === 'string') &&
  new Set((items as Named[]).map(({ id }) => id)).size === items.length;

function mergeById({ base, mine, theirs }: Record<keyof Lists, Named[]>): Named[] {
  const [before, own] = [base, mine].map(items => new Map(items.map(item => [item.id, item])));
  const known = new Set(theirs.map(({ id }) => id));
  const merged = theirs.flatMap(item => {
    const [old, changed] = [before!.get(item.id), own!.get(item.id)];
    if (!changed) return old && isSame(old, item) ? [] : item;
    const whole = mergeValues(old, changed, item);
    // Agents write such lists. Where two have learned different things of one item, either will do.
    return whole === CONTESTED ? item : (whole as Named);
  });
  return [...merged, ...mine.filter(({ id }) => !known.has(id) && !before!.has(id))];
}

export const isSame = (one: unknown, other: unknown): boolean =>
  Object.is(one, other) || textOf(one) === textOf(other);

/** Fields come back from the service in any order, and empty ones as null or not at all. */
const textOf = (value: unknown, isLeftOut = (_field: string) => false): string =>
  JSON.stringify(value, (field, part) => {
    if (isLeftOut(field) || part === null) return undefined;
    if (typeof part !== 'object' || Array.isArray(part)) return part;
    return Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)));
  }) ?? '';

const LEARNED: keyof NonNullable<PlanStep['criteria']>[number] = 'grounding';

/** Runs write into the steps of a plan what they have learned, and that is no change of the plan. */
export const contentOf = (value: unknown): string => textOf(value, field => field === LEARNED);
