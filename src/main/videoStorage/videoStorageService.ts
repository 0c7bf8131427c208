import { existsSync } from 'node:fs';
import { readFile, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import type { StoredVideo, VideoFormat, VideoMetadata, VideoTurnRef } from '@zorvanta/shared/records';
import { StoredTree } from '../storedTree.ts';
import { collectVideoEntries, selectVideoEntriesForCleanup } from './videoCleanup.ts';

const DEFAULT_LIMIT_BYTES = 5 * 1024 ** 3;
const GROOM_DEBOUNCE_MS = 60_000;

/** In the order in which they are looked for. */
const FORMATS: VideoFormat[] = ['webm', 'mp4'];
const ENDINGS = [...FORMATS, 'json'] as const;

/** Keeps the recordings of agents' turns, each with a record of what was done when. */
export class VideoStorageService {
  readonly #tree: StoredTree;
  #cleanupTimer: NodeJS.Timeout | undefined;

  constructor({ folder }: { /** The user's data folder. */ folder: string }) {
    this.#tree = new StoredTree(join(folder, 'videos', 'projects'));
  }

  /** To be called once, when the window is open. */
  async initialize(): Promise<void> {
    await this.#tree.removeUnfinished();
  }

  /** Answers the path of the written file. Data that come in pieces need not lie in memory as a whole. */
  async saveVideo(
    video: VideoTurnRef & { format: VideoFormat; data: Uint8Array | Iterable<Uint8Array> },
  ): Promise<string> {
    const { format, data } = video;
    if (!FORMATS.includes(format)) throw new Error(`Unknown video format: ${format}`);
    const path = this.#pathOf(video, format);
    await this.#tree.inTurn(() => this.#tree.write(path, data));
    this.#scheduleCleanup();
    return path;
  }

  async saveVideoMetadata(turn: VideoTurnRef & { metadata: VideoMetadata }): Promise<void> {
    const path = this.#pathOf(turn, 'json');
    const text = JSON.stringify(turn.metadata, null, 2);
    await this.#tree.inTurn(() => this.#tree.write(path, text));
  }

  async getVideo(turn: VideoTurnRef): Promise<StoredVideo | null> {
    for (const format of FORMATS) {
      const base64 = await readFile(this.#pathOf(turn, format), 'base64').catch(() => null);
      if (base64 === null) continue;
      await this.#touch(turn);
      return { base64, format };
    }
    return null;
  }

  async getVideoPath(turn: VideoTurnRef): Promise<string | null> {
    for (const format of FORMATS) {
      const path = this.#pathOf(turn, format);
      if (existsSync(path)) return path;
    }
    return null;
  }

  async getVideoMetadata(turn: VideoTurnRef): Promise<VideoMetadata | null> {
    const path = this.#pathOf(turn, 'json');
    try {
      const text = await readFile(path, 'utf8');
      await this.#touch(turn);
      return JSON.parse(text);
    } catch {
      // The video can be watched without it.
      return null;
    }
  }

  /** Rejects when something of it is still there. */
  async deleteSession(projectId: string, sessionId: string): Promise<void> {
    const folder = this.#tree.locate([projectId, 'sessions', sessionId]);
    await this.#tree.inTurn(() => this.#tree.remove(folder));
  }

  #pathOf({ projectId, sessionId, turnId }: VideoTurnRef, ending: (typeof ENDINGS)[number]): string {
    return this.#tree.locate([projectId, 'sessions', sessionId, turnId], `.${ending}`);
  }

  /** The clean-up takes the time of the last change for that of the last use. */
  async #touch(turn: VideoTurnRef): Promise<void> {
    const now = new Date();
    await Promise.allSettled(ENDINGS.map(ending => utimes(this.#pathOf(turn, ending), now, now)));
  }

  // ---- Space

  /** One clean-up for all that is stored within a minute. */
  #scheduleCleanup(): void {
    this.#cleanupTimer ??= setTimeout(() => {
      this.#cleanupTimer = undefined;
      this.runCleanup().catch(reportCleanupFailure);
    }, GROOM_DEBOUNCE_MS).unref();
  }

  async runCleanup(): Promise<void> {
    const start = Date.now();
    const entries = collectVideoEntries(await this.#tree.files());
    for (const key of selectVideoEntriesForCleanup(entries, DEFAULT_LIMIT_BYTES)) {
      const files = ENDINGS.map(ending => `${key}.${ending}`);
      await this.#tree.removeUnlessUsed(files, start).catch(reportCleanupFailure);
    }
  }
}

function reportCleanupFailure(error: unknown): void {
  console.error('[VideoStorageService] cleanup failed:', error);
}
