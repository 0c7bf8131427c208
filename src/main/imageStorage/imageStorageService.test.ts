/*
 * Tries the image storage on real files in a temporary folder: saving and reading, refusing bad
 * references, deleting, and clearing away the oldest pictures when a limit is passed. A second
 * service opened on the same folder plays the part of a restart, since it has nothing in memory.
 * The ages of pictures are made up by setting the times of their files. The last test is about the
 * memory cache alone.
 */
import { mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { StoredImageRef } from '@zorvanta/engine-core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createImageStorageHandlers } from '../ipc/imageStorage.ts';
import { ImageCache } from './imageCache.ts';
import { ImageStorageService } from './imageStorageService.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'images-'));
  vi.spyOn(console, 'log').mockReturnValue();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

/**
 * Each call makes a new service, so what it knows must come from the folder.
 */
const open = () => new ImageStorageService({ folder });
const noAccount = { getWebApiUrl: () => '', getAuthData: async () => null };
const handlersOf = (storage: ImageStorageService) => createImageStorageHandlers(storage, noAccount);
const issue = (issueId: string, projectId = 'p1') => ({ type: 'issue' as const, projectId, issueId });
const message = (sessionId: string, messageId: string) =>
  ({ type: 'message', projectId: 'p1', sessionId, messageId }) as const;
/**
 * Gives bare file names, whatever folder they lie in, and includes files that are no pictures.
 * They are sorted because `readdir` promises no order.
 */
const storedFiles = async () => {
  const entries = await readdir(join(folder, 'images/projects'), { recursive: true, withFileTypes: true });
  return entries
    .filter(entry => entry.isFile())
    .map(entry => entry.name)
    .sort();
};

/** Stores a picture of 1000 bytes as if that had been some days ago. */
async function saveOld(storage: ImageStorageService, issueId: string, days: number) {
  await storage.save(issue(issueId), Buffer.alloc(1000, issueId));
  const time = new Date(Date.now() - days * 24 * 60 * 60 * 1000);
  // The clean-up goes by the age of the file, so this makes the picture old for a service opened
  // later as well.
  await utimes(join(folder, 'images/projects/p1/issues', `${issueId}.png`), time, time);
}

it('gives the page the picture that was stored last, before and after a restart', async () => {
  const base64 = Buffer.from('new').toString('base64');
  for (const image of [message('s1', 'm1'), issue('i1')]) {
    // The page does not wait for one answer before it sends the next request.
    const handlers = handlersOf(open());
    // Neither save is awaited. The read after them must still give the second picture, not the
    // first and not null.
    handlers['image-storage:save']({ ...image, base64: 'b2xk' });
    handlers['image-storage:save']({ ...image, base64 });
    expect(await handlers['image-storage:get'](image)).toBe(base64);
    // This service has not seen the saves, so its answer shows what reached the disk.
    expect(await handlersOf(open())['image-storage:get'](image)).toBe(base64);
  }
  expect(await open().get(issue('unknown'))).toBeNull();
  expect(await open().exists(issue('i1'))).toBe(true);
});

// The rows break the type of a reference on purpose: parts are missing, the kind is unknown, or an
// identifier would lead out of the folder.
it.each<[image: object, failure: string]>([
  [
    { type: 'message', projectId: 'p1', sessionId: 's1' },
    'sessionId and messageId required for message images',
  ],
  [{ type: 'issue', projectId: 'p1' }, 'issueId required for issue images'],
  [{ type: 'screenshot', projectId: 'p1' }, 'Unknown image type: screenshot'],
  [{ type: 'issue', issueId: 'i1' }, 'Not a usable identifier: undefined'],
  [issue('i1', '..'), 'Not a usable identifier: ..'],
  [issue('../../../../secrets'), 'Not a usable identifier'],
])('refuses %j', async (image, failure) => {
  const ref = image as StoredImageRef;
  await expect(open().save(ref, Buffer.from('a'))).rejects.toThrow(failure);
  for (const operation of ['get', 'exists', 'delete'] as const) {
    await expect(open()[operation](ref)).rejects.toThrow(failure);
  }
  await expect(open().clearProject('..')).rejects.toThrow();
  await expect(open().deleteSession('p1', '..')).rejects.toThrow();
  // Refusing must come before the disk is touched; not even an empty folder may be left behind.
  expect(await readdir(folder)).toEqual([]);
});

it('deletes what it is asked to and nothing beside it', async () => {
  const storage = open();
  const images = [
    message('s1', 'a'),
    message('s1:child-1', 'b'),
    message('s2', 'c'),
    issue('d'),
    issue('e', 'p2'),
  ];
  await Promise.all(images.map(image => storage.save(image, Buffer.from('a'))));

  await storage.deleteSession('p1', 's1');
  // Asked of the same service, so a copy left in memory would show up here.
  expect(await storage.get(images[0])).toBeNull();
  expect(await storedFiles()).toEqual(['b.png', 'c.png', 'd.png', 'e.png']);

  await storage.delete(images[4]);
  // The deleted picture was the only one of `p2`, and the emptied folder of the project goes with
  // it.
  expect(await readdir(join(folder, 'images/projects'))).toEqual(['p1']);
  await storage.clearProject('p1');
  expect(await storage.get(images[3])).toBeNull();
  expect(await readdir(join(folder, 'images/projects'))).toEqual([]);
});

it('frees space from the oldest picture on, and only as much as it must', async () => {
  const storage = open();
  // Saved in another order than that of their ages, so that the order of saving cannot pass for
  // the right one.
  for (const [issueId, days] of [
    ['b', 3],
    ['a', 4],
    ['c', 2],
    ['d', 1],
  ] as const) {
    await saveOld(storage, issueId, days);
  }
  // No picture, though larger than all four together: it must neither count towards the limit nor
  // be deleted.
  await writeFile(join(folder, 'images/projects/p1/notes.txt'), Buffer.alloc(5000));
  // 4000 bytes of pictures are far below the default limit of 5 GiB.
  expect(await storage.runCleanup()).toEqual({ deletedCount: 0, freedBytes: 0 });

  // The four pictures have 4000 bytes. Without `a` there are 3000, still too many; without `b`
  // there are 2000, which fits, so `c` and `d` stay.
  await storage.settings.update({ limitBytes: 2500 });
  await open().initialize();
  expect(await storedFiles()).toEqual(['c.png', 'd.png', 'notes.txt']);
  expect(await storage.getStats()).toEqual({
    totalSizeBytes: 2000,
    limitBytes: 2500,
    projects: [{ projectId: 'p1', messageImageCount: 0, issueImageCount: 2, totalSizeBytes: 2000 }],
  });
});

it('never clears away what is stored at that moment', async () => {
  const storage = open();
  // With a limit of one byte, all three old pictures have to go.
  await storage.settings.update({ limitBytes: 1 });
  for (const issueId of ['a', 'b', 'c']) await saveOld(storage, issueId, 1);
  // Not awaited, so that the save below happens while the clean-up is under way.
  const cleanup = storage.runCleanup();
  // In the place of the picture that goes last, while the others go.
  await storage.save(issue('c'), Buffer.from('new'));
  await cleanup;
  // The new picture stays although its 3 bytes are over the limit too.
  expect(await storedFiles()).toEqual(['c.png']);
  expect((await open().get(issue('c')))?.toString()).toBe('new');
});

it('clears nothing away when it cannot tell the limit', async () => {
  const error = vi.spyOn(console, 'error').mockReturnValue();
  const storage = open();
  await saveOld(storage, 'a', 1);
  // The first is no JSON at all. The second can be read, but its null takes the place of the
  // default limit and is refused as no size.
  for (const damaged of ['{"limitBy', '{"limitBytes": null}']) {
    await writeFile(join(folder, 'images/image-storage-settings.json'), damaged);
    await open().initialize();
    // Must be checked before `readOrDefault` is called, which prints an error of its own and would
    // then be the last call.
    expect(error).toHaveBeenLastCalledWith(
      '[ImageStorage] Failed to run startup cleanup:',
      expect.any(Error),
    );
    expect(await storage.settings.readOrDefault()).toEqual({
      limitBytes: 5 * 1024 ** 3,
      autoCleanupEnabled: true,
    });
    // Refused before the file is changed; the good update after it makes the damaged settings
    // usable again.
    await expect(storage.settings.update({ limitBytes: 0 })).rejects.toThrow('limitBytes');
    expect(await storage.settings.update({ limitBytes: 1024 ** 3 })).toMatchObject({ limitBytes: 1024 ** 3 });
  }
  expect(await storedFiles()).toEqual(['a.png']);
});

it('keeps the pictures in memory that were used last', () => {
  // A picture may take up half of the 10 bytes at most, so 5 is still kept and 6 is not.
  const cache = new ImageCache(10);
  cache.set('a', Buffer.alloc(4));
  cache.set('b', Buffer.alloc(4));
  cache.get('a');
  cache.set('a', Buffer.alloc(5));
  // `a` and `b` hold 5 + 4 = 9 bytes, and 5 more would make 14. `b` was unused for longest and
  // goes, which leaves 5 + 5 = 10, exactly the limit.
  cache.set('c', Buffer.alloc(5));
  expect(['a', 'b', 'c'].filter(path => cache.get(path))).toEqual(['a', 'c']);
  // Too large to be kept, and the earlier one under this name must not stay either.
  cache.set('a', Buffer.alloc(6));
  expect(['a', 'b', 'c'].filter(path => cache.get(path))).toEqual(['c']);
});
