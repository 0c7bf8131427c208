/*
 * Checks which sample files are listed from a folder and which ones an upload field's accept value
 * selects. The suggestions come from the application's own folder, so all seven files must be
 * present there.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, it } from 'vitest';
import { listSampleFiles, suggestSampleFiles } from './sampleFiles.ts';

const ALL = ['png', 'jpg', 'pdf', 'txt', 'json', 'zip', 'svg'].map(ending => `sample.${ending}`);

it('lists the files that are there, in their order', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'samples-'));
  // Written in the opposite order to the expected one: the order comes from the table of samples,
  // not from the folder.
  await writeFile(join(folder, 'sample.zip'), '');
  await writeFile(join(folder, 'sample.pdf'), '');
  expect(listSampleFiles(folder)).toEqual([
    { name: 'sample.pdf', absolutePath: join(folder, 'sample.pdf'), mimeTypes: ['application/pdf', '.pdf'] },
    expect.objectContaining({ name: 'sample.zip' }),
  ]);
  await rm(folder, { recursive: true });
});

it.each([
  ['', ALL],
  ['*/*', ALL],
  ['image/*', ['sample.png', 'sample.jpg', 'sample.svg']],
  ['.svg', ['sample.svg']],
  [' .PDF , text/plain', ['sample.pdf', 'sample.txt']],
  ['application/*', ['sample.pdf', 'sample.json', 'sample.zip']],
  ['video/mp4', []],
])('suggests for an upload field that accepts "%s": %j', (accept, names) => {
  expect(suggestSampleFiles(accept).map(path => basename(path))).toEqual(names);
});
