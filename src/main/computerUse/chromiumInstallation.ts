import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { findChromium, missingChromium } from '../../shell/findChromium.mjs';

const INSTALL_LIMIT_MS = 20 * 60_000;

export interface ChromiumInstallationOptions {
  /** True when an installation starts, false when it has ended, well or not. */
  onInstalling: (installing: boolean) => void;
  /** The driver's own installer. */
  installer?: string;
  find?: typeof findChromium;
}

/** The Chromium that agents use: one that is there already, else one that the browser driver installs for itself. */
export class ChromiumInstallation {
  readonly #options: Required<ChromiumInstallationOptions>;
  #running?: { done: Promise<void>; abort: AbortController };

  constructor(options: ChromiumInstallationOptions) {
    this.#options = { installer: driversInstaller(), find: findChromium, ...options };
  }

  /** Whoever asks during an installation waits for it. After a failure the next one to ask tries again. */
  async findOrInstall(): Promise<string> {
    const { find } = this.#options;
    const found = find();
    if (found) return found;
    // The user has chosen a browser, and must not get another one unasked.
    if (process.env.ZORVANTA_CHROMIUM) throw new Error(missingChromium());
    await this.#install();
    const installed = find();
    if (!installed) throw new Error(missingChromium());
    return installed;
  }

  /** Ends a running installation; its requests fail. */
  stop(): void {
    this.#running?.abort.abort();
  }

  #install(): Promise<void> {
    if (this.#running) return this.#running.done;
    const abort = new AbortController();
    const done = this.#runInstaller(abort.signal).finally(() => {
      this.#running = undefined;
    });
    this.#running = { done, abort };
    return done;
  }

  async #runInstaller(signal: AbortSignal): Promise<void> {
    const { installer, onInstalling } = this.#options;
    onInstalling(true);
    try {
      // The video encoder comes with it.
      const args = [installer, 'install', '--no-shell', '--no-progress', 'chromium'];
      await promisify(execFile)(process.execPath, args, { signal, timeout: INSTALL_LIMIT_MS });
    } catch (error) {
      const { stderr, message } = error as Error & { stderr?: string };
      const reason = signal.aborted ? 'the browser was closed meanwhile.' : stderr?.trim() || message;
      throw new Error(`Chromium could not be installed: ${reason}\n${missingChromium()}`);
    } finally {
      onInstalling(false);
    }
  }
}

function driversInstaller(): string {
  return join(dirname(createRequire(import.meta.url).resolve('playwright-core/package.json')), 'cli.js');
}
