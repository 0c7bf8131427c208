// The picture of an issue lies on the machine that has found it. Where a web service keeps the issue for others as well, it
// gets the picture too.
import { type IImageStorageService, within } from '@zorvanta/engine-core';
import { getWebClient } from '../bridge/webClient.ts';
import { changeIssueAction } from '../projects/issues.ts';
import { ScreenshotUpload } from '../reports/screenshotUpload.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsAtom } from '../state/durableRecords.ts';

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
        .then(async late => {
          if (late) await noteAddress(issueId, late);
          else remember(image, sessionId);
        })
        .catch((error: unknown) =>
          console.warn('[agents] Others will not see the picture of an issue:', error),
        );
    },
  };
}

/** By issue: pictures that the web service did not take, because it was away perhaps. */
const issuesToShareAtom = durableRecordsAtom<{ projectId: string; sessionId: string }>('issuesToShare');

type IssuePicture = Record<'projectId' | 'issueId', string>;

const remember = ({ issueId, projectId }: IssuePicture, sessionId: string): void =>
  appStore.set(issuesToShareAtom, issues => ({ ...issues, [issueId]: { projectId, sessionId } }));

/** For whenever the web service may be back. Never fails. */
export async function shareIssuePictures(): Promise<void> {
  const client = getWebClient();
  for (const [issueId, { projectId, sessionId } = NOWHERE] of Object.entries(
    appStore.get(issuesToShareAtom),
  )) {
    try {
      const base64 = await getPlatform().imageStorage.get({ type: 'issue', projectId, issueId });
      const url = client && base64 && (await new ScreenshotUpload(client).upload(sessionId, base64));
      // The others would fare no better.
      if (base64 && !url) return;
      if (url) await noteAddress(issueId, url);
      appStore.set(issuesToShareAtom, ({ [issueId]: _done, ...others }) => others);
    } catch (error) {
      console.warn('[agents] Others do not see the picture of an issue yet:', error);
    }
  }
}

const NOWHERE = { projectId: '', sessionId: '' };

const noteAddress = (issueId: string, screenshotUrl: string) =>
  appStore.set(changeIssueAction, { issueId, edit: stored => ({ ...stored, screenshotUrl }) });
