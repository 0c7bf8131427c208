// Paths come from pages and agents. These functions tell where such a path really leads.
import { realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

/** The absolute path without links. What does not exist yet keeps its name, below its real folder. */
export function followLinks(path: string): string {
  try {
    // The native call also gives each name in the spelling that the disk has.
    return realpathSync.native(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(followLinks(parent), basename(path));
  }
}

/**
 * Whether a store that keeps its files side by side in this folder may hand out the path. Names that begin with a dot
 * are the store's own records.
 */
export function isStoredFile(folder: string, path: string): boolean {
  const file = resolve(path);
  return (
    dirname(file) === folder &&
    !basename(file).startsWith('.') &&
    dirname(followLinks(file)) === followLinks(folder)
  );
}
