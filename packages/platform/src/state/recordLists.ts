/** The lists of all projects, by project id. A project that was never loaded has none. */
export type PerProject<Value> = Readonly<Record<string, Value | undefined>>;

/** Replaces the record of the same id where it stands, or appends it. */
export function putRecord<T extends { id: string }>(records: readonly T[], record: T): T[] {
  const place = records.findIndex(({ id }) => id === record.id);
  return place < 0 ? [...records, record] : records.with(place, record);
}

const beingSaved = new Set<object>();

/** For records that a list shows before they are stored. */
export async function whileBeingSaved(record: object, save: Promise<unknown>): Promise<void> {
  beingSaved.add(record);
  try {
    await save;
  } finally {
    beingSaved.delete(record);
  }
}

/**
 * The list after it was read anew. It may have been read too early to know what has changed here since `before`, the
 * list of that moment, or what is still being saved. Whatever else it lacks was deleted, here or on another machine.
 */
export function mergeListed<T extends { id: string }>(
  listed: readonly T[],
  before: readonly T[],
  now: readonly T[],
): T[] {
  const shownBefore = new Set(before);
  const shownNow = new Set(now.map(({ id }) => id));
  const deletedSince = new Set(before.map(({ id }) => id).filter(id => !shownNow.has(id)));
  const changedSince = now.filter(record => !shownBefore.has(record) || beingSaved.has(record));
  return changedSince.reduce(
    putRecord,
    listed.filter(({ id }) => !deletedSince.has(id)),
  );
}

export function putInProject<T extends { id: string; projectId: string }>(
  lists: PerProject<T[]>,
  record: T,
): PerProject<T[]> {
  return { ...lists, [record.projectId]: putRecord(lists[record.projectId] ?? [], record) };
}

export function withoutProject<Value>(lists: PerProject<Value>, projectId: string): PerProject<Value> {
  const { [projectId]: _gone, ...others } = lists;
  return others;
}

export function dropFromProject<T extends { id: string }>(
  lists: PerProject<T[]>,
  projectId: string,
  id: string,
): PerProject<T[]> {
  const list = lists[projectId];
  return list?.some(record => record.id === id)
    ? { ...lists, [projectId]: list.filter(record => record.id !== id) }
    : lists;
}
