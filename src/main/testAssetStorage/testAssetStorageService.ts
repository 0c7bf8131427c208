// Runs and readers of documents look for the files of plans here, and plans that are deleted take theirs along. Nothing
// in the application copies files here by now: what is attached to a chat stays where it is when a plan takes it over.
import { randomUUID } from 'node:crypto';
import { access, copyFile, mkdir, rm, stat } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { whenFree } from '../busyFiles.ts';
import { isStoredFile } from '../storedFiles.ts';

export interface TestAssetRef {
  /** The copy's name in the store's folder. */
  storedPath: string;
  originalName: string;
}

/** Keeps copies of the files that test steps use, so that a plan still runs when the user's own file is gone. */
export class TestAssetStorageService {
  readonly folder: string;
  /** The copies made since the start, by what they are copies of. */
  readonly #copies = new Map<string, TestAssetRef>();

  constructor({ folder }: { /** The user's data folder. */ folder: string }) {
    this.folder = resolve(folder, 'test-assets');
  }

  async copyFile(sourcePath: string): Promise<TestAssetRef> {
    const { size, mtimeMs } = await stat(sourcePath);
    // A file that was edited since is another file.
    const source = JSON.stringify([sourcePath, size, mtimeMs]);
    const earlier = this.#copies.get(source);
    if (earlier && (await this.exists(earlier.storedPath))) {
      console.log(`[TestAssetStorage] Cache hit for ${sourcePath} -> ${earlier.storedPath}`);
      return earlier;
    }
    const originalName = basename(sourcePath);
    const copy = { storedPath: `${randomUUID()}-${originalName}`, originalName };
    const destination = join(this.folder, copy.storedPath);
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    await copyFile(sourcePath, destination);
    console.log(`[TestAssetStorage] Copied ${sourcePath} -> ${destination}`);
    this.#copies.set(source, copy);
    return copy;
  }

  /** Fails when the file is not here: then the caller can still look in other stores. */
  async getAbsolutePath(storedPath: string): Promise<string> {
    const path = this.#locate(storedPath);
    await access(path);
    return path;
  }

  async exists(storedPath: string): Promise<boolean> {
    const path = this.#locate(storedPath);
    return access(path).then(
      () => true,
      () => false,
    );
  }

  async delete(storedPath: string): Promise<void> {
    if (!(await this.exists(storedPath))) return;
    const path = this.#locate(storedPath);
    await whenFree(() => rm(path));
    console.log(`[TestAssetStorage] Deleted ${path}`);
  }

  /** One path that cannot be deleted does not keep the others; it is reported after them. */
  async deleteMultiple(storedPaths: string[]): Promise<void> {
    const results = await Promise.allSettled(storedPaths.map(path => this.delete(path)));
    const failure = results.find(result => result.status === 'rejected');
    if (failure) throw failure.reason;
  }

  #locate(storedPath: string): string {
    const path = resolve(this.folder, storedPath);
    if (basename(path) === storedPath && isStoredFile(this.folder, path)) return path;
    throw new Error(`Not a stored test asset: ${storedPath}`);
  }
}
