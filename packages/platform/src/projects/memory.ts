import { type MemoryCategory, newId, type ProjectMemoryItem } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getPlatform } from '../services/platformServices.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { loadRecords, showingFailure } from '../state/projectRecords.ts';
import { dropFromProject, type PerProject, putInProject } from '../state/recordLists.ts';

/** What each project's agents remember. */
export const memoryAtom = persistedAtom<PerProject<ProjectMemoryItem[]>>('cache:memory', {});
/** True only while there is nothing to show yet. */
export const memoryLoadingAtom = atom(false);
export const memoryErrorAtom = atom<string | null>(null);

export const listMemory = (projectId: string): Promise<ProjectMemoryItem[]> =>
  getPlatform().data.memory.list({ projectId });

export const loadMemoryAction = atom(null, (get, set, projectId: string) =>
  loadRecords(
    { get, set },
    { lists: memoryAtom, isLoading: memoryLoadingAtom, error: memoryErrorAtom },
    projectId,
    'Failed to load memory',
    () => listMemory(projectId),
  ),
);

/** Stores an item as it is, new or changed. */
export const saveMemoryAction = atom(null, async (_get, set, item: ProjectMemoryItem) => {
  await showingFailure(set, memoryErrorAtom, 'Failed to update memory', () =>
    getPlatform().data.memory.upsert(item),
  );
  set(memoryAtom, lists => putInProject(lists, item));
});

export interface NewMemory {
  projectId: string;
  text: string;
  /** The user when absent. */
  source?: ProjectMemoryItem['source'];
  category?: MemoryCategory;
}

/** A text that is remembered already is renewed instead of doubled. */
export const addMemoryAction = atom(
  null,
  (_get, set, { projectId, text, source = 'user', category }: NewMemory): Promise<ProjectMemoryItem> =>
    showingFailure(set, memoryErrorAtom, 'Failed to add memory', () =>
      // Two agents that learn the same at once would both find nothing and store it twice.
      navigator.locks.request(`zorvanta:memory:${projectId}`, async () => {
        const known = await listMemory(projectId);
        const same = known.find(item => item.text.trim() === text.trim());
        const now = Date.now();
        const item: ProjectMemoryItem = {
          ...(same ?? { id: newId('mem'), projectId, text, createdAt: now }),
          source,
          ...(category && { category }),
          updatedAt: now,
        };
        await set(saveMemoryAction, item);
        return item;
      }),
    ),
);

export interface MemoryChange {
  item: ProjectMemoryItem;
  text: string;
  /** Stays when absent; null removes it. */
  category?: MemoryCategory | null;
}

export const updateMemoryAction = atom(
  null,
  (_get, set, { item: { category: before, ...item }, text, category = before }: MemoryChange) =>
    set(saveMemoryAction, { ...item, text, ...(category && { category }), updatedAt: Date.now() }),
);

export interface MemoryRef {
  projectId: string;
  memoryId: string;
}

export const deleteMemoryAction = atom(null, async (_get, set, { projectId, memoryId }: MemoryRef) => {
  await showingFailure(set, memoryErrorAtom, 'Failed to delete memory', () =>
    getPlatform().data.memory.delete(memoryId),
  );
  set(memoryAtom, lists => dropFromProject(lists, projectId, memoryId));
});
