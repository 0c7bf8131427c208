import type { UpdateCheck, UpdateState, UpdateSummary, VisibleUpdateCheck } from '@zorvanta/shared/records';
import { isNewer } from '../../shell/releaseVersions.ts';
import { ReadOnlyVolumeError, type Release, UpdateError, type UpdateFeed } from '../../shell/updateFeed.ts';
import type { AppInfo } from '../ipc/app.ts';
import type { Emit } from '../ipc/register.ts';

const CHECK_INTERVAL_MS = 15 * 60_000;
const QUIT_LIMIT_MS = 5000;

const CHECK_FAILED = 'Unable to check for updates. Please check your internet connection and try again.';
const INSTALL_FAILED = 'Failed to install the update. Please try downloading the latest version manually.';

export interface AutoUpdaterOptions {
  feed: Pick<UpdateFeed, 'findRelease' | 'download' | 'install' | 'removeOldPackages'>;
  app: Pick<AppInfo, 'version' | 'packaged'>;
  emit: Emit;
  /** Shows a message that the user closes. */
  showMessage(title: string, text: string): void;
  /** Ends the application in the usual way, as if the user had closed the window. */
  quit(): void;
}

/** Keeps the installed application current, and tells the page about each step. */
export class AutoUpdaterService {
  /** Runs when a downloaded update can be installed, and when that turns out to be impossible. */
  onStateChange?: () => void;

  readonly #options: AutoUpdaterOptions;
  /** What the last check found, if it is newer than this application. */
  #available?: Release;
  #downloaded?: Release;
  #isDownloading = false;
  #downloadProgress = 0;
  /** The application lies on a read-only volume. Only another start can change that. */
  #installBlocked = false;
  #installation?: Promise<boolean>;

  constructor(options: AutoUpdaterOptions) {
    this.#options = options;
  }

