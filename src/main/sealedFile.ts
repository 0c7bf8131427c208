// Small JSON files that must survive a crash, a power cut and two changes at once.
import { mkdir, open, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { whenFree } from './busyFiles.ts';

/** What each file is being used for. Kept by path, so that two objects for the same file take turns as well. */
const turns = new Map<string, Promise<unknown>>();

/** Resolves when everything is written that was asked for until now. */
export const filesWritten = (): Promise<unknown> => Promise.allSettled(turns.values());

/**
 * One record in one file that only the user can read. Operations run one after the other. A damaged file reads as
 * empty, and is kept beside the new one as soon as something is written.
 */
export class JsonFile<T extends object> {
  readonly path: string;
  readonly #empty: () => T;

  constructor(path: string, empty: () => T) {
    this.path = resolve(path);
    this.#empty = empty;
  }

  /** Fails when the file exists but cannot be read at the moment: taking that for "empty" would lose what it holds. */
  read(): Promise<T> {
    return this.#inTurn(async () => (await this.#load()).record);
  }

  /** Writes what `edit` makes of the record. When `edit` throws or alters nothing, the file stays as it is. */
  change(edit: (record: T) => T | Promise<T>): Promise<void> {
    return this.#inTurn(async () => {
      const { record, damaged } = await this.#load();
      const before = toText(record);
      const after = toText(await edit(record));
      if (after === before) return;
      if (damaged) await whenFree(() => rename(this.path, `${this.path}.damaged-${Date.now()}`));
      await replaceFile(this.path, after);
    });
  }

  /** Deletes the file and what was kept beside it, which can hold the same secrets. */
  delete(): Promise<void> {
    return this.#inTurn(async () => {
      const folder = dirname(this.path);
      const name = basename(this.path);
      const files = await readdir(folder).catch(ifMissing([]));
      const own = files.filter(file => file === name || file.startsWith(`${name}.`));
      await Promise.all(own.map(file => whenFree(() => rm(join(folder, file), { force: true }))));
    });
  }

  async #load(): Promise<{ record: T; damaged: boolean }> {
    const text = await readFile(this.path, 'utf8').catch(ifMissing(undefined));
    if (text === undefined) return { record: this.#empty(), damaged: false };
    const record = parseRecord<T>(text);
    return { record: record ?? this.#empty(), damaged: !record };
  }

  async #inTurn<R>(work: () => Promise<R>): Promise<R> {
    const turn = (turns.get(this.path) ?? Promise.resolve()).then(work, work);
    turns.set(this.path, turn);
    try {
      return await turn;
    } finally {
      if (turns.get(this.path) === turn) turns.delete(this.path);
    }
  }
}

/** Ends the name of a file that is being written. One that is still there after a crash is of no use. */
export const UNFINISHED = '.next';

/**
 * Whoever reads the file finds the old content or the new one, never a part, even after a power cut. Only the user
 * can read it. Two calls for the same file must not overlap.
 */
export async function replaceFile(
  path: string,
  content: string | Uint8Array | Iterable<Uint8Array>,
  platform: string = process.platform,
): Promise<void> {
  const folder = dirname(path);
  const next = path + UNFINISHED;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // A process that was killed may have left one, perhaps with other rights.
  await whenFree(() => rm(next, { force: true }), platform);
  await writeFile(next, content, { flag: 'wx', mode: 0o600, flush: true });
  await whenFree(() => rename(next, path), platform);
  // The new name itself must reach the disk too; Windows has no such call for folders.
  if (platform !== 'win32') await flushFolder(folder);
}

async function flushFolder(folder: string): Promise<void> {
  const handle = await open(folder);
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}

function parseRecord<T extends object>(text: string): T | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as T) : undefined;
  } catch {
    return undefined;
  }
}

function toText(record: object): string {
  return JSON.stringify(record, null, 2);
}

function ifMissing<R>(answer: R): (error: NodeJS.ErrnoException) => R {
  return error => {
    if (error.code === 'ENOENT') return answer;
    throw error;
  };
}
