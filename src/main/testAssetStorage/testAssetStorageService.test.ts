/*
 * Checks the asset store against real files in a temporary folder that is made anew for each test.
 * The source file lies directly in that folder, beside the store's own subfolder, so it shows
 * whether a deletion reached beyond the store.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { TestAssetStorageService } from './testAssetStorageService.ts';

let folder: string;
let source: string;
let storage: TestAssetStorageService;
beforeEach(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  folder = await mkdtemp(join(tmpdir(), 'test-assets-'));
  source = join(folder, 'my report.pdf');
  await writeFile(source, 'old');
  storage = new TestAssetStorageService({ folder });
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

it('copies a file once, and again when it was edited or its copy is gone', async () => {
  const first = await storage.copyFile(source);
  expect(first.originalName).toBe('my report.pdf');
  expect(await storage.copyFile(source)).toEqual(first);

  // Six bytes instead of three change the key under which a copy is remembered, even if both
  // writes got the same time.
  await writeFile(source, 'edited');
  const edited = await storage.copyFile(source);
  expect(await readFile(await storage.getAbsolutePath(edited.storedPath), 'utf8')).toBe('edited');
  expect(await readFile(await storage.getAbsolutePath(first.storedPath), 'utf8')).toBe('old');

  // The store still remembers this copy, so copyFile has to notice that its file is gone.
  await storage.delete(edited.storedPath);
  expect((await storage.copyFile(source)).storedPath).not.toBe(edited.storedPath);
});

it('deletes only its own files, and all of them although the list names others', async () => {
  // A second service knows no earlier copies, so the same source gets a second file.
  const [one, two] = [
    await storage.copyFile(source),
    await new TestAssetStorageService({ folder }).copyFile(source),
  ];
  // The third leads to a real copy, yet is refused because a stored path must be the bare file
  // name.
  const strangers = [source, '../my report.pdf', `../test-assets/${one.storedPath}`, '..', ''];
  for (const path of strangers)
    await expect(storage.getAbsolutePath(path), path).rejects.toThrow('Not a stored');

  const all = [one.storedPath, ...strangers, 'gone.pdf', two.storedPath];
  await expect(storage.deleteMultiple(all)).rejects.toThrow('Not a stored test asset');
  expect(await readdir(storage.folder)).toEqual([]);
  expect(await readFile(source, 'utf8')).toBe('old');
  await expect(storage.getAbsolutePath(one.storedPath)).rejects.toThrow('ENOENT');
});
