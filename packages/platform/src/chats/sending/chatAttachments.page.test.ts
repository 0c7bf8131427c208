/*
 * Stores attachments and copies named project files through a web client whose requests a test
 * service answers inside the page. No desktop API is set up here, so files take the upload path.
 * The client is shared by the whole page, which is why it is set before each test and removed
 * after it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { answerPage, SERVICE_URL } from '../../../../../tests/stand/service/inPage.ts';
import { json, StandService } from '../../../../../tests/stand/service/service.ts';
import { createApiClient, setWebClient } from '../../bridge/webClient.ts';
import { DEFAULT_SESSION_CONFIG } from '../../projects/chatSessionConfig.ts';
import { uploadProjectFile } from '../../projects/projectFiles.ts';
import { chatRepo } from '../../records/index.ts';
import { storeChatAttachments } from './chatAttachments.ts';
import { copyNamedFiles } from './namedFiles.ts';

// An ordinary browser, whose agents work elsewhere.
let stand: StandService;
beforeEach(() => {
  stand = new StandService();
  answerPage(stand);
  const { accessToken } = stand.accounts.issue(stand.accounts.named('Anna'));
  const getToken = async () => accessToken;
  setWebClient(
    createApiClient(SERVICE_URL, { userId: () => null, getToken, replaceToken: async () => null }),
  );
});
afterEach(() => {
  setWebClient(undefined);
  stand.demandRightUse();
});

test('files of the user and of the project go where agents elsewhere can read them', async () => {
  const session = await chatRepo.createSession('p1', DEFAULT_SESSION_CONFIG);
  const photo = new File(['photo'], 'lamp.png', { type: 'image/png' });
  // Until `disturb` is reset, requests are answered with 503. The upload rejects, but
  // `storeChatAttachments` settles all files and reports the name in `failedNames` instead of
  // rejecting itself.
  stand.disturb = () => json({}, 503);
  const lost = await storeChatAttachments(session.id, [photo]);
  expect(lost).toEqual({ attachments: [], failedNames: ['lamp.png'] });
  stand.disturb = () => undefined;
  const { attachments } = await storeChatAttachments(session.id, [photo]);
  // The five bytes of "photo" give `sizeBytes` 5.
  expect(attachments).toMatchObject([{ originalName: 'lamp.png', category: 'image', sizeBytes: 5 }]);

  await uploadProjectFile('p1', { name: 'Log.csv', mimeType: 'text/csv', blob: new Blob(['a,b']) });
  // The file was uploaded as "Log.csv" and is named here as "log.csv": case must not matter. The
  // result holds the named file alone, without the attachments passed in, or the first address
  // below would appear twice.
  const named = await copyNamedFiles(session, { text: 'Import {{log.csv}}', attachments });
  expect([...attachments, ...named].map(({ r2Url }) => r2Url)).toEqual([
    'https://files.test/upload-1',
    'https://files.test/file/2?v=1',
  ]);
  // Not awaited here, so that the rejection reaches the `expect` below. A name that matches no
  // project file fails the whole call rather than being skipped.
  const unknown = copyNamedFiles(session, { text: 'Import {{other.csv}}', attachments });
  await expect(unknown).rejects.toThrow('Unknown file {{other.csv}}');

  // To which browsers give no type
  const settings = await storeChatAttachments(session.id, [new File(['TEST_USER=dana'], '.env')]);
  // With an empty type, `uploadFile` falls back to "application/octet-stream", which says nothing
  // of text. That is why `attachmentCategoryOf` is given the bytes as well.
  expect(settings.attachments[0]?.category).toBe('text');
});
