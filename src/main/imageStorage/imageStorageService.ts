/*
 * Keeps pictures as files in a folder tree sorted by project, with a memory cache in front, and
 * deletes the oldest ones when their total size passes a configured limit. A picture's reference
 * is checked and turned into a path, which serves both as its place on disk and as its key in the
 * cache. Saving, reading and deleting on request run in turns of the stored tree. Statistics and
 * cleanup list the files on disk instead, so pictures that were never cached count too.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import type { StoredImageRef } from '@zorvanta/engine-core';
import type { ImageCleanupResult, ImageStorageStats, ProjectImageStats } from '@zorvanta/shared/records';
import { type StoredFile, StoredTree } from '../storedTree.ts';
import { ImageCache } from './imageCache.ts';
import { ImageSettings } from './imageSettings.ts';

/** Whatever the format: the pages that show the pictures look at the bytes. */
const ENDING = '.png';

/** Keeps the screenshots of chat messages and of issues. */
export class ImageStorageService {
  readonly settings: ImageSettings;
  readonly #tree: StoredTree;
  readonly #cache = new ImageCache();

  constructor({ folder }: { /** The user's data folder. */ folder: string }) {
    this.#tree = new StoredTree(join(folder, 'images', 'projects'));
    this.settings = new ImageSettings(join(folder, 'images', 'image-storage-settings.json'));
  }

  /** To be called once, when the window is open. */
  async initialize(): Promise<void> {
    // A failure in here is logged and goes no further, so the caller's start continues. If
    // removing unfinished files fails, the cleanup is skipped as well.
    try {
      await this.#tree.removeUnfinished();
      if ((await this.settings.read()).autoCleanupEnabled) await this.runCleanup();
    } catch (error) {
      console.error('[ImageStorage] Failed to run startup cleanup:', error);
    }
  }

  // ---- Pictures. The cache changes in the same turn as the disk, so that it never holds an older picture.

