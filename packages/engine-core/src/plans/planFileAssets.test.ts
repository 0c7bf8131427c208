import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import {
  assignUploadedFiles,
  backfillUploadStepFileAssets,
  durableFileAssetsFromAttachments,
  looksLikeAttachControl,
} from './planFileAssets.ts';

test.each([
  ['Drag & drop or BROWSE', true],
  ['Drag-and-drop files', true],
  ['Choose a file', true],
  ['Add document', true],
  ['Dropzone', true],
  ['Choose files', false],
  ['Attachments', false],
  ['Open in browser', false],
  ['Add an attachment', false],
])('a control labelled "%s" opens the file picker: %s', (label, opens) => {
  expect(looksLikeAttachControl(undefined, 7, label)).toBe(opens);
});

test('upload steps without a file get the stored files of the chat', () => {
  const assets = durableFileAssetsFromAttachments([
    { r2Key: 'k1', originalName: 'cv.pdf', r2Url: 'https://files.test/k1' },
    { r2Key: '', originalName: 'letter.pdf', r2Url: '', localPath: 'chat/letter.pdf' },
    { r2Key: '', originalName: 'lost.pdf', r2Url: '' },
  ]);
  const own = [{ storedPath: 'k0', originalName: 'own.pdf' }];
  const steps: PlanStep[] = [
    { type: 'action', text: 'Upload the CV' },
    { type: 'action', text: 'Upload the letter', fileAssets: own },
    { type: 'verify', text: 'The upload is listed' },
  ];
  expect(backfillUploadStepFileAssets(steps, assets)).toEqual([
    {
      ...steps[0],
      fileAssets: [
        { storedPath: 'k1', originalName: 'cv.pdf', r2Url: 'https://files.test/k1' },
        { storedPath: 'chat/letter.pdf', originalName: 'letter.pdf' },
      ],
    },
    steps[1],
    steps[2],
  ]);
  expect(backfillUploadStepFileAssets(undefined, assets)).toBeUndefined();
});

test.each<[string, string[], string[][], string[][]]>([
  [
    'its own upload',
    ['Upload the contract', 'Upload the logo'],
    [['a.pdf'], ['x.png']],
    [['a.pdf'], ['x.png']],
  ],
  ['the file that it names', ['Upload b.pdf'], [['bad.exe'], ['x.png']], [['b.pdf']]],
  ['all files of the user where nobody knows', ['Upload the contract'], [], [['a.pdf', 'b.pdf']]],
])('an upload step gets %s', (_which, texts, uploads, expected) => {
  const fileOf = (name: string) => ({ storedPath: `chat/${name}`, originalName: name });
  const userFiles = ['a.pdf', 'b.pdf'].map(name => ({
    ...fileOf(name),
    r2Url: `https://files.test/${name}`,
  }));
  const steps = texts.map((text): PlanStep => ({ type: 'action', text }));
  const assigned = assignUploadedFiles(
    steps,
    userFiles,
    uploads.map(names => names.map(fileOf)),
  );
  expect(assigned.map(({ fileAssets = [] }) => fileAssets.map(({ originalName }) => originalName))).toEqual(
    expected,
  );
  const isOwn = assigned
    .flatMap(({ fileAssets = [] }) => fileAssets)
    .find(file => /pdf/.test(file.originalName));
  expect(isOwn?.r2Url).toBeDefined();
});
