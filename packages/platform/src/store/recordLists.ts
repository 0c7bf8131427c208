/** The lists of all projects, by project id. A project that was never loaded has none. */
export type PerProject<Value> = Readonly<Record<string, Value | undefined>>;

/** Replaces the record of the same id where it stands, or appends it. */
export function putRecord<T extends { id: string }>(records: readonly T[], record: T): T[] {
  const place = records.findIndex(({ id }) => id === record.id);
  return place < 0 ? [...records, record] : records.with(place, record);
}

export function putInProject<T extends { id: string; projectId: string }>(
  lists: PerProject<T[]>,
  record: T,
): PerProject<T[]> {
  return { ...lists, [record.projectId]: putRecord(lists[record.projectId] ?? [], record) };
}

export function dropFromProject<T extends { id: string }>(
  lists: PerProject<T[]>,
  projectId: string,
  id: string,
): PerProject<T[]> {
  const list = lists[projectId];
  return list ? { ...lists, [projectId]: list.filter(record => record.id !== id) } : lists;
}
