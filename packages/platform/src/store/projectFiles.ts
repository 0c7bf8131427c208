import type { ProjectFileRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { persistedAtom } from './persistedAtom.ts';
import type { PerProject } from './recordLists.ts';

/** The files of each project, as last loaded. */
export const projectFilesAtom = persistedAtom<PerProject<ProjectFileRecord[]>>('cache:projectFiles', {});
export const projectFilesLoadingAtom = atom<PerProject<boolean>>({});
