/*
 * Looks up a record by kind and id in the lists that `appStore` already holds for the screens,
 * without asking a repository.
 */
import type { Atom } from 'jotai';
import { labelsAtom } from '../projects/labels.ts';
import { memoryAtom } from '../projects/memory.ts';
import { projectsAtom } from '../projects/projects.ts';
import { testPlansAtom } from '../projects/testPlans.ts';
import type { ShownRecord } from '../records/index.ts';
import { appStore } from '../state/appStore.ts';
import type { PerProject } from '../state/recordLists.ts';

/** Where people see what they change by hand. The page of an issue reads it anew. */
const LISTS: Partial<Record<string, Atom<PerProject<{ id: string }[]>>>> = {
  'test-plans': testPlansAtom,
  labels: labelsAtom,
  memory: memoryAtom,
};

/**
 * Projects lie in one flat list, the other kinds in a list per project, joined here. A kind
 * without a list, such as `issues`, searches an empty array and gives undefined.
 */
export const shownRecord: ShownRecord = (entityPath, id) => {
  const lists = LISTS[entityPath];
  const projects = entityPath === 'projects' ? appStore.get(projectsAtom) : [];
  const records = lists ? Object.values(appStore.get(lists)).flatMap((list = []) => list) : projects;
  return records.find(record => record.id === id) as ReturnType<ShownRecord>;
};
