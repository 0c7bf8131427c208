/*
 * These tests call read_file and view_image on an explorer and check the answer that the model
 * would get. Paths under files/ are served from the attachments of the conversation, other paths
 * from the host's file service if there is one. Failures come back as an error field in the answer
 * and are not thrown.
 */
import { expect, test } from 'vitest';
import type { IFileReadService } from '../contracts/services.ts';
import { newAttachment, newExplorer, storageOf } from './explorer.fixture.ts';

const notes = newAttachment('notes.txt', 'one\ntwo\nthree');
const photo = newAttachment('hat.jpg', 'JPG', { category: 'image', mimeType: 'image/jpeg' });
/**
 * One line of 400,000 characters, too long to be read whole, so the answer asks for offset and
 * limit.
 */
const long = newAttachment('long.txt', 'x'.repeat(400_000));

/** A child agent, which has no access to the user's other files. */
function explorerWithFiles(snapshotOnly = false) {
  const files = [notes, photo, long];
  const explorer = newExplorer({
    deps: { attachmentStorageService: storageOf(...files) },
    config: { snapshotOnly },
  });
  // The attachments go both into the storage and into the runtime's own list.
  explorer.runtime.knownAttachments = files;
  return explorer;
}

// An offset given as the text '2' is answered with lineCount 3, like the whole file, while the
// number 2 with limit 1 yields just 'two' out of 3 lines.
test.each([
  ['read_file', { path: 'files/notes.txt' }, { content: 'one\ntwo\nthree', lineCount: 3 }],
  ['read_file', { path: 'files/notes.txt', offset: '2' }, { lineCount: 3 }],
  [
    'read_file',
    { path: 'notes.txt', offset: 2, limit: 1 },
    { content: 'two', totalLines: 3, truncated: true },
  ],
  ['read_file', { path: 'files/long.txt' }, { error: expect.stringContaining('offset and limit') }],
  ['read_file', { path: 'files/hat.jpg' }, { error: expect.stringContaining("view_image('files/hat.jpg')") }],
  ['read_file', { path: '/etc/hosts' }, { error: 'read_file is not available in this environment' }],
  ['view_image', { path: 'files/notes.txt' }, { error: expect.stringContaining('not an image') }],
  ['view_image', {}, { error: 'view_image is not available in this environment' }],
])('%s %j', async (tool, args, expected) => {
  expect(await explorerWithFiles().answerTo(tool, args)).toMatchObject(expected);
});

test('a picture that left the conversation comes back, unless the model works without pictures', async () => {
  const args = { path: 'files/hat.jpg' };
  const response = { path: 'files/hat.jpg', sizeBytes: 3, mimeType: 'image/jpeg' };
  const shown = await explorerWithFiles().call('view_image', args);
  expect(shown).toMatchObject({
    response,
    parts: [{ inlineData: { mimeType: 'image/jpeg', data: 'SlBH' } }],
  });
  // The exact comparison proves that no picture parts are sent along.
  expect(await explorerWithFiles(true).call('view_image', args)).toEqual({ response, isMetaTool: true });
});

test('other files come from the host, whose refusals reach the model', async () => {
  const fileReadService: IFileReadService = {
    readFile: async () => Promise.reject(new Error('Access denied: sensitive file blocked (/key)')),
    readImage: async path => ({ base64: 'UE5H', mimeType: 'image/png', path, sizeBytes: 3 }),
  };
  const { call, answerTo } = newExplorer({ deps: { fileReadService } });
  // The host's rejection becomes an ordinary answer that names the path, so the model can choose
  // another file.
  expect(await answerTo('read_file', { path: '/key' })).toEqual({
    error: 'Access denied: sensitive file blocked (/key)',
    path: '/key',
  });
  expect(await answerTo('read_file')).toEqual({ error: 'path parameter is required' });
  expect((await call('view_image', { path: '/a.png' })).parts).toHaveLength(1);
});
