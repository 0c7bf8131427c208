// Profile folders of browsers that test an extension. Each session has its own; a template keeps what an extension
// knows in a project, such as an opened wallet, for the sessions to come.
import { createHash, randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { copyFile, mkdir, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { whenFree } from '../busyFiles.ts';

/** Off would give each session a new profile. */
const EXTENSION_PROFILE_PERSISTENCE = true;

const TEMPLATES = '_templates';

/** They tie a profile to the browser that runs on it. */
const LEFT_OUT = ['SingletonLock', 'SingletonSocket', 'SingletonCookie', 'RunningChromeVersion', 'lockfile'];

export interface ExtensionOfProject {
  extensionPath: string;
  projectId?: string;
}

export class ExtensionProfiles {
  readonly #folder: string;
  /** Templates are read, replaced and deleted one after the other. */
  #lastTurn: Promise<unknown> = Promise.resolve();

  constructor(userData: string) {
    this.#folder = join(userData, 'extension-profiles');
  }

  /** The session's profile folder. A new one begins with what the template holds. */
  open(sessionId: string, extension: ExtensionOfProject): Promise<string> {
    const profile = this.#profileOf(sessionId);
    const template = this.#templateOf(extension);
    return this.#inTurn(async () => {
      if (existsSync(profile)) return profile;
      try {
        if (EXTENSION_PROFILE_PERSISTENCE && existsSync(template)) await copyProfile(template, profile);
      } catch (error) {
        // The agent can sign in by itself, but not in half a profile.
        console.warn('[DesktopPlaywright] Cannot restore an extension profile:', error);
        await removeFolder(profile);
      }
      await mkdir(profile, { recursive: true, mode: 0o700 });
      return profile;
    });
  }

  /** Does nothing for a session without a profile folder. */
  async saveTemplate(sessionId: string, extension: ExtensionOfProject): Promise<void> {
    const profile = this.#profileOf(sessionId);
    if (!EXTENSION_PROFILE_PERSISTENCE || !existsSync(profile)) return;
    const template = this.#templateOf(extension);
    // Outside the templates' folder: what a crash leaves of it is removed at the next start.
    const next = join(this.#folder, randomUUID());
    await this.#inTurn(async () => {
      try {
        await copyProfile(profile, next);
        await replaceFolder(template, next);
      } finally {
        await removeFolder(next);
      }
    });
  }

  clearTemplate(extension: ExtensionOfProject): Promise<void> {
    return this.#inTurn(() => removeFolder(this.#templateOf(extension)));
  }

  /** The browser of the session must be gone. */
  remove(sessionId: string): Promise<void> {
    return removeFolder(this.#profileOf(sessionId));
  }

  /** Everything but the templates: at the start of the application no session is open. */
  removeOrphans(): Promise<void> {
    return this.#inTurn(async () => {
      for (const entry of await readdir(this.#folder).catch(() => [])) {
        if (entry === TEMPLATES) continue;
        try {
          await removeFolder(join(this.#folder, entry));
          console.log('[DesktopPlaywright] Cleaned up orphaned extension profile:', entry);
        } catch (error) {
          console.warn('[DesktopPlaywright] Failed to clean orphaned profile:', entry, error);
        }
      }
    });
  }

  /** Ids come from the page: they must not lead elsewhere, and two of them must not share a folder. */
  #profileOf(sessionId: string): string {
    const name = sessionId.replace(
      /[^A-Za-z0-9-]/g,
      sign => `%${sign.charCodeAt(0).toString(16).padStart(4, '0')}`,
    );
    return join(this.#folder, name);
  }

  #templateOf({ extensionPath, projectId }: ExtensionOfProject): string {
    const key = projectId ? `${projectId}:${extensionPath}` : extensionPath;
    const name = createHash('sha256').update(key).digest('hex').slice(0, 16);
    return join(this.#folder, TEMPLATES, name);
  }

  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    const turn = this.#lastTurn.then(work, work);
    this.#lastTurn = turn.catch(() => {});
    return turn;
  }
}

/** Links and sockets stay behind. The browser may still be running, so files can vanish on the way. */
async function copyProfile(from: string, to: string): Promise<void> {
  await mkdir(to, { recursive: true, mode: 0o700 });
  const entries = await readdir(from, { withFileTypes: true }).catch(ignoreMissing);
  for (const entry of entries ?? []) {
    if (LEFT_OUT.includes(entry.name)) continue;
    const source = join(from, entry.name);
    const target = join(to, entry.name);
    if (entry.isDirectory()) await copyProfile(source, target);
    else if (entry.isFile()) await copyFile(source, target).catch(ignoreMissing);
  }
}

async function replaceFolder(folder: string, next: string): Promise<void> {
  const previous = `${next}-previous`;
  await mkdir(dirname(folder), { recursive: true, mode: 0o700 });
  const hadOne = existsSync(folder);
  if (hadOne) await whenFree(() => rename(folder, previous));
  try {
    await whenFree(() => rename(next, folder));
  } catch (error) {
    if (hadOne) await whenFree(() => rename(previous, folder));
    throw error;
  }
  await removeFolder(previous);
}

/** A browser that has just ended may still write a last file. */
function removeFolder(folder: string): Promise<void> {
  return whenFree(() => rm(folder, { recursive: true, force: true, maxRetries: 3 }));
}

function ignoreMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT') throw error;
}
