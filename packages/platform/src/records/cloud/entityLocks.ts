import type { Entity } from './recordChange.ts';

/**
 * Two changes of one record must reach the web service in the order in which they were made, whichever window or
 * drain sends them. Pages outside secure contexts have no locks and go without.
 */
export function holdingEntity<T>(entity: Entity, work: () => Promise<T>): Promise<T> {
  return holding(`zorvanta-sync:${nameOf(entity)}`, work);
}

/** Each change is made from the one before, though the service has not taken that yet. */
export function holdingChanges<T>(entity: Entity, work: () => Promise<T>): Promise<T> {
  return holding(`zorvanta-change:${nameOf(entity)}`, work);
}

const nameOf = ({ entityPath, entityId }: Entity): string => `${entityPath}/${entityId}`;

async function holding<T>(name: string, work: () => Promise<T>): Promise<T> {
  return navigator.locks ? navigator.locks.request(name, work) : work();
}
