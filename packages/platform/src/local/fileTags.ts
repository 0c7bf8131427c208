import type { ChatAttachment, ProjectFileRecord } from '@zorvanta/shared-types';

/** Names one of the project's files in a message or a plan step: `{{photo.png}}`. */
const FILE_TAG = /\{\{([^{}]+)\}\}/g;

export function extractFileTags(text: string | undefined): string[] {
  return [...(text ?? '').matchAll(FILE_TAG)].map(tag => tag[1]!.trim()).filter(name => name !== '');
}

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
