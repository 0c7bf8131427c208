/*
 * Drives an application window through the dialogs a user meets: the folder picker, the save
 * dialog, and confirm and alert. The first test takes one window from cancelled dialogs to a
 * chosen file and then to a finished download. Its order matters, because a download behavior set
 * over devtools stays in force until the next one replaces it. The second test asks the same
 * question under two different dialog listeners. Temporary folders are removed when the test that
 * made them finishes.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type {} from '@zorvanta/platform';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startHost } from './runningHost.ts';

async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'zorvanta-dialogs-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  return folder;
}

async function openApplication(): Promise<Page> {
  const { page } = await startHost();
  await page.getByRole('heading').waitFor();
  return page;
}

/** Chooses a file as the user does; the test driver's own way would send the content without the path. */
async function chooseNextFile(page: Page, path: string): Promise<void> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Page.enable');
  await devtools.send('Page.setInterceptFileChooserDialog', { enabled: true });
  // The listener has to stand before the picker opens, so callers await this function first and
  // open the picker afterwards. It answers one chooser only, and backendNodeId names the file
  // input that asked for it.
  devtools.once('Page.fileChooserOpened', ({ backendNodeId }) => {
    devtools.send('DOM.setFileInputFiles', { files: [path], backendNodeId });
  });
}

const saveVideo = (page: Page) =>
  page.evaluate(() =>
    window.desktopAPI!.video.save({
      kind: 'buffer',
      buffer: new TextEncoder().encode('a video'),
      filename: 'run.webm',
    }),
  );

test('the user chooses files and folders, or cancels', async () => {
  const page = await openApplication();
  const folder = await temporaryFolder();
  await writeFile(join(folder, 'manifest.json'), '{ "name": "Cart helper" }');
  const pickExtension = () => page.evaluate(() => window.desktopAPI!.extension.pickDirectory());

  const devtools = await page.context().browser()!.newBrowserCDPSession();
  // The test driver has sent all downloads into a folder of its own.
  await devtools.send('Browser.setDownloadBehavior', { behavior: 'default' });

  // Without a display, Chromium cancels every dialog of the system.
  expect(await pickExtension()).toBeNull();
  expect(await saveVideo(page)).toEqual({ ok: false, canceled: true });

  await chooseNextFile(page, join(folder, 'manifest.json'));
  // The file chosen was manifest.json, but the result gives the folder around it, together with
  // the name and the parsed content of that manifest.
  expect(await pickExtension()).toEqual({
    path: folder,
    name: 'Cart helper',
    manifest: { name: 'Cart helper' },
  });

  const saved = await temporaryFolder();
  // With 'allow' Chromium saves into downloadPath without asking, so the same call that was
  // cancelled above now succeeds.
  await devtools.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: saved });
  const savedPath = join(saved, 'run.webm');
  expect(await saveVideo(page)).toEqual({ ok: true, savedPath });
  expect(await readFile(savedPath, 'utf8')).toBe('a video');
  // A partial download left beside the finished file would show up here as a second name.
  expect(await readdir(saved)).toEqual(['run.webm']);
});

test('a question that nobody sees is answered with no, and a test may answer first', async () => {
  const page = await openApplication();
  const ask = () => page.evaluate(() => [confirm('Delete the project?'), alert('Deleted')]);

  // With a listener the test driver leaves the dialog open.
  page.on('dialog', () => {});
  // A confirm that is dismissed gives false, while alert gives undefined however it is closed, so
  // only the first element can differ between the two rounds.
  expect(await ask()).toEqual([false, undefined]);

  page.removeAllListeners('dialog');
  page.on('dialog', dialog => dialog.accept());
  expect(await ask()).toEqual([true, undefined]);
});
