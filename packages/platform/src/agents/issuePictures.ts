// The picture of an issue lies on the machine that has found it. Where a web service keeps the issue for others as well, it
// gets the picture too.
import { type IImageStorageService, within } from '@zorvanta/engine-core';
import { getWebClient } from '../bridge/webClient.ts';
import { changeIssueAction } from '../projects/issues.ts';
import { ScreenshotUpload } from '../reports/screenshotUpload.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';

/** So long the agent waits. An address that comes later is put into the issue by then. */
const PATIENCE_MS = 3000;

export function picturesFor(sessionId: string): IImageStorageService {
  const { imageStorage } = getPlatform();
  return {
    get: image => imageStorage.get(image),
    async save(image) {
      await imageStorage.save(image);
      const client = getWebClient();
      if (image.type !== 'issue' || !client) return;
      const { issueId, base64 } = image;
      const uploading = new ScreenshotUpload(client).upload(sessionId, base64);
      const url = await within(PATIENCE_MS, uploading);
      if (url) return { url };
      void uploading
        .then(late => (late ? noteAddress(issueId, late) : null))
        .catch((error: unknown) =>
          console.warn('[agents] Others will not see the picture of an issue:', error),
        );
    },
  };
}

const noteAddress = (issueId: string, screenshotUrl: string) =>
  appStore.set(changeIssueAction, { issueId, edit: stored => ({ ...stored, screenshotUrl }) });
