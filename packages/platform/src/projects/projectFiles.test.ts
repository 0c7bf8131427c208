import { afterEach, expect, test } from 'vitest';
import { StandService } from '../../../../tests/stand/service/service.ts';
import { setWebClient } from '../bridge/webClient.ts';
import {
  deleteProjectFile,
  listProjectFiles,
  renameProjectFile,
  replaceProjectFile,
  uploadProjectFile,
} from './projectFiles.ts';

afterEach(() => setWebClient(undefined));

test('the service keeps a project’s files, and proposes a free name for one that is taken', async () => {
  const service = new StandService();
  const { accessToken } = service.accounts.issue(service.accounts.named('Anna'));
  setWebClient({
    fetch(path, init) {
      const headers = { ...init?.headers, authorization: `Bearer ${accessToken}` };
      return service.answer(new Request(`https://service.test${path}`, { ...init, headers }));
    },
  });
  const pdf = (words: string) => ({ mimeType: 'application/pdf', blob: new Blob([words]) });
  const upload = () => uploadProjectFile('p1', { name: 'cv.pdf', ...pdf('CV') });
  const uploaded = await upload();
  if (!uploaded.ok) throw new Error(uploaded.error);
  expect(await upload()).toMatchObject({ ok: false, status: 409, suggestedName: 'cv (2).pdf' });

  const { id } = uploaded.file;
  await replaceProjectFile('p1', id, pdf('A longer CV'));
  expect(await renameProjectFile('p1', id, 'life.pdf')).toMatchObject({ ok: true });
  expect(await listProjectFiles('p1')).toMatchObject([{ name: 'life.pdf', version: 2, sizeBytes: 11 }]);
  await deleteProjectFile('p1', id);
  // Also on a machine that has not heard of it.
  await deleteProjectFile('p1', id);
  expect(await listProjectFiles('p1')).toEqual([]);
  service.demandRightUse();

  setWebClient({ fetch: () => Promise.reject(new TypeError('Failed to fetch')) });
  expect(await renameProjectFile('p1', id, 'cv.pdf')).toMatchObject({ ok: false, status: 0 });
});

test('without a web service there are no files, and nobody is asked', async () => {
  expect(await listProjectFiles('p1')).toEqual([]);
});
