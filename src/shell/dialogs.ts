// The system's dialogs. Chromium opens them only for a page, so each is asked for by the page's own means.
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import type { CdpEvents, CdpSession } from './cdp.ts';

/** Time for a tool that is connected to the window: a test may want to answer a question itself. */
const UNSEEN_QUESTION_MS = 2000;

/**
 * To be called before the page loads. Whether to leave it the page asks itself, with its agents at work: Chromium's own
 * question would stop them until somebody answers. In a headless window nobody can answer the page's `alert` and `confirm`
 * either, which would hold the page for ever: there they are dismissed, which means "no".
 */
export async function openDialogs(browser: CdpSession, page: CdpSession, headless: boolean): Promise<void> {
  let answer: NodeJS.Timeout | undefined;
  page.on('Page.javascriptDialogClosed', () => clearTimeout(answer));
  page.on('Page.javascriptDialogOpening', ({ type }) => {
    if (!headless && type !== 'beforeunload') return;
    const dismiss = () => page.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
    answer = setTimeout(dismiss, headless ? UNSEEN_QUESTION_MS : 0);
  });
  await browser.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
}

/** A file input that is in no document: nobody sees it, only the dialog that it opens. */
export async function pickFile(page: CdpSession, endings: string[]): Promise<string | undefined> {
  const objectGroup = randomUUID();
  const accept = JSON.stringify(endings.join());
  try {
    // Held by its number while the dialog is open, or the page's memory could be tidied of it.
    const input = await page.send('Runtime.evaluate', {
      expression: `Object.assign(document.createElement('input'), { type: 'file', accept: ${accept} })`,
      objectGroup,
    });
    const choice = await page.send('Runtime.callFunctionOn', {
      objectId: input.result.objectId,
      functionDeclaration: `function () {
        return new Promise(resolve => {
          this.onchange = () => resolve(this.files[0]);
          this.oncancel = () => resolve();
          this.click();
        });
      }`,
      userGesture: true,
      awaitPromise: true,
      objectGroup,
    });
    const { objectId } = choice.result;
    return objectId && (await page.send('DOM.getFileInfo', { objectId })).path;
  } finally {
    page.send('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {});
  }
}

/**
 * The download of an empty file: Chromium asks where to put it. The file itself is removed again, because the caller
 * has yet to write there.
 */
export async function chooseSavePath(
  browser: CdpSession,
  page: CdpSession,
  suggestedName: string,
): Promise<string | undefined> {
  const { result } = await page.send('Runtime.evaluate', { expression: 'URL.createObjectURL(new Blob())' });
  const address: string = result.value;
  const download = endOfDownload(browser, address);
  const link = JSON.stringify({ href: address, download: suggestedName });
  await page.send('Runtime.evaluate', {
    expression: `Object.assign(document.createElement('a'), ${link}).click()`,
    userGesture: true,
  });
  const { state, filePath } = await download;
  page
    .send('Runtime.evaluate', { expression: `URL.revokeObjectURL(${JSON.stringify(address)})` })
    .catch(() => {});
  if (state === 'canceled' || !filePath) return undefined;
  await rm(filePath, { force: true });
  return filePath;
}

function endOfDownload(browser: CdpSession, address: string): Promise<CdpEvents['Browser.downloadProgress']> {
  return new Promise(resolve => {
    let download: string | undefined;
    const stopBegin = browser.on('Browser.downloadWillBegin', ({ url, guid }) => {
      if (url === address) download = guid;
    });
    const stopProgress = browser.on('Browser.downloadProgress', progress => {
      if (progress.guid !== download || progress.state === 'inProgress') return;
      stopBegin();
      stopProgress();
      resolve(progress);
    });
  });
}
