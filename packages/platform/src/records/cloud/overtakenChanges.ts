// What the service keeps as others have left it, though the user has changed it as well.
import type { StoredFields } from './recordChange.ts';

/**
 * Steps of the user's that have no place any more in the plan as others have changed it, a plan that they deleted, or a
 * test account that has got another password on another machine since.
 */
export interface OvertakenChange {
  entityPath: string;
  /** The record as it was when the user began. Of an account, as it is now. */
  base: StoredFields;
  /** What they have made of it. Null when they have deleted it. */
  changed: StoredFields | null;
  /** The record from now on, when they have changed it. */
  merged?: StoredFields;
}

const listeners = new Set<(change: OvertakenChange) => void | Promise<void>>();

/** The change is forgotten when all listeners are done. Returns a function that removes the listener. */
export function onOvertakenChange(listener: (change: OvertakenChange) => void | Promise<void>): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export async function tellOvertaken(change: OvertakenChange): Promise<void> {
  for (const listener of listeners) await listener(change);
}
