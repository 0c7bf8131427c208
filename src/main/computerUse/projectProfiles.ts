import { join } from 'node:path';
import type { ProjectProfile } from '@zorvanta/engine-core';
import type { TextEncryption } from '../../shell/keychain.ts';
import { JsonFile } from '../sealedFile.ts';
import type { SecretsStore } from '../secretsStore.ts';
import { readStoredSecret, type StoredSecret, sealSecret } from '../storedSecret.ts';

interface ProfileFile extends StoredSecret {
  v?: 1;
}

export interface ProjectProfilesOptions {
  userData: string;
  encryption: TextEncryption;
  owner: Pick<SecretsStore, 'place'>;
}

/**
 * The sign-in state that each project's sessions start with. Without it agents sign in by themselves, so neither
 * reading nor saving ever fails a test.
 */
export class ProjectProfiles {
  readonly #folder: string;
  readonly #encryption: TextEncryption;
  readonly #owner: Pick<SecretsStore, 'place'>;

  /** Each of the people who use this machine is signed in as somebody else: `owner` tells whose turn it is. */
  constructor({ userData, encryption, owner }: ProjectProfilesOptions) {
    this.#folder = join(userData, 'browser-profiles');
    this.#encryption = encryption;
    this.#owner = owner;
  }

  async read(projectId: string): Promise<ProjectProfile | null> {
    try {
      const stored = await this.#fileOf(projectId)?.read();
      const text = stored && (await readStoredSecret(stored, this.#encryption));
      return text ? JSON.parse(text) : null;
    } catch (error) {
      // Not its message: a parser quotes what it has read.
      const { code, name } = error as NodeJS.ErrnoException;
      console.warn('[DesktopPlaywright] Cannot read the browser profile of a project:', code ?? name);
      return null;
    }
  }

  async save(projectId: string, profile: ProjectProfile): Promise<void> {
    try {
      const sealed = await sealSecret(JSON.stringify(profile), this.#encryption);
      await this.#fileOf(projectId)?.change(() => ({ v: 1, ...sealed }));
    } catch (error) {
      console.warn('[DesktopPlaywright] Cannot save the browser profile of a project:', error);
    }
  }

  /** Rejects when it is still there: whoever asked for this must not take it for gone. */
  async clear(projectId: string): Promise<void> {
    await this.#fileOf(projectId)?.delete();
  }

  /** Ids come from the page, and must not lead out of the folder. */
  #fileOf(projectId: string): JsonFile<ProfileFile> | undefined {
    const [place, name] = [this.#owner.place, projectId].map(id => String(id).replace(/[^A-Za-z0-9_-]/g, ''));
    return name ? new JsonFile(join(this.#folder, place!, `${name}.json`), () => ({})) : undefined;
  }
}
