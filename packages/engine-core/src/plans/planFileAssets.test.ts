import type { FileAsset, PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import {
  assignUploadedFiles,
  backfillUploadStepFileAssets,
  durableFileAssetsFromAttachments,
  giveFilesToPlan,
  withNamedFiles,
} from './planFileAssets.ts';

test('steps that put in a file get those of the chat, and no others do', () => {
  const assets = durableFileAssetsFromAttachments([
    { r2Key: 'k1', originalName: 'cv.pdf', r2Url: 'https://files.test/k1' },
    { r2Key: '', originalName: 'letter.pdf', r2Url: '', localPath: 'chat/letter.pdf' },
    { r2Key: '', originalName: 'lost.pdf', r2Url: '' },
  ]);
  expect(assets).toEqual([
    { storedPath: 'k1', originalName: 'cv.pdf', r2Url: 'https://files.test/k1' },
    { storedPath: 'chat/letter.pdf', originalName: 'letter.pdf' },
  ]);
  const [cv, letter] = assets;
  const lost = { storedPath: 'lost', originalName: 'cv.pdf' };
  const own = { storedPath: 'k0', originalName: 'own.pdf' };
  const steps: [
    text: string,
    before: FileAsset[] | undefined,
    after: (FileAsset | undefined)[] | undefined,
  ][] = [
    ['Upload both files', undefined, [cv, letter]],
    ['Upload letter.pdf', undefined, [letter]],
    ['Attach "letter.pdf" to the message', undefined, [letter]],
    ['Upload the photo', [own], [own]],
    ['Upload the CV', [lost], [lost]],
    ['Attach the label "Urgent"', undefined, undefined],
    ['Delete "cv.pdf" from the upload list', undefined, [cv]],
    ['Click "Upload" without choosing a file', undefined, undefined],
    ['Continue without a file', undefined, undefined],
  ];
  const given = steps.map(([text, fileAssets]): PlanStep => ({ type: 'action', text, fileAssets }));
  const filled = backfillUploadStepFileAssets(given, assets);
  expect(filled.map(({ text, fileAssets }) => [text, fileAssets])).toEqual(
    steps.map(([text, , after]) => [text, after]),
  );
  expect(backfillUploadStepFileAssets(undefined, assets)).toBeUndefined();
  // Whoever attaches a file to the plan itself has read that it is missing.
  expect(giveFilesToPlan(given, assets)).toEqual(
    filled.map(step => (step.fileAssets?.[0] === lost ? { ...step, fileAssets: [cv] } : step)),
  );
});

test.each<[text: string, own: string[], files: string[]]>([
  ['Füge cv.pdf ein', [], ['cv.pdf']],
  ['Importa "Clienti di Maggio.csv"', [], ['Clienti di Maggio.csv']],
  ['Upload broken-cv.pdf', [], ['broken-cv.pdf']],
  ['Upload the CV', ['cv.pdf'], ['cv.pdf']],
  ['Upload cv.pdf and the photo', ['cv.pdf', 'IMG_1.png'], ['cv.pdf', 'IMG_1.png']],
  ['Upload CV.PDF', ['letter.pdf'], ['cv.pdf']],
  ['Upload letter.pdf and cv.pdf.', ['letter.pdf'], ['letter.pdf', 'cv.pdf']],
  ['Upload another.pdf', ['cv.pdf'], []],
])('"%s", with %j before, has %j', (text, own, files) => {
  const file = (originalName: string) => ({ storedPath: originalName, originalName });
  const known = ['cv.pdf', 'broken-cv.pdf', 'Clienti di Maggio.csv'].map(file);
  const step = withNamedFiles({ type: 'action', text, fileAssets: own.map(file) }, known);
  expect(step.fileAssets).toEqual(files.map(file));
});

test.each<[string, string[], string[][], string[][]]>([
  [
    'its own upload',
    ['Upload the contract', 'Upload the logo'],
    [['a.pdf'], ['x.png']],
    [['a.pdf'], ['x.png']],
  ],
  ['all files that it names', ['Upload a.pdf and b.pdf'], [], [['a.pdf', 'b.pdf']]],
  [
    'the file that it names, in any language',
    ['Hänge b.pdf an', 'Öffne die Liste'],
    [['b.pdf']],
    [['b.pdf'], []],
  ],
  [
    'the file that it names, and none whose name is a part of that',
    ['Upload bad-a.pdf', 'Upload a.pdf', 'Upload b.pdf'],
    [['a.pdf'], ['bad-a.pdf']],
    [['bad-a.pdf'], ['a.pdf'], ['b.pdf']],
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
    .find(file => /^[ab].pdf/.test(file.originalName));
  expect(isOwn?.r2Url).toBeDefined();
});
