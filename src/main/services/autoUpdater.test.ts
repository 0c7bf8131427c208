/*
 * Drives AutoUpdaterService through checks, downloads, installation and quitting, with a mocked
 * feed and fake timers. Each test opens its own updater, whose events land in a shared list so
 * that the order of the steps can be compared. A check starts its download without waiting for it,
 * which is why several tests poll isUpdateDownloaded before they install. What install() has
 * queued, the repeated checks and the forced exit run only when a test advances the timers.
 */
import type { DownloadProgress } from '@zorvanta/shared/records';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ReadOnlyVolumeError, type Release } from '../../shell/updateFeed.ts';
import { AutoUpdaterService } from './autoUpdater.ts';

const release: Release = { version: '1.1.0', releaseNotes: 'Faster', file: 'a.run', size: 1, sha512: '' };
const summary = expect.objectContaining({ version: '1.1.0', releaseNotes: 'Faster' });

const feed = {
  findRelease: vi.fn(async (): Promise<Release | undefined> => release),
  download: vi.fn(async () => {}),
  install: vi.fn(async () => {}),
  removeOldPackages: vi.fn(async () => {}),
};
const showMessage = vi.fn();
const quit = vi.fn();
let events: [string, unknown][];

function openUpdater({ packaged = true } = {}): AutoUpdaterService {
  return new AutoUpdaterService({
    feed,
    app: { version: '1.0.0', packaged },
    // The prefix is cut off, so 'updater:update-error' is kept as 'update-error'.
    emit: (channel, payload) => events.push([channel.replace('updater:', ''), payload]),
    showMessage,
    quit,
  });
}
const eventNames = () => events.map(([name]) => name);

beforeEach(() => {
  events = [];
  vi.useFakeTimers();
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  // The feed's mocks are shared by all tests, so results and call counts from one would otherwise
  // reach the next.
  vi.resetAllMocks();
});

it('downloads what it finds, and installs it once when the user asks for the restart', async () => {
  // The forced exit would end the test run itself, so it is replaced.
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  const updater = openUpdater();
  expect(await updater.check()).toEqual({ updateAvailable: true, version: '1.1.0', currentVersion: '1.0.0' });
  await expect.poll(() => updater.isUpdateDownloaded).toBe(true);
  expect(events).toEqual([
    ['checking-for-update', undefined],
    ['update-available', summary],
    ['download-started', undefined],
    ['update-downloaded', summary],
  ]);

  expect(updater.install()).toBe(true);
  expect(updater.install()).toBe(true);
  // Both calls of install() have queued an installUpdate() with setImmediate. They share one
  // installation, and installOnQuit() below joins it too, so the feed sees a single call, with the
  // restart that was asked for first.
  await vi.advanceTimersByTimeAsync(0);
  await updater.installOnQuit();
  expect(feed.install).toHaveBeenCalledExactlyOnceWith(release, { restart: true });
  expect(quit).toHaveBeenCalled();
  expect(exit).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(5000);
  expect(exit).toHaveBeenCalledWith(0);
});

it('installs on quitting what nobody asked to install', async () => {
  const updater = openUpdater();
  // Nothing is downloaded yet, so quitting has nothing to install.
  await updater.installOnQuit();
  expect(feed.install).not.toHaveBeenCalled();
  await updater.startAutoUpdateCheck();
  await expect.poll(() => updater.isUpdateDownloaded).toBe(true);
  await updater.installOnQuit();
  expect(feed.install).toHaveBeenCalledExactlyOnceWith(release, { restart: false });
});

