/*
 * Pins down which files end up on which steps of a plan. The tests write steps as short texts,
 * hand them with a pool of files to one helper, and compare the names or the whole assets that
 * come out. Two rules run through them: a file named in a text goes to that step, and a list that
 * a step already has is not replaced just because of its text. The helpers differ in what they do
 * with steps that name nothing, so similar texts have different outcomes here.
 */
import type { FileAsset, PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import {
  assignUploadedFiles,
  backfillUploadStepFileAssets,
  durableFileAssetsFromAttachments,
  findNamedFiles,
  giveFilesToPlan,
  otherFileIn,
  unknownFiles,
  withNamedFiles,
} from './planFileAssets.ts';

test('steps that put in a file get those of the chat, and no others do', () => {
  // An attachment is kept if it has a local path or a remote URL, so "lost.pdf" with neither drops
  // out. For "letter.pdf" the local path becomes `storedPath`, and its empty `r2Url` is left out
  // instead of being copied as ''.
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
  // Has the name of `cv` but another path, which tells the two helpers apart: backfilling leaves a
  // filled step alone, while `giveFilesToPlan` swaps the file for the new one of the same name.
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
  // A draft may have no list of steps, and then the input comes back as it is.
  expect(backfillUploadStepFileAssets(undefined, assets)).toBeUndefined();
  // What comes with a message may be anything, unless its name stands in the plan.
  const [both, ...named] = filled;
  // The first step names no file, so here it stays without any, though backfilling gave it both.
  // Comparing with `=== lost` works because backfilling leaves the list of a filled step
  // untouched, so it still holds the very same object.
  expect(giveFilesToPlan(given, assets)).toEqual([
    { ...both, fileAssets: undefined },
    ...named.map(step => (step.fileAssets?.[0] === lost ? { ...step, fileAssets: [cv] } : step)),
  ]);
});

// A name is found without a known verb around it, with spaces inside quotes, and only as a whole:
// "broken-cv.pdf" must not also bring "cv.pdf". In the last row the step keeps "letter.pdf", since
// a text is searched for names only while the step has no files.
test.each<[text: string, own: string[], files: string[]]>([
  ['Füge cv.pdf ein', [], ['cv.pdf']],
  ['Importa "Clienti di Maggio.csv"', [], ['Clienti di Maggio.csv']],
  ['Upload broken-cv.pdf', [], ['broken-cv.pdf']],
  ['Upload CV.PDF', ['letter.pdf'], ['letter.pdf']],
])('"%s", with %j before, gets %j from the chat', (text, own, files) => {
  const file = (originalName: string) => ({ storedPath: originalName, originalName });
  const known = ['cv.pdf', 'broken-cv.pdf', 'Clienti di Maggio.csv'].map(file);
  const [step] = giveFilesToPlan([{ type: 'action', text, fileAssets: own.map(file) }], known);
  expect(step?.fileAssets).toEqual(files.map(file));
});

test('a file that somebody names is found whatever the capitals, and told where nobody has it', () => {
  const stored = { storedPath: 'new', originalName: 'Über uns.pdf' };
  // Both names come to the same key once normalized and in lower case. The later entry wins, so
  // the order of this list decides that `stored` is found and not the older file.
  const known = [{ storedPath: 'old', originalName: 'über uns.pdf' }, stored];
  const ofProject = { storedPath: 'pf_1', originalName: 'cat.png' };
  // As file systems of some machines write it.
  const files = ['ÜBER UNS.pdf'.normalize('NFD'), 'cat.png'];
  // `withNamedFiles` gives each name an empty path, which marks it as named but not found yet;
  // `findNamedFiles` replaces just such entries.
  const steps = findNamedFiles(
    [withNamedFiles({ type: 'action', text: 'Upload it', files })],
    [...known, ofProject],
  );
  expect(steps[0]?.fileAssets?.[0]).toBe(stored);
  // "cat.png" is in the pool, but as a file of the project, and those are left out of the search.
  // It therefore keeps its empty path and is reported.
  expect(unknownFiles(steps)).toEqual(['cat.png']);
});

// A name comes back only if the new text no longer names cv.pdf and an earlier one did. Row two
// names nothing now, row three still names cv.pdf in other capitals, and in row four the earlier
// text never named it, so total.pdf is no replacement.
test.each<[before: string, text: string, other?: string]>([
  ['Attach cv.pdf', 'Attach letter.pdf', 'letter.pdf'],
  ['Attach cv.pdf', 'Attach the letter'],
  ['Attach cv.pdf', 'Attach CV.pdf and download total.pdf'],
  ['Import the list and export total.pdf', 'Import the list, then export total.pdf'],
])('a step with cv.pdf that was "%s" and is "%s" speaks of another file: %s', (before, text, other) => {
  const step = (words: string): PlanStep => ({
    ...{ type: 'action', text: words },
    fileAssets: [{ storedPath: 'x', originalName: 'cv.pdf' }],
  });
  expect(otherFileIn(step(text), [step(before)])).toBe(other);
});

// Each inner list of `uploads` is one batch that the agent put in. Batches go to unnamed upload
// steps in order only when their numbers match: two for two in the first row. With two batches for
// one step, as in the last two rows, the step gets those user files that were uploaded at all:
// a.pdf in one case, nothing in the other.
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
  ['those that were uploaded at all', ['Upload the contract'], [['bad.exe'], ['a.pdf']], [['a.pdf']]],
  ['no list of test cases', ['Upload two pictures'], [['x.png'], ['y.png']], [[]]],
])('an upload step gets %s', (_which, texts, uploads, expected) => {
  const fileOf = (name: string) => ({ storedPath: `chat/${name}`, originalName: name });
  // The same paths as in the uploads, but with a remote URL, so that the batches can be matched to
  // the user's files by `storedPath`.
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
  // The uploads went in without a URL, so a URL here shows that the user's own entry took their
  // place. The pattern leaves out "bad.exe" and "bad-a.pdf", which the user never had; rows
  // without a.pdf or b.pdf pass with an empty list.
  const own = assigned
    .flatMap(({ fileAssets = [] }) => fileAssets)
    .filter(file => /^[ab].pdf/.test(file.originalName));
  expect(own.every(({ r2Url }) => r2Url)).toBe(true);
});
