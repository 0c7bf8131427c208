import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';

const { service, openSession } = openAgentBrowser();
const { sessionId, act } = openSession();

const folder = mkdtempSync(join(tmpdir(), 'uploads-'));
const [one, two] = ['one.txt', 'two.txt'].map(name => join(folder, name)) as [string, string];

beforeAll(async () => {
  for (const path of [one, two]) writeFileSync(path, 'Hello');
  await act('screenshot');
});

const read = (expression: string) => service.evaluate(sessionId, expression);
const show = (html: string) =>
  read(`document.body.innerHTML = ${JSON.stringify(html)};
    Promise.all([...document.querySelectorAll('iframe')].map(frame => new Promise(done => { frame.onload = done; })))`);
const FILLED = `[...document.querySelectorAll('input')].filter(each => each.files?.length).map(each => each.id).join()`;

const input = (id: string, more = '') => `<input type="file" id="${id}" ${more}>`;
const MARK = 'data-zorvanta-file-target="true"';

test.each([
  ['the marked input', input('a', MARK) + input('b'), 'a'],
  ['the last one when nothing tells', input('a') + input('b', 'hidden'), 'b'],
  [
    'the last one in an open dialog',
    `<dialog open>${input('a')}</dialog><dialog>${input('b')}</dialog>${input('c')}`,
    'a',
  ],
])('files go to %s', async (_, html, id) => {
  await show(html);
  const { metadata } = await act('upload_file', { filePaths: [one] });
  expect(metadata).toMatchObject({ elementType: 'file', multiple: false, fileCount: 1 });
  expect(await read(FILLED)).toBe(id);
});

test('a stale mark is forgotten, and a marked input in a frame comes before one in the page', async () => {
  await show(
    `${input('a', MARK)}${input('b')}<iframe srcdoc='${input('c', `${MARK} multiple accept=".txt"`)}'></iframe>`,
  );
  await act('upload_file', { filePaths: [one], clearStaleMarker: true });
  expect(await read(FILLED)).toBe('b');
  await show(`${input('b')}<iframe srcdoc='${input('c', `${MARK} multiple accept=".txt"`)}'></iframe>`);
  const { metadata } = await act('upload_file', { filePaths: [one, two] });
  expect(metadata).toMatchObject({ accept: '.txt', multiple: true, fileCount: 2 });
});

const FAILURES: [string, string, string[], EnvStateMetadata][] = [
  [
    'a missing file',
    input('a'),
    [join(folder, 'none.txt')],
    { error: `File upload failed: there is no file ${join(folder, 'none.txt')}`, elementType: 'file' },
  ],
  ['a refused path', input('a'), [two], { error: 'File upload failed: not this one', elementType: 'file' }],
  [
    'too many files',
    input('a'),
    [one, one],
    { error: expect.stringContaining('Non-multiple file input'), elementType: 'file' },
  ],
  [
    'a page without inputs',
    '<p>Nothing</p>',
    [one],
    { error: 'No file input found. Use click_at on the file input first.' },
  ],
  [
    'another field',
    '<input autofocus>',
    [one],
    {
      error: 'No file input found. Use click_at on the file input/upload area first.',
      elementType: 'not-file-input',
    },
  ],
];

test.each(FAILURES)('%s is named', async (_, html, filePaths, metadata) => {
  vi.spyOn(service, 'refuseUpload').mockImplementation(path => (path === two ? 'not this one' : undefined));
  const stored = vi.spyOn(service, 'onFilesUploaded');
  await show(html);
  await read('document.querySelector("[autofocus]")?.focus()');
  expect((await act('upload_file', { filePaths })).metadata).toMatchObject(metadata);
  expect(stored).not.toHaveBeenCalled();
});
