// A text names a file of the project by its name in double braces: {{invoice.pdf}}.
import { extractFileTags, type ProjectFileRecord } from '@zorvanta/shared-types';

export type TaggableFile = Pick<ProjectFileRecord, 'id' | 'name'>;

const MAX_MATCHES = 8;

export interface OpenTag {
  /** Where its braces begin. */
  start: number;
  query: string;
}

/** The tag that is being typed at the caret. */
export function openTagBefore(text: string, caret: number): OpenTag | null {
  const before = text.slice(0, caret);
  const start = before.lastIndexOf('{{');
  if (start < 0) return null;
  const name = before.slice(start + 2);
  return /[{}]/.test(name) ? null : { start, query: name.trim() };
}

export function matchingFiles(files: readonly TaggableFile[], query: string): TaggableFile[] {
  const wanted = query.toLowerCase();
  return files.filter(file => file.name.toLowerCase().includes(wanted)).slice(0, MAX_MATCHES);
}

export interface FileTag {
  /** As it was first written. */
  name: string;
  isKnown: boolean;
}

/** Each file that the text names, once. */
export function fileTagsOf(text: string, files: readonly TaggableFile[]): FileTag[] {
  const known = new Set(files.map(file => file.name.toLowerCase()));
  const names = new Map<string, string>();
  for (const name of extractFileTags(text)) {
    const key = name.toLowerCase();
    if (!names.has(key)) names.set(key, name);
  }
  return [...names].map(([key, name]) => ({ name, isKnown: known.has(key) }));
}
