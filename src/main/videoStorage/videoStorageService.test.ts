/*
 * Tests the storage of recordings in a temporary folder, partly through the handlers that the page
 * calls and partly on the service itself. Several services may open the same folder in turn,
 * because finished videos are found by their paths. For the clean-up, sizes and times of files are
 * set by hand, since it chooses by these.
 */
import { randomBytes } from 'node:crypto';
import { mkdtemp, readdir, rm, truncate, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { VideoFormat } from '@zorvanta/shared/records';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createVideoHandlers } from '../ipc/video.ts';
import { VideoStorageService } from './videoStorageService.ts';

let folder: string;
let session: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'videos-'));
  session = join(folder, 'videos/projects/p1/sessions/s1');
});
afterEach(async () => {
  vi.useRealTimers();
  await rm(folder, { recursive: true });
});

const open = () => new VideoStorageService({ folder });
const openHandlers = () =>
  createVideoHandlers(
    open(),
    { chooseSavePath: async () => undefined },
    { getWebApiUrl: () => '', getAuthData: async () => null },
  );
const turn = (turnId: string) => ({ projectId: 'p1', sessionId: 's1', turnId });
const save = (storage: VideoStorageService, turnId: string, format: VideoFormat = 'webm') =>
  storage.saveVideo({ ...turn(turnId), format, data: Buffer.from(turnId) });

/** Makes a stored video as large as that, without taking the space, and as if it had been stored then. */
async function age(turnId: string, gigabytes: number, minutes: number, ending = 'webm') {
  const path = join(session, `${turnId}.${ending}`);
  await truncate(path, gigabytes * 1024 ** 3);
  const time = new Date(Date.now() - minutes * 60_000);
  // Comes after truncate, which would set the time of change to now.
  await utimes(path, time, time);
}

it('gives the page a long video back as it was, with its record', async () => {
  const handlers = openHandlers();
  const base64 = randomBytes(2_000_000).toString('base64');
  // The colon becomes %3a in the file name on Windows.
  const video = turn('child-video:c1');
  const metadata = { turnId: 'a', sessionId: 's1', format: 'mp4' as const, durationMs: 5, actionMarkers: [] };
  const path = await handlers['video-storage:save']({ ...video, base64, format: 'mp4' });
  await handlers['video-storage:save-metadata']({ ...video, metadata });

  const stored = await handlers['video-storage:get'](video);
  expect(stored?.format).toBe('mp4');
  expect(stored?.base64 === base64).toBe(true);
  expect(await handlers['video-storage:get-path'](video)).toBe(path);
  expect(await handlers['video-storage:get-metadata'](video)).toEqual(metadata);

  await handlers['video-storage:delete-session']({ projectId: 'p1', sessionId: 's1' });
  expect(await handlers['video-storage:get'](video)).toBeNull();
  expect(await handlers['video-storage:get-path'](video)).toBeNull();
});

it('puts a video together that comes in pieces, and stores none with a gap', async () => {
  const handlers = openHandlers();
  const send = (text: string, index: number, isLast = false, turnId = 'a') => {
    const base64 = Buffer.from(text).toString('base64');
    return handlers['video-storage:save']({
      ...turn(turnId),
      format: 'webm',
      base64,
      piece: { index, isLast },
    });
  };
  await send('left over by a page that was closed', 0);
  await send('other', 0, true, 'b');
  // Turn a did send its piece 0, but the start of b has dropped it, so piece 1 has nothing to
  // follow.
  await expect(send('not begun', 1, true)).rejects.toThrow('A piece of the video is missing');
  await send('one, ', 0);
  expect(await handlers['video-storage:get'](turn('a'))).toBeNull();
  await send('two', 1, true);
  const stored = await handlers['video-storage:get'](turn('a'));
  expect(Buffer.from(stored?.base64 ?? '', 'base64').toString()).toBe('one, two');
  await expect(send('late', 2, true)).rejects.toThrow('A piece of the video is missing');
});

it('prefers WebM, and shows a video whose record is damaged', async () => {
  const storage = open();
  await save(storage, 'a', 'mp4');
  await save(storage, 'a', 'webm');
  await writeFile(join(session, 'a.json'), '{"turnId"');
  expect(await storage.getVideo(turn('a'))).toEqual({ format: 'webm', base64: 'YQ==' });
  expect(await storage.getVideoMetadata(turn('a'))).toBeNull();
});

it('refuses a format that would lead to another folder', async () => {
  await expect(save(open(), 'a', '/../../../../../b' as VideoFormat)).rejects.toThrow('Unknown video format');
  // The format is checked before a path is made, so not even the videos folder exists.
  expect(await readdir(folder)).toEqual([]);
});

it('makes room a minute after the first of several recordings, and keeps what was used last', async () => {
  const storage = open();
  for (const turnId of ['old', 'older', 'watched', 'recent']) await save(storage, turnId);
  await writeFile(join(session, 'old.json'), '{}');
  await writeFile(join(session, 'notes.txt'), '');
  await age('watched', 0, 60 * 24);
  await age('older', 2, 60 * 3);
  await age('old', 2, 60 * 2);
  // A turn counts as used when the latest of its files was, so a fresh record would keep the old
  // video.
  await age('old', 0, 60 * 2, 'json');
  await age('recent', 2, 60);
  // Reading renews the file's time; otherwise this one, a day old, would be the first to go.
  await storage.getVideo(turn('watched'));

  // Date stays real, because the clean-up compares it with the times of the files.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  // The service above already has a real timer running and would not start a faked one.
  const recording = open();
  const cleanup = vi.spyOn(recording, 'runCleanup');
  await save(recording, 'new');
  vi.advanceTimersByTime(40_000);
  await save(recording, 'newer');
  expect(cleanup).not.toHaveBeenCalled();
  // The second save does not push the timer back: it is due 60 seconds after the first, and now 80
  // have passed.
  vi.advanceTimersByTime(40_000);
  expect(cleanup).toHaveBeenCalledOnce();
  await cleanup.mock.results[0].value;
  // Slightly over 6 GiB exceed the limit of 5, so the oldest go until at most 3.5 are left:
  // removing older leaves 4, removing old leaves 2, and recent stays.
  const left = ['new.webm', 'newer.webm', 'notes.txt', 'recent.webm', 'watched.webm'];
  expect((await readdir(session)).sort()).toEqual(left);
});

it('clears away neither a store below its limit nor a video that is still fresh', async () => {
  const storage = open();
  await save(storage, 'a');
  // Exactly at the limit of 5 GiB, which is not yet too much.
  await age('a', 5, 60);
  await storage.runCleanup();
  await save(storage, 'b');
  // Now 11 GiB are stored and both videos are selected, but b was changed less than a minute
  // before the clean-up and stays, although its 6 GiB alone exceed the limit.
  await age('b', 6, 0);
  await storage.runCleanup();
  expect(await readdir(session)).toEqual(['b.webm']);
});
