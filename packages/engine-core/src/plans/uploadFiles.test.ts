/*
 * findPlanFiles runs against in-memory stores that hold only the paths given to them, and each
 * step shows one way of finding a file, losing it or needing none.
 */
import type { FileAsset, PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { findPlanFiles, type UploadStores } from './uploadFiles.ts';

const store = (...held: string[]) => ({
  getAbsolutePath: async (path: string) => {
    if (held.includes(path)) return `/store/${path}`;
    throw new Error('Not here');
  },
});
/**
 * The attachment store answers even to an empty path: if empty paths were looked up, step 3 would
 * get "/store/" instead of its remote copy.
 */
const stores: UploadStores = {
  testAssetStorageService: store('asset'),
  attachmentStorageService: {
    ...store('attachment', ''),
    fetchRemoteCopy: async (url, name) => {
      if (url.includes('gone')) throw new Error('Failed to download: 404');
      return `/tmp/${name}`;
    },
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
  const steps: PlanStep[] = [
    upload('it', file('asset')),
    upload('both', file('attachment'), file('asset')),
    upload('it', file('', 'https://files.test/a')),
    upload('it', file('/etc/hostname', 'https://files.test/gone')),
    upload('both', file('asset'), { ...file('/etc/hostname'), originalName: 'b.pdf' }),
    { ...upload('it', file('/etc/hostname')), type: 'verify' },
    { ...upload('', file('asset')), text: 'Attach a.pdf to the claim' },
    upload('"contract.pdf"'),
  ];
  const { files, missing } = await findPlanFiles(steps, stores);
  // Step 5 is left out whole although its first file was found. Steps 6 and 8 appear in neither
  // list: one is a verify step, the other carries no files.
  expect([...files]).toEqual([
    [1, ['/store/asset']],
    [2, ['/store/attachment', '/store/asset']],
    [3, ['/tmp/a.pdf']],
    [7, ['/store/asset']],
  ]);
  // A failed download reports its own message; the other wording is for a file without a remote
  // copy to try.
  expect(missing).toEqual([
    { stepNumber: 4, fileName: 'a.pdf', error: '"a.pdf": Failed to download: 404' },
    {
      stepNumber: 5,
      fileName: 'b.pdf',
      error: '"b.pdf" (/etc/hostname): not found in any storage and no r2Url',
    },
  ]);
});
