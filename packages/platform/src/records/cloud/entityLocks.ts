import type { SyncOutboxEntry } from './syncQueue.ts';

/**
 * Two changes of one record must reach the web service in the order in which they were made, whichever window or
 * drain sends them. Pages outside secure contexts have no locks and go without.
 */
export function holdingEntities<T>(
  entities: Pick<SyncOutboxEntry, 'entityPath' | 'entityId'>[],
  work: () => Promise<T>,
): Promise<T> {
  const names = entities.map(({ entityPath, entityId }) => `zorvanta-sync:${entityPath}/${entityId}`);
  // Everyone takes them in the same order, so nobody waits for somebody who waits for him.
  return navigator.locks ? holding([...new Set(names)].sort(), work) : work();
}

async function holding<T>([name, ...others]: string[], work: () => Promise<T>): Promise<T> {
  return name === undefined ? work() : navigator.locks.request(name, () => holding(others, work));
}
