import { afterEach, expect, test } from 'vitest';
import { setWebClient } from '../bridge/webClient.ts';
import { listProjectFiles, renameProjectFile, uploadProjectFile } from './projectFiles.ts';

afterEach(() => setWebClient(undefined));

test('a refused name comes back with a free one, and a silent service with no status', async () => {
  const sent: [string, unknown][] = [];
  const answers = [Response.json({ error: 'Taken', suggestedName: 'cv-2.pdf' }, { status: 409 })];
  setWebClient({
    async fetch(path, init) {
      sent.push([path, JSON.parse(String(init?.body))]);
      const answer = answers.shift();
      if (!answer) throw new TypeError('Failed to fetch');
      return answer;
    },
  });
  const file = { name: 'cv.pdf', mimeType: 'application/pdf', blob: new Blob(['CV']) };
  expect(await uploadProjectFile('p1', file)).toEqual({
    ...{ ok: false, status: 409, error: 'Taken', suggestedName: 'cv-2.pdf' },
  });
  expect(await renameProjectFile('p1', 'a/b', 'cv.pdf')).toMatchObject({ ok: false, status: 0 });
  expect(sent).toEqual([
    ['/api/projects/p1/files', { name: 'cv.pdf', mimeType: 'application/pdf', dataBase64: btoa('CV') }],
    ['/api/projects/p1/files/a%2Fb', { name: 'cv.pdf' }],
  ]);
});

test('without a web service there are no files, and nobody is asked', async () => {
  expect(await listProjectFiles('p1')).toEqual([]);
});
