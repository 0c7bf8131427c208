/*
 * Answers small questions about a project's files: which plans name them, how large they are in
 * words, which icon fits and which type to upload them with. Everything here is computed from the
 * arguments alone.
 */
import { extractFileTags, type ProjectFileRecord, type TestPlanRecord } from '@zorvanta/shared-types';

type PlanTexts = Pick<TestPlanRecord, 'title' | 'steps'>;

/** The titles of the plans that name a file in one of their steps, by the file's id. */
export function plansUsingFiles(
  files: readonly Pick<ProjectFileRecord, 'id' | 'name'>[],
  plans: readonly PlanTexts[],
): Map<string, string[]> {
  // The tags are read once per plan, not once per file. Lower case on both sides makes
  // {{Photo.PNG}} match "photo.png", and the set lists a plan once even if several steps name the
  // file.
  const namedFiles = plans.map(plan => ({
    title: plan.title || 'Untitled plan',
    names: new Set(plan.steps.flatMap(step => extractFileTags(step.text)).map(name => name.toLowerCase())),
  }));
  return new Map(
    files.map(({ id, name }) => [
      id,
      namedFiles.filter(plan => plan.names.has(name.toLowerCase())).map(plan => plan.title),
    ]),
  );
}

const KILOBYTE = 1024;
const MEGABYTE = KILOBYTE * KILOBYTE;

export function formatProjectFileSize(bytes: number): string {
  if (bytes < KILOBYTE) return `${bytes} B`;
  if (bytes < MEGABYTE) return `${(bytes / KILOBYTE).toFixed(1)} KB`;
  return `${(bytes / MEGABYTE).toFixed(1)} MB`;
}

export type FileIconKind = 'image' | 'pdf' | 'code' | 'file';

export function fileIconForMime(mimeType: string): FileIconKind {
  if (mimeType.startsWith('image/')) return 'image';
  if (mimeType === 'application/pdf') return 'pdf';
  // The `$` belongs to the `application/` branch alone: any `text/` type counts as code, but
  // "application/json; charset=utf-8" does not.
  const isCode = /^(?:text\/|application\/(?:json|xml|javascript|typescript)$)/.test(mimeType);
  return isCode ? 'code' : 'file';
}

export function uploadMimeType(file: Pick<File, 'type'>): string {
  // Browsers leave `type` empty when they can't tell it.
  return file.type || 'application/octet-stream';
}