it('says why it cannot install yet, and runs one download at a time', async () => {
  let finish = () => {};
  // The promise runs its callback at once, so finish is already the real resolve here. The
  // download stays open until the test calls it.
  feed.download.mockReturnValue(new Promise(resolve => (finish = resolve)));
  const updater = openUpdater();
  expect(() => updater.install()).toThrow('No update available to install');
  await updater.check();
  expect(() => updater.install()).toThrow('Update is still downloading.');
  // This check finds the release again while its download runs, and must not start a second one.
  await updater.check();
  expect(await updater.download()).toBe(false);
  finish();
  await expect.poll(() => updater.isUpdateDownloaded).toBe(true);
  expect(feed.download).toHaveBeenCalledOnce();

  // The page waits for "downloaded" after every "available".
  await updater.check();
  expect(eventNames().slice(-2)).toEqual(['update-available', 'update-downloaded']);
  expect(feed.download).toHaveBeenCalledOnce();
});

it('tells the user of a visible check that found nothing, and nobody of a silent one', async () => {
  // The feed does find a release, but 0.9.0 is older than the installed 1.0.0, so it counts as no
  // update.
  feed.findRelease.mockResolvedValue({ ...release, version: '0.9.0' });
  const updater = openUpdater();
  await updater.checkForUpdates(true);
  expect(showMessage).not.toHaveBeenCalled();
  expect(await updater.forceCheck()).toMatchObject({ success: true, updateAvailable: false });
  expect(showMessage).toHaveBeenCalledOnce();
  expect(eventNames()).not.toContain('update-available');
});

it('reports failures in words for the user, and goes on looking', async () => {
  // Only the message of an UpdateError reaches the user as it is. Another error, such as this one,
  // is replaced by a general text.
  feed.findRelease.mockRejectedValueOnce(new SyntaxError('Unexpected token <'));
  const download = vi.fn(async (_release: Release, report: (progress: DownloadProgress) => void) => {
    report({ bytesPerSecond: 1, percent: 100, transferred: 1, total: 1 });
    throw new Error('no space left');
  });
  feed.download.mockImplementationOnce(download as never);
  const updater = openUpdater();
  await updater.startAutoUpdateCheck();
  expect(events.at(-1)).toEqual(['update-error', expect.stringContaining('Unable to check for updates.')]);

  // The next round of the 15-minute interval finds the release, and its download fails after it
  // has reported 100 percent.
  await vi.advanceTimersByTimeAsync(15 * 60_000);
  expect(events.at(-1)).toEqual(['update-error', 'no space left']);
  expect(updater.getInfo()).toMatchObject({ updateAvailable: true, downloadProgress: 0 });
  // The failed release was not marked as downloaded, so the following round is not skipped and
  // downloads it again.
  await vi.advanceTimersByTimeAsync(15 * 60_000);
  expect(updater.isUpdateDownloaded).toBe(true);

  feed.install.mockRejectedValueOnce(new Error('damaged'));
  // A failed installation must leave the application running: quit() is called only after the feed
  // has taken the package.
  await updater.installUpdate();
  expect(events.at(-1)).toEqual(['update-error', expect.stringContaining('Failed to install the update.')]);
  expect(quit).not.toHaveBeenCalled();
});

it('never installs from a read-only volume', async () => {
  feed.download.mockRejectedValue(new ReadOnlyVolumeError());
  const updater = openUpdater();
  updater.onStateChange = vi.fn();
  await updater.startAutoUpdateCheck();
  // The download fails in the background, and onStateChange runs right after the block is set.
  await expect.poll(() => updater.onStateChange).toHaveBeenCalled();
  expect(() => updater.install()).toThrow('the app is on a read-only volume');
  // Unlike install(), this does not throw. It returns early because isUpdateDownloaded is false.
  await updater.installUpdate();
  expect(feed.install).not.toHaveBeenCalled();
});

it('leaves a development tree alone', async () => {
  const updater = openUpdater({ packaged: false });
  await updater.startAutoUpdateCheck();
  expect(feed.findRelease).not.toHaveBeenCalled();
  expect(vi.getTimerCount()).toBe(0);

  // A check that is asked for still runs and downloads in a development tree. Only the
  // installation refuses, before it reaches the feed.
  expect(await updater.check()).toMatchObject({ updateAvailable: true });
  await expect.poll(() => updater.isUpdateDownloaded).toBe(true);
  await updater.installOnQuit();
  expect(feed.install).not.toHaveBeenCalled();
});