  get isUpdateDownloaded(): boolean {
    return Boolean(this.#downloaded) && !this.#installBlocked;
  }

  /** Looks for updates now and then until the application ends. */
  async startAutoUpdateCheck(): Promise<void> {
    if (!this.#options.app.packaged) {
      console.log('[AUTO-UPDATER] Skipping auto-update checks in development mode');
      return;
    }
    const { feed } = this.#options;
    await feed.removeOldPackages().catch(error => console.warn('[AUTO-UPDATER] Cannot clean up:', error));
    const check = async () => {
      // Until the restart there is nothing new to say.
      if (this.#isDownloading || this.#downloaded || this.#installBlocked) return;
      await this.checkForUpdates(true).catch(() => {});
    };
    setInterval(check, CHECK_INTERVAL_MS).unref();
    await check();
  }

  /** The user hears of a silent check only when it finds something. */
  async checkForUpdates(silent = false): Promise<Release | undefined> {
    const release = await this.#findRelease();
    if (!silent && !this.#available) {
      this.#options.showMessage('No Updates Available', 'You are running the latest version of Zorvanta.');
    }
    return release;
  }

  async check(): Promise<UpdateCheck> {
    const release = await this.#findRelease();
    return {
      updateAvailable: Boolean(this.#available),
      ...(release && { version: release.version }),
      currentVersion: this.#options.app.version,
    };
  }

  async forceCheck(): Promise<VisibleUpdateCheck> {
    const currentVersion = this.#options.app.version;
    try {
      const release = await this.checkForUpdates();
      const updateAvailable = Boolean(this.#available);
      return { success: true, updateAvailable, currentVersion, result: release ? summarize(release) : null };
    } catch (error) {
      return { success: false, error: messageOf(error), currentVersion };
    }
  }

  getInfo(): UpdateState {
    return {
      currentVersion: this.#options.app.version,
      updateAvailable: Boolean(this.#available),
      updateInfo: this.#available ? summarize(this.#available) : null,
      downloadProgress: this.#downloadProgress,
      isDownloading: this.#isDownloading,
    };
  }

  /** False when there is nothing to download or a download runs already. */
  async download(): Promise<boolean> {
    const { feed, emit } = this.#options;
    const release = this.#available;
    if (!release || this.#isDownloading) {
      console.warn('[AUTO-UPDATER] There is nothing to download, or a download runs already');
      return false;
    }
    this.#isDownloading = true;
    this.#downloadProgress = 0;
    emit('updater:download-started', undefined);
    try {
      await feed
        .download(release, progress => {
          this.#downloadProgress = progress.percent;
          emit('updater:download-progress', progress);
        })
        .finally(() => {
          this.#isDownloading = false;
        });
    } catch (error) {
      console.error('[AUTO-UPDATER] Download failed:', error);
      // A page that opens now would take a whole package that was refused for one to install.
      this.#downloadProgress = 0;
      emit('updater:download-error', { message: messageOf(error), canRetry: true });
      emit('updater:update-error', messageOf(error));
      if (error instanceof ReadOnlyVolumeError) {
        this.#installBlocked = true;
        this.onStateChange?.();
      }
      throw error;
    }
    this.#downloaded = release;
    emit('updater:update-downloaded', summarize(release));
    this.onStateChange?.();
    return true;
  }

  /** Answers before the application quits, so that the page learns whether it will. */
  install(): true {
    if (this.#installBlocked) throw new ReadOnlyVolumeError();
    if (!this.#available) throw new Error('No update available to install');
    if (!this.#downloaded) throw new Error('Update is still downloading. Please wait and try again.');
    setImmediate(() => this.installUpdate());
    return true;
  }

  /** Quits, installs the downloaded update and starts the application again. */
  async installUpdate(): Promise<void> {
    if (!this.isUpdateDownloaded || !(await this.#startInstallation({ restart: true }))) return;
    this.#options.quit();
    setTimeout(() => {
      console.warn('[AUTO-UPDATER] The application did not quit in time, so it ends now');
      process.exit(0);
    }, QUIT_LIMIT_MS).unref();
  }

  /** Whoever never asks for the restart gets the update on quitting. */
  async installOnQuit(): Promise<void> {
    if (this.isUpdateDownloaded) await this.#startInstallation({ restart: false });
  }

  async #findRelease(): Promise<Release | undefined> {
    const { feed, app, emit } = this.#options;
    emit('updater:checking-for-update', undefined);
    let release: Release | undefined;
    try {
      release = await feed.findRelease();
    } catch (error) {
      console.error('[AUTO-UPDATER] Update check failed:', error);
      emit('updater:update-error', error instanceof UpdateError ? error.message : CHECK_FAILED);
      throw error;
    }
    this.#available = release && isNewer(release.version, app.version) ? release : undefined;
    if (this.#available) this.#offer(this.#available);
    else emit('updater:update-not-available', undefined);
    return release;
  }

  #offer(release: Release): void {
    const { emit } = this.#options;
    emit('updater:update-available', summarize(release));
    if (this.#downloaded?.version === release.version) {
      emit('updater:update-downloaded', summarize(release));
    } else if (!this.#isDownloading) {
      // The page hears of a failure through an event.
      this.download().catch(() => {});
    }
  }

  /** The installation waits for the end of this process. It is started once, however often it is asked for. */
  #startInstallation(options: { restart: boolean }): Promise<boolean> {
    this.#installation ??= this.#startPackage(options);
    return this.#installation;
  }

  async #startPackage(options: { restart: boolean }): Promise<boolean> {
    const { feed, app, emit } = this.#options;
    try {
      if (!app.packaged) throw new Error('An update must not replace a development tree');
      await feed.install(this.#downloaded!, options);
      return true;
    } catch (error) {
      console.error('[AUTO-UPDATER] Installation failed:', error);
      emit('updater:update-error', INSTALL_FAILED);
      this.#installation = undefined;
      return false;
    }
  }
}

function summarize({ version, releaseDate, releaseNotes, releaseName }: Release): UpdateSummary {
  return { version, releaseDate, releaseNotes, releaseName };
}

function messageOf(error: unknown): string {
  return (error instanceof Error && error.message) || 'Unknown error';
}