  async save(image: StoredImageRef, bytes: Buffer): Promise<void> {
    const path = this.#pathOf(image);
    await this.#tree.inTurn(async () => {
      // The disk comes first: when the write throws, the cache is left alone and does not offer a
      // picture that was never stored.
      await this.#tree.write(path, bytes);
      this.#cache.set(path, bytes);
    });
  }

  async get(image: StoredImageRef): Promise<Buffer | null> {
    const path = this.#pathOf(image);
    return this.#tree.inTurn(async () => {
      const cached = this.#cache.get(path);
      if (cached) return cached;
      try {
        const bytes = await readFile(path);
        this.#cache.set(path, bytes);
        return bytes;
      } catch (error) {
        // A picture that does not exist is a normal answer and stays out of the log. Other
        // failures are logged but also give null, so callers cannot tell the two apart.
        const missing = (error as NodeJS.ErrnoException).code === 'ENOENT';
        if (!missing) console.error('[ImageStorage] Failed to read image:', error);
        return null;
      }
    });
  }

  async exists(image: StoredImageRef): Promise<boolean> {
    const path = this.#pathOf(image);
    // Asks the disk and not the cache, in a turn of its own, so it does not look in the middle of
    // a save or a deletion.
    return this.#tree.inTurn(async () => existsSync(path));
  }

  async delete(image: StoredImageRef): Promise<void> {
    await this.#remove(this.#pathOf(image));
  }

  async deleteSession(projectId: string, sessionId: string): Promise<void> {
    // Without the ending this is the folder of the session, so its message pictures go together.
    // Pictures of issues lie beside 'messages' and stay.
    await this.#remove(this.#tree.locate([projectId, 'messages', sessionId]));
  }

  async clearProject(projectId: string): Promise<void> {
    await this.#remove(this.#tree.locate([projectId]));
  }

  #remove(path: string): Promise<void> {
    return this.#tree.inTurn(async () => {
      // The path may be one picture or a whole folder, so both the exact key and the keys below it
      // are dropped. The separator matters: without it, deleting session "s1" would also drop the
      // cached pictures of "s10".
      this.#cache.delete(path);
      this.#cache.deleteByPrefix(path + sep);
      await this.#tree.remove(path);
    });
  }

  #pathOf(image: StoredImageRef): string {
    return this.#tree.locate(identifiersOf(image), ENDING);
  }

  // ---- Space

  async getStats(): Promise<ImageStorageStats> {
    const projects = new Map<string, ProjectImageStats>();
    for (const { path, sizeBytes } of await this.#images()) {
      // For example, p1/messages/s1/m1.png gives "p1" and "messages", and p1/issues/i1.png gives
      // "p1" and "issues".
      const [projectId, kind] = relative(this.#tree.root, path).split(sep);
      const project = projects.get(projectId) ?? {
        projectId,
        messageImageCount: 0,
        issueImageCount: 0,
        totalSizeBytes: 0,
      };
      if (kind === 'messages') project.messageImageCount++;
      else project.issueImageCount++;
      project.totalSizeBytes += sizeBytes;
      projects.set(projectId, project);
    }
    const totalSizeBytes = sum([...projects.values()].map(project => project.totalSizeBytes));
    const { limitBytes } = await this.settings.readOrDefault();
    return { totalSizeBytes, limitBytes, projects: [...projects.values()] };
  }

  /** Deletes the oldest pictures until the others fit into the limit. */
  async runCleanup(): Promise<ImageCleanupResult> {
    const start = Date.now();
    const { limitBytes } = await this.settings.read();
    const images = await this.#images();
    // With a limit of 100 and pictures of 50, 40 and 30 bytes, oldest first, the overage is 20.
    // Deleting the first frees 50, which is enough, and the other two stay.
    const overage = sum(images.map(image => image.sizeBytes)) - limitBytes;
    const result = { deletedCount: 0, freedBytes: 0 };
    if (overage <= 0) return result;

    console.log(`[ImageStorage] Over limit by ${toMegabytes(overage)} MB, running cleanup...`);
    images.sort((one, other) => one.modifiedMs - other.modifiedMs);
    for (const { path, sizeBytes } of images) {
      if (result.freedBytes >= overage) break;
      try {
        // A picture that is not removed adds nothing to the freed bytes, so the loop makes up for
        // it with the next younger one.
        if (!(await this.#tree.removeUnlessUsed([path], start))) continue;
        this.#cache.delete(path);
        result.deletedCount++;
        result.freedBytes += sizeBytes;
      } catch (error) {
        console.error('[ImageStorage] Failed to delete file during cleanup:', error);
      }
    }
    const { deletedCount, freedBytes } = result;
    console.log(
      `[ImageStorage] Cleanup complete: deleted ${deletedCount} files, freed ${toMegabytes(freedBytes)} MB`,
    );
    return result;
  }

  async #images(): Promise<StoredFile[]> {
    // Files with another ending neither count towards the limit nor get deleted by the cleanup.
    return (await this.#tree.files()).filter(file => file.path.endsWith(ENDING));
  }
}

/** Requests come from the page, so that the type of an image is only a promise. */
function identifiersOf(image: StoredImageRef): string[] {
  switch (image.type) {
    case 'message':
      // An empty id is refused like a missing one, before a path is built from it.
      if (!image.sessionId || !image.messageId) {
        throw new Error('sessionId and messageId required for message images');
      }
      return [image.projectId, 'messages', image.sessionId, image.messageId];
    case 'issue':
      if (!image.issueId) throw new Error('issueId required for issue images');
      return [image.projectId, 'issues', image.issueId];
    default:
      throw new Error(`Unknown image type: ${(image as StoredImageRef).type}`);
  }
}

function sum(numbers: number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

function toMegabytes(bytes: number): number {
  // Rounds to whole megabytes for the log, so an overage of 400,000 bytes reads as 0 MB.
  return Math.round(bytes / 1024 ** 2);
}
