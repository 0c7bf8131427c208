import type { FileAsset, PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { findNamedUploadFile, resolveUploads, type UploadStores } from './uploadFiles.ts';

test.each<[text: string, name: string | undefined]>([
  ["Upload 'contract.pdf'", 'contract.pdf'],
  ['Upload “Offer 2 (final).PDF” to the form', 'Offer 2 (final).PDF'],
  ['Upload the file (report_v1.2.xlsx).', 'report_v1.2.xlsx'],
  ['Upload Übersicht.docx', 'Übersicht.docx'],
  ['Upload the invoice', undefined],
  ['Upload any .pdf file', undefined],
  ['Upload a picture (*.png, .jpg)', undefined],
  ["Press 'Drop your .pdf' and upload a file", undefined],
  ['Upload the file from https://shop.test/prices.pdf', undefined],
  ['Upload the file from shop.test/prices.pdf', undefined],
  ['Upload a document, e.g. "report.pdf"', undefined],
  ['Open the context menu of "notes.txt" and click "Upload to cloud"', undefined],
  ['Choose "notes.txt" and click "Upload"', 'notes.txt'],
])('"%s" asks for the file %s', (text, name) => {
  expect(findNamedUploadFile(text)).toBe(name);
});

const store = (...held: string[]) => ({
  getAbsolutePath: async (path: string) => {
    if (held.includes(path)) return `/store/${path}`;
    throw new Error('Not here');
  },
});
const stores: UploadStores = {
  testAssetStorageService: store('asset'),
  attachmentStorageService: {
    ...store('attachment', ''),
    fetchRemoteCopy: async (url, name) => {
      if (url.includes('gone')) throw new Error('Failed to download: 404');
      return `/tmp/${name}`;
    },
  },
  sampleFilesService: {
    list: async () => [{ name: 'Sample', absolutePath: 'C:\\samples\\Sample.pdf', mimeTypes: [] }],
  },
};

const file = (storedPath: string, r2Url?: string): FileAsset => ({
  storedPath,
  originalName: 'a.pdf',
  r2Url,
});
const upload = (text: string, ...fileAssets: FileAsset[]): PlanStep => ({
  text: `Upload ${text}`,
  type: 'action',
  fileAssets,
});

test('files come from the stores or from afar, and never from where a plan says', async () => {
  const steps = [
    upload('it', file('asset')),
    upload('both', file('attachment'), file('asset')),
    upload('it', file('', 'https://files.test/a')),
    upload('it', file('/etc/hostname', 'https://files.test/gone')),
    upload('both', file('asset'), { ...file('/etc/hostname'), originalName: 'b.pdf' }),
    { ...upload('it', file('/etc/hostname')), type: 'verify' as const },
    // Whoever has tagged a file means it, whatever the word for it is.
    { ...upload('', file('asset')), text: 'Attach a.pdf to the claim' },
    { ...upload('', file('/etc/hostname')), text: 'Delete a.pdf' },
  ];
  const { files, missing } = await resolveUploads(steps, stores);
  expect([...files]).toEqual([
    [1, ['/store/asset']],
    [2, ['/store/attachment', '/store/asset']],
    [3, ['/tmp/a.pdf']],
    [7, ['/store/asset']],
  ]);
  const reason = 'assets_unresolvable';
  const [gone, foreign] = [
    '"a.pdf": Failed to download: 404',
    '"b.pdf" (/etc/hostname): not found in any storage and no r2Url',
  ];
  expect(missing).toEqual([
    { stepNumber: 4, stepText: 'Upload it', fileName: 'a.pdf', reason, errors: [gone] },
    { stepNumber: 5, stepText: 'Upload both', fileName: 'b.pdf', reason, errors: [foreign] },
  ]);
});

test('a step without files needs one only when it names it and the host has no such sample', async () => {
  const steps = [
    upload('the invoice', file('asset')),
    upload('it again and open a.pdf'),
    upload("'sample.PDF'"),
    upload("'other.pdf'"),
    upload('the invoice'),
  ];
  expect((await resolveUploads(steps, stores)).missing).toEqual([
    {
      stepNumber: 4,
      stepText: "Upload 'other.pdf'",
      fileName: 'other.pdf',
      reason: 'named_file_without_assets',
    },
  ]);
});

testHostileTexts({ findNamedUploadFile });
