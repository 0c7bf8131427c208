import {
  type ChatAttachment,
  extractFileTags,
  FILE_TAG,
  type FileAsset,
  isProjectFileAsset,
  type PlanStep,
  type ProjectFileRecord,
} from '@zorvanta/shared-types';

type NamedFile = Pick<ProjectFileRecord, 'id' | 'name'>;

/** Names are compared without regard to letter case. Without any files nothing counts as unresolved. */
export function resolveFileTags<File extends NamedFile>(
  text: string | undefined,
  files: readonly File[],
): { resolved: File[]; unresolved: string[] } {
  if (files.length === 0) return { resolved: [], unresolved: [] };
  const byName = new Map(files.map(file => [file.name.toLowerCase(), file]));
  const resolved = new Map<string, File>();
  const unresolved = new Map<string, string>();
  for (const name of extractFileTags(text)) {
    const key = name.toLowerCase();
    const file = byName.get(key);
    if (file) resolved.set(file.id, file);
    else if (!unresolved.has(key)) unresolved.set(key, name);
  }
  return { resolved: [...resolved.values()], unresolved: [...unresolved.values()] };
}

export type FileChipSegment =
  | { type: 'text'; text: string }
  /** `sizeBytes` is known for the project's own files. */
  | { type: 'chip'; name: string; sizeBytes?: number };

/** Cuts a text at its file tags. A tag that names no known file stays text. */
export function splitFileChips(
  text: string | undefined,
  attachments: readonly Pick<ChatAttachment, 'originalName'>[] = [],
  files: readonly Pick<ProjectFileRecord, 'name' | 'sizeBytes'>[] = [],
): FileChipSegment[] {
  const known = new Map<string, { name: string; sizeBytes?: number }>();
  for (const { originalName: name } of attachments) {
    if (!known.has(name.toLowerCase())) known.set(name.toLowerCase(), { name });
  }
  for (const { name, sizeBytes } of files) known.set(name.toLowerCase(), { name, sizeBytes });

  const whole = text ?? '';
  const segments: FileChipSegment[] = [];
  let end = 0;
  for (const tag of whole.matchAll(FILE_TAG)) {
    const file = known.get(tag[1]!.trim().toLowerCase());
    if (!file) continue;
    if (tag.index > end) segments.push({ type: 'text', text: whole.slice(end, tag.index) });
    segments.push({ type: 'chip', ...file });
    end = tag.index + tag[0].length;
  }
  if (end < whole.length) segments.push({ type: 'text', text: whole.slice(end) });
  return segments;
}

// ---- Files of the project where others come from the user

/** The address changes with the content, so that no old copy is taken for the file. */
export const projectFileUrl = ({ r2Url, version }: ProjectFileRecord): string =>
  `${r2Url}${r2Url.includes('?') ? '&' : '?'}v=${version}`;

const projectFileToFileAsset = (file: ProjectFileRecord): FileAsset => ({
  storedPath: file.id,
  originalName: file.name,
  r2Url: projectFileUrl(file),
});

const MAX_STEP_FILES = 10;

/** Gives each step the files of the project that its text names, and takes away those that it no longer names. */
export function attachProjectFilesToSteps(
  steps: readonly PlanStep[],
  files: readonly ProjectFileRecord[],
): PlanStep[] {
  if (files.length === 0) return [...steps];
  return steps.map(step => {
    const { resolved } = resolveFileTags(step.text, files);
    const own = (step.fileAssets ?? []).filter(asset => !isProjectFileAsset(asset));
    if (resolved.length === 0 && own.length === (step.fileAssets?.length ?? 0)) return step;
    return {
      ...step,
      fileAssets: [...own, ...resolved.map(projectFileToFileAsset)].slice(0, MAX_STEP_FILES),
    };
  });
}

export const unknownFiles = (names: readonly string[]): string =>
  `Unknown file ${names.map(name => `{{${name}}}`).join(', ')} — check Project Files`;

/** Why the files that the steps name cannot all be had, in words for the user. */
export function missingProjectFiles(
  steps: readonly Pick<PlanStep, 'text' | 'fileAssets'>[],
  files: readonly ProjectFileRecord[],
): string | undefined {
  const { unresolved } = resolveFileTags(steps.map(({ text }) => text).join('\n'), files);
  if (unresolved.length > 0) return unknownFiles(unresolved);
  const tooMany = steps.flatMap(({ text, fileAssets = [] }, place) => {
    const own = fileAssets.filter(asset => !isProjectFileAsset(asset)).length;
    return resolveFileTags(text, files)
      .resolved.slice(Math.max(0, MAX_STEP_FILES - own))
      .map(({ name }) => `Step ${place + 1} has too many files — {{${name}}} could not be attached`);
  });
  return tooMany.join('; ') || undefined;
}
