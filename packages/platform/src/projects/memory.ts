import { type MemoryCategory, newId, type ProjectMemoryItem } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import type { ListOptions } from '../records/entityRepositories.ts';
import { getPlatform } from '../services/platformServices.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { loadRecords, showingFailure } from '../state/projectRecords.ts';
import { dropFromProject, type PerProject, putInProject } from '../state/recordLists.ts';
import { idEverywhere } from './idEverywhere.ts';
import { noteWritten } from './written.ts';

/** What each project's agents remember. */
export const memoryAtom = persistedAtom<PerProject<ProjectMemoryItem[]>>('cache:memory', {});
/** True only while there is nothing to show yet. */
export const memoryLoadingAtom = atom(false);
export const memoryErrorAtom = atom<string | null>(null);

export const listMemory = (projectId: string, options?: ListOptions): Promise<ProjectMemoryItem[]> =>
  getPlatform().data.memory.list({ projectId }, options);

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

interface MemoryEdit {
  item: ProjectMemoryItem;
  edit: (stored: ProjectMemoryItem) => ProjectMemoryItem;
}

/** Users and agents write to the same items, so each changes what is stored by now. One that is gone comes back. */
const changeMemoryAction = atom(
  null,
  async (_get, set, { item, edit }: MemoryEdit): Promise<ProjectMemoryItem> => {
    const changed = await showingFailure(set, memoryErrorAtom, 'Failed to update memory', () =>
      getPlatform().data.memory.change(item.id, edit),
    );
    if (changed) set(memoryAtom, lists => putInProject(lists, changed));
    else await set(saveMemoryAction, edit(item));
    return changed ?? edit(item);
  },
);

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
        // Stored twice is better than not at all.
        const known = await listMemory(projectId, { fromHere: true }).catch(() => []);
        const same = known.find(item => item.text.trim() === text.trim());
        const now = Date.now();
        const renew = (item: ProjectMemoryItem): ProjectMemoryItem => ({
          ...item,
          // What the user has said stays the user's word, whoever finds it out again.
          source: item.source === 'user' ? 'user' : source,
          ...(category && { category }),
          updatedAt: now,
        });
        if (source === 'user') await noteWritten(projectId, [text]);
        if (same) return set(changeMemoryAction, { item: same, edit: renew });
        // What the application notes by itself it notes on every machine. The user may have written something else in its place.
        const shared = source === 'system' && (await idEverywhere('mem', projectId, text));
        const id = shared && !known.some(item => item.id === shared) ? shared : newId('mem');
        const item = renew({ id, projectId, text, source, createdAt: now, updatedAt: now });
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

export const updateMemoryAction = atom(null, async (_get, set, { item, text, category }: MemoryChange) => {
  const edit = ({ category: before, ...stored }: ProjectMemoryItem): ProjectMemoryItem => {
    const next = category === undefined ? before : category;
    return { ...stored, text, ...(next && { category: next }), updatedAt: Date.now() };
  };
  if (text !== item.text) await noteWritten(item.projectId, [text]);
  return set(changeMemoryAction, { item, edit });
});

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
