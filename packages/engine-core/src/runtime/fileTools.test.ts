/*
 * Calls the two file handlers as the model would, with a path and optional range, and checks the
 * response it gets back. Three attachments serve as the user's files: a short text, a picture and
 * a text beyond the size limit. Most cases run without a file service, which shows that
 * attachments do not depend on one; the last test adds a service that refuses text and delivers an
 * image.
 */
import { expect, test } from 'vitest';
import type { IFileReadService } from '../contracts/files.ts';
import type { ToolCallContext } from '../contracts/loop.ts';
import { newAttachment, storageOf } from './attachments.fixture.ts';
import { handleReadFile, handleViewImage } from './fileTools.ts';

const notes = newAttachment('notes.txt', 'one\ntwo\nthree');
const photo = newAttachment('hat.jpg', 'JPG', { category: 'image', mimeType: 'image/jpeg' });
/**
 * Its 400,000 characters exceed the limit of 300 * 1024 = 307,200, so reading it whole must fail.
 */
const long = newAttachment('long.txt', 'x'.repeat(400_000));

/** Without a service, an agent has no access to the user's other files. */
function agentWithFiles({
  snapshotOnly = false,
  fileReadService,
}: {
  snapshotOnly?: boolean;
  fileReadService?: IFileReadService;
} = {}) {
  const knownAttachments = [notes, photo, long];
  const attachmentStorageService = storageOf(...knownAttachments);
  // There is no readUserPlaces here, so paths are not checked against what the user named, and the
  // context can do without a session.
  const host = { knownAttachments, baseDeps: { attachmentStorageService, fileReadService } };
  const handlers = { read_file: handleReadFile, view_image: handleViewImage };
  return (name: keyof typeof handlers, args: Record<string, unknown> = {}) =>
    handlers[name](host, { name, args }, { snapshotOnly } as ToolCallContext);
}

// The offset '2' is a string and is ignored, so all three lines come back. The number 2 with limit
// 1 yields just the second line. Attachments are found by stored path as well as by original name.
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
] as const)('%s %j', async (tool, args, expected) => {
  expect((await agentWithFiles()(tool, args)).response).toMatchObject(expected);
});

test('a picture that left the conversation comes back, unless the model works without pictures', async () => {
  const args = { path: 'files/hat.jpg' };
  const response = { path: 'files/hat.jpg', sizeBytes: 3, mimeType: 'image/jpeg' };
  expect(await agentWithFiles()('view_image', args)).toMatchObject({
    response,
    parts: [{ inlineData: { mimeType: 'image/jpeg', data: 'SlBH' } }],
  });
  const withoutPictures = agentWithFiles({ snapshotOnly: true });
  // The exact comparison matters: it fails if the answer still carries picture parts.
  expect(await withoutPictures('view_image', args)).toEqual({ response, isMetaTool: true });
});

test('other files come from the host, whose refusals reach the model', async () => {
  const call = agentWithFiles({
    fileReadService: {
      // The handler must pass this text on unchanged and add the path that was asked for.
      readFile: async () => Promise.reject(new Error('Access denied: sensitive file blocked (/key)')),
      readImage: async path => ({ base64: 'UE5H', mimeType: 'image/png', path, sizeBytes: 3 }),
    },
  });
  expect((await call('read_file', { path: '/key' })).response).toEqual({
    error: 'Access denied: sensitive file blocked (/key)',
    path: '/key',
  });
  // With a service present, an absent path gets its own message instead of the one about the
  // environment.
  expect((await call('read_file')).response).toEqual({ error: 'path parameter is required' });
  expect((await call('view_image', { path: '/a.png' })).parts).toHaveLength(1);
});
