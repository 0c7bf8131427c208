// Pictures and videos lie in folders that are named after identifiers of the page.
import { readdir, rm, rmdir, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { whenFree } from './busyFiles.ts';
import { replaceFile, UNFINISHED } from './sealedFile.ts';
import { followLinks } from './storedFiles.ts';

/** However full a store is, its clean-up leaves alone what was stored or used this shortly before. */
const JUST_USED_MS = 60_000;

export interface StoredFile {
  path: string;
  sizeBytes: number;
  modifiedMs: number;
}

/** Changes run one after the other, so that none removes a folder in which another is about to write. */
export class StoredTree {
  readonly root: string;
  #lastTurn: Promise<unknown> = Promise.resolve();

  constructor(root: string) {
    this.root = resolve(root);
  }

  /** The path that belongs to these identifiers. It never leads out of the tree. */
  locate(identifiers: string[], ending = ''): string {
    const place = join(...identifiers.map(identifier => nameOnDisk(identifier))) + ending;
    const path = join(this.root, place);
    if (followLinks(path) === join(followLinks(this.root), place)) return path;
    throw new Error(`Not in this store: ${path}`);
  }

  inTurn<R>(work: () => Promise<R>): Promise<R> {
    const turn = this.#lastTurn.then(work);
    this.#lastTurn = turn.catch(() => {});
    return turn;
  }

  /** Whatever cannot be read, or goes in the meantime, is left out. */
  files(): Promise<StoredFile[]> {
    return filesBelow(this.root);
  }

  /** For the start: removes what a killed process had begun to write. It would take up space forever. */
  async removeUnfinished(): Promise<void> {
    for (const { path } of await this.files()) {
      if (path.endsWith(UNFINISHED)) await this.inTurn(() => this.remove(path));
    }
  }

  /** For a clean-up that began at this time. False when one of the files, which belong together, is still in use. */
  removeUnlessUsed(paths: string[], cleanupStart: number): Promise<boolean> {
    return this.inTurn(async () => {
      const files = await Promise.all(paths.map(describeFile));
      if (files.some(file => file && file.modifiedMs > cleanupStart - JUST_USED_MS)) return false;
      for (const path of paths) await this.remove(path);
      return true;
    });
  }

  // ---- To be called in a turn

  async write(path: string, content: Parameters<typeof replaceFile>[1]): Promise<void> {
    try {
      await replaceFile(path, content);
    } catch (error) {
      // Half a video would keep a full disk full.
      await whenFree(() => rm(path + UNFINISHED, { force: true }));
      throw error;
    }
  }

  /** Removes a file, or a folder with everything in it, and the folders that are empty then. */
  async remove(path: string): Promise<void> {
    await whenFree(() => rm(path, { recursive: true, force: true }));
    try {
      for (let folder = dirname(path); folder !== this.root; folder = dirname(folder)) await rmdir(folder);
    } catch {
      // The first folder that still holds something.
    }
  }
}

/** Windows takes a colon for the start of a hidden part of the file, and refuses the other characters. */
export function nameOnDisk(identifier: string, platform: string = process.platform): string {
  if (typeof identifier !== 'string' || /^\.{0,2}$|[/\\]/.test(identifier)) {
    throw new Error(`Not a usable identifier: ${identifier}`);
  }
  if (platform !== 'win32') return identifier;
  return identifier.replace(/[<>:"|?*%]/g, character => `%${character.charCodeAt(0).toString(16)}`);
}

async function filesBelow(folder: string): Promise<StoredFile[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const own = entries.filter(entry => entry.isFile()).map(({ name }) => describeFile(join(folder, name)));
  const found = [(await Promise.all(own)).filter(file => file !== undefined)];
  // One folder at a time, so that requests of the page need not wait behind thousands of calls.
  for (const entry of entries) {
    if (entry.isDirectory()) found.push(await filesBelow(join(folder, entry.name)));
  }
  return found.flat();
}

async function describeFile(path: string): Promise<StoredFile | undefined> {
  try {
    const { size, mtimeMs } = await stat(path);
    return { path, sizeBytes: size, modifiedMs: mtimeMs };
  } catch {
    return undefined;
  }
}
