import { existsSync } from 'node:fs';
import type { ImageStorageSettings } from '@zorvanta/shared/records';
import { JsonFile } from '../sealedFile.ts';

const DEFAULTS: ImageStorageSettings = { limitBytes: 5 * 1024 ** 3, autoCleanupEnabled: true };

export class ImageSettings {
  readonly #file: JsonFile<Partial<ImageStorageSettings>>;

  constructor(path: string) {
    this.#file = new JsonFile(path, () => ({}));
  }

  /**
   * Fails when there are settings that cannot be read. The clean-up must not take the default limit then: the user may
   * have set a higher one.
   */
  async read(): Promise<ImageStorageSettings> {
    const stored = await this.#file.read();
    const damaged = Object.keys(stored).length === 0 && existsSync(this.#file.path);
    if (damaged) throw new Error(`Damaged file: ${this.#file.path}`);
    const settings = { ...DEFAULTS, ...stored };
    refuseUnusable(settings);
    return settings;
  }

  /** For showing them. */
  async readOrDefault(): Promise<ImageStorageSettings> {
    try {
      return await this.read();
    } catch (error) {
      console.error('[ImageStorage] Failed to load settings:', error);
      return { ...DEFAULTS };
    }
  }

  /** Answers the settings after the change. */
  async update(updates: Partial<ImageStorageSettings>): Promise<ImageStorageSettings> {
    refuseUnusable({ ...DEFAULTS, ...updates });
    await this.#file.change(stored => ({ ...stored, ...updates }));
    return this.readOrDefault();
  }
}

/** With a limit that is no size, the clean-up would delete everything. */
function refuseUnusable({ limitBytes, autoCleanupEnabled }: ImageStorageSettings): void {
  if (!(Number.isFinite(limitBytes) && limitBytes > 0)) throw new Error('limitBytes must be a size in bytes');
  if (typeof autoCleanupEnabled !== 'boolean') throw new Error('autoCleanupEnabled must be true or false');
}
