/*
 * Checks how attached files become parts of a message, and how older ones are later replaced by a
 * hint for loading them again. Files go through `buildAttachmentParts` with a storage in memory;
 * the parts then form a trace that `stripOldFileAttachments` changes in place. Short contents make
 * the expected sizes easy to follow.
 */
import type { AttachmentMeta, TraceEntry } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { newAttachment, storageOf } from './attachments.fixture.ts';
import { buildAttachmentParts, stripOldFileAttachments } from './attachments.ts';

/**
 * The name is also the content, so "a.png" has five characters and is announced as 5B.
 */
const picture = (name: string, details?: Partial<AttachmentMeta>) =>
  newAttachment(name, name, { category: 'image', mimeType: 'image/png', ...details });
const document = (name: string, details?: Partial<AttachmentMeta>) =>
  newAttachment(name, name, { category: 'binary', mimeType: 'application/pdf', ...details });

const hostWith = (...files: ReturnType<typeof newAttachment>[]) => ({
  baseDeps: { attachmentStorageService: storageOf(...files) },
  runtimeName: 'Test',
  log() {},
});
const partsOf = (...files: ReturnType<typeof newAttachment>[]) =>
  buildAttachmentParts(hostWith(...files), files);

// Each case gives the file, a pattern for the first part and the number of parts. Two parts mean
// that the announcement is followed by the file itself. The huge files are huge by `sizeBytes`
// alone, 6 and 9 MiB, so that number decides whether they go inline.
test.each([
  ['a short text', newAttachment('a.txt', 'Hello'), /^\[ATTACHED FILE: a\.txt .*\]\nHello\n\[END FILE\]$/, 1],
  [
    'a long text',
    newAttachment('a.txt', 'x'.repeat(150_000), { localPath: '/kept/a.txt' }),
    /x\n\[TRUNCATED — use read_file\('\/kept\/a\.txt'\) for full content\]\n\[END FILE\]$/,
    1,
  ],
  [
    'a picture',
    picture('a.png'),
    /^\[ATTACHED IMAGE: a\.png \| path:files\/a\.png \| 5B \| image\/png\]$/,
    2,
  ],
  ['a huge picture', picture('a.png', { sizeBytes: 6 * 2 ** 20 }), /too large for inline/, 1],
  ['a document', document('a.pdf'), /read_source_document.*upload_file/s, 2],
  ['a huge document', document('a.pdf', { sizeBytes: 9 * 2 ** 20 }), /^\[USER-PROVIDED FILE: a\.pdf/, 1],
])('%s', async (_name, file, text, count) => {
  const parts = await partsOf(file);
  expect(parts).toHaveLength(count);
  expect(parts[0]).toEqual({ text: expect.stringMatching(text) });
});

test('a file that cannot be read is announced all the same', async () => {
  const files = [newAttachment('a.txt', ''), picture('b.png'), document('c.pdf')];
  // The host has no files, so each read fails. A part without text would show up as `false` here,
  // so the three expected texts also prove that nothing was put inline.
  const texts = (await buildAttachmentParts(hostWith(), files)).map(part => 'text' in part && part.text);
  expect(texts).toEqual([
    expect.stringContaining('[ERROR reading file: No such file: files/a.txt]'),
    expect.stringContaining('ERROR: No such file: files/b.png. Use view_image'),
    expect.not.stringContaining('attached below'),
  ]);
});

test('only the newest files stay in the conversation; the others can be loaded again', async () => {
  // Gives five parts: the text file in one, then the picture and the document with an announcement
  // and their data each. The announcements are therefore `older[1]` and `older[3]`.
  const older = await partsOf(newAttachment('1.txt', '1'), picture('1.png'), document('1.pdf'));
  const newer = await partsOf(
    newAttachment('2.txt', '2'),
    newAttachment('3.txt', '3'),
    document('2.pdf'),
    // Never inline, and yet the picture that the user means now.
    picture('2.png', { sizeBytes: 6 * 2 ** 20 }),
  );
  // Has the same shape as an attached picture, but no announcement stands before it. It must
  // survive, even right after the data of a document.
  const screenshot = { inlineData: { mimeType: 'image/png', data: 'UE5H' } };
  const trace: TraceEntry[] = [
    { role: 'user', parts: [...older, screenshot] },
    { role: 'user', parts: newer },
  ];
  // Copied beforehand because stripping works on the trace itself, and the trace holds this very
  // array.
  const newerBefore = structuredClone(newer);
  stripOldFileAttachments(trace);
  const once = structuredClone(trace);
  // A second pass must find nothing more to do, or the hints left by the first would be changed
  // again.
  stripOldFileAttachments(trace);
  expect(trace, 'stripped again').toEqual(once);
  expect(trace[1]!.parts).toEqual(newerBefore);
  // The text file is replaced whole, since its content stands in its announcement. For the picture
  // and the document only the data gives way to a hint, and the order of the parts stays.
  expect(trace[0]!.parts).toEqual([
    {
      text: "[FILE EVICTED: 1.txt (1B) — use read_file('files/1.txt') to reload, or upload_file(['files/1.txt']) to use in browser]",
    },
    older[1],
    {
      text: "[IMAGE EVICTED: 1.png (5B) — use view_image('files/1.png') to reload, or upload_file(['files/1.png']) to use in browser]",
    },
    older[3],
    {
      text: "[DOCUMENT EVICTED: 1.pdf (5B) — use read_source_document('1.pdf') to reload its content, or upload_file(['files/1.pdf']) to use in browser]",
    },
    screenshot,
  ]);
});
