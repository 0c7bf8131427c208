import type { AttachmentMeta } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import {
  handleReadSourceDocumentCall,
  pickSourceDocument,
  type ReadSourceDocumentOptions,
  readSourceDocumentBytes,
  refsFromAttachments,
  refsFromTestPlan,
} from './sourceDocumentReader.ts';

const pdf = (name: string) => ({ name, mimeType: 'application/pdf' });
const offers = [pdf('Offer A.pdf'), pdf('Offer B.pdf')];

// 'offer' is part of both names and so picks neither, while 'offer b' is part of one. 'b_offer' is
// split into 'b' and 'offer'; 'b' is too short to count, and the 'offer' that remains fits both
// again.
test.each([
  [undefined, undefined],
  ['offer', undefined],
  ['offer b', 'Offer B.pdf'],
  ['OFFER A.PDF', 'Offer A.pdf'],
  ['b_offer', undefined],
])('two offers, asked for %j: %j', (documentName, expected) => {
  expect(pickSourceDocument(offers, documentName)?.name).toBe(expected);
});

// The same step is given twice, so both uploads have the key 'order.csv|a' and the second is
// skipped.
test('a file that two steps upload is one document', () => {
  const fileAssets = [{ storedPath: 'a', originalName: 'order.csv' }];
  const step = { text: 'Upload the order', type: 'action' as const, fileAssets };
  const expected = { name: 'order.csv', mimeType: 'text/plain', storedPath: 'a' };
  expect(refsFromTestPlan({ steps: [step, step] })).toEqual([expected]);
});

test('an attached "order.json" is a text like any other', () => {
  const order = { originalName: 'order.json', mimeType: 'application/json', category: 'text' };
  expect(refsFromAttachments([order as AttachmentMeta])[0]!.mimeType).toBe('text/plain');
});

/**
 * The defaults make a call that succeeds, so each case below states only what differs from it.
 */
const read = (options: Partial<ReadSourceDocumentOptions>) =>
  handleReadSourceDocumentCall({
    refs: [pdf('Offer A.pdf')],
    readBytes: async () => new TextEncoder().encode('1.186,14'),
    llm: async () => '{"currency":"EUR"}',
    ...options,
  });
/**
 * Serves as any dependency that breaks; its 'gone' must turn up in the error that the model gets.
 */
const fail = async () => Promise.reject(new Error('gone'));

// The case 'too large' declares 9 MiB against a limit of 8 and has a reader that fails. Its status
// shows that the declared size is checked before anything is loaded, as it would be 'error'
// otherwise.
test.each<[string, Partial<ReadSourceDocumentOptions>, object]>([
  ['read', {}, { status: 'ok', documentName: 'Offer A.pdf', extracted: { currency: 'EUR' } }],
  ['answered in prose', { llm: async () => 'Nothing there.' }, { status: 'ok', rawText: 'Nothing there.' }],
  ['none there', { refs: [] }, { status: 'not_found' }],
  [
    'unclear which',
    { refs: offers, documentName: 'offer' },
    { status: 'not_found', availableDocuments: ['Offer A.pdf', 'Offer B.pdf'] },
  ],
  [
    'of a type no model reads',
    { refs: [{ name: 'a.xlsx', mimeType: 'application/octet-stream' }] },
    { status: 'unsupported' },
  ],
  [
    'too large',
    { refs: [{ ...pdf('a.pdf'), sizeBytes: 9 * 2 ** 20 }], readBytes: fail },
    { status: 'too_large' },
  ],
  ['lost', { readBytes: fail }, { status: 'error', error: 'Could not load "Offer A.pdf": gone' }],
  ['refused by the model', { llm: fail }, { status: 'error', error: 'Document extraction failed: gone' }],
])('a document %s', async (_name, options, expected) => {
  // Compares just the keys that a case names, so the guidance and the list of documents may come
  // along unmentioned.
  expect(await read(options)).toMatchObject(expected);
});

// Both local paths fail and there is no `fetchRemoteCopy`, which leaves the plain download.
test('a file that is not on this machine comes from its remote copy, whose key nobody gets to see', async () => {
  const attachmentStorageService = { readBinary: fail, getAbsolutePath: fail };
  const ref = { ...pdf('a.pdf'), storedPath: 'a', r2Url: 'https://files.test/a.pdf?signature=s3cret' };
  const fetchImpl = vi.fn(async () => new Response('PDF'));
  const bytes = await readSourceDocumentBytes(ref, { attachmentStorageService, fetchImpl });
  expect(new TextDecoder().decode(bytes)).toBe('PDF');

  fetchImpl.mockResolvedValue(new Response('', { status: 404 }));
  const failure = readSourceDocumentBytes(ref, { attachmentStorageService, fetchImpl });
  // The pattern ends right after the path, so it fails if any part of the query gets into the
  // message.
  await expect(failure).rejects.toThrow(/^download failed \(404\) for https:\/\/files\.test\/a\.pdf$/);
});

test('where there is a host, it fetches the remote copy: its window reaches no other address', async () => {
  const fetchImpl = vi.fn();
  const attachmentStorageService = {
    getAbsolutePath: fail,
    fetchRemoteCopy: async (url: string, name: string) => `/copies/${new URL(url).host}/${name}`,
    // Refuses the stored path 'pf_a', so the bytes can only come from the path that
    // `fetchRemoteCopy` made up.
    async readBinary(path: string) {
      if (path !== '/copies/files.test/a.pdf') throw new Error('Not here');
      return { data: new TextEncoder().encode('PDF'), sizeBytes: 3 };
    },
  };
  const ref = { ...pdf('a.pdf'), storedPath: 'pf_a', r2Url: 'https://files.test/a' };
  const bytes = await readSourceDocumentBytes(ref, { attachmentStorageService, fetchImpl });
  expect(new TextDecoder().decode(bytes)).toBe('PDF');
  expect(fetchImpl).not.toHaveBeenCalled();
});
