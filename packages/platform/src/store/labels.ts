/*
 * Holds each project's labels in a persisted cache, so the last known lists are there at once
 * after a restart, while the loading flag and the error start afresh. The palette offers eight
 * colours for new labels.
 */
import type { LabelRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { persistedAtom } from './persistedAtom.ts';
import type { PerProject } from './recordLists.ts';

/** A new label takes the first colour that its project does not use yet. */
export const LABEL_COLOURS = [
  { name: 'Green', colour: '#4ade80' },
  { name: 'Blue', colour: '#60a5fa' },
  { name: 'Purple', colour: '#a78bfa' },
  { name: 'Amber', colour: '#fbbf24' },
  { name: 'Red', colour: '#f87171' },
  { name: 'Cyan', colour: '#22d3ee' },
  { name: 'Pink', colour: '#f472b6' },
  { name: 'Slate', colour: '#94a3b8' },
] as const;

export const labelsAtom = persistedAtom<PerProject<LabelRecord[]>>('cache:labels', {});
export const labelsLoadingAtom = atom(false);
export const labelsErrorAtom = atom<string | null>(null);
