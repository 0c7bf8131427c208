import type { Getter, PrimitiveAtom, SetStateAction, Setter, WritableAtom } from 'jotai';
import { failureText } from './failureText.ts';
import { mergeListed, type PerProject } from './recordLists.ts';

/**
 * What the screens know of one kind of records. Nothing here reads `isLoading` and `error`: a page that reads records hears
 * of both from its own call, and an agent from the failure.
 */
export interface RecordShelf<T> {
  lists: WritableAtom<PerProject<T[]>, [SetStateAction<PerProject<T[]>>], void>;
  /** True only while there is nothing to show yet. */
  isLoading: PrimitiveAtom<boolean>;
  error: PrimitiveAtom<string | null>;
}

/** A failure is shown, and goes on to the caller: nobody must take a lost change for a stored one. */
export async function showingFailure<T>(
  set: Setter,
  error: PrimitiveAtom<string | null>,
  fallback: string,
  work: () => Promise<T>,
): Promise<T> {
  set(error, null);
  try {
    return await work();
  } catch (cause) {
    set(error, failureText(cause, fallback));
    throw cause;
  }
}

/** What changes while the list is being read stays as it was changed. */
export async function loadRecords<T extends { id: string }>(
  { get, set }: { get: Getter; set: Setter },
  { lists, isLoading, error }: RecordShelf<T>,
  projectId: string,
  fallback: string,
  list: () => Promise<T[]>,
): Promise<void> {
  if (!projectId) return;
  const before = get(lists)[projectId] ?? [];
  if (before.length === 0) set(isLoading, true);
  try {
    const listed = await showingFailure(set, error, fallback, list);
    set(lists, all => ({ ...all, [projectId]: mergeListed(listed, before, all[projectId] ?? []) }));
  } finally {
    set(isLoading, false);
  }
}
