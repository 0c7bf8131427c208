/*
 * Checks where StoredTree places files and what the picture and video stores keep when their
 * process dies. The first tests pass identifiers to the tree and compare the paths or names that
 * come back. The last one lets a child process store without pause, kills it several times and
 * opens the same folder again. The child prints a number only after its four saves are done, so
 * each printed number is a promise that the test can check.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { ImageStorageService } from './imageStorage/imageStorageService.ts';
import { nameOnDisk, StoredTree } from './storedTree.ts';
import { VideoStorageService } from './videoStorage/videoStorageService.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'stored-tree-'));
});
afterEach(() => rm(folder, { recursive: true }));

it('finds no place for identifiers that would lead out of the tree', async () => {
  await mkdir(join(folder, 'root'));
  await writeFile(join(folder, 'secret.png'), 'secret');
  await symlink(folder, join(folder, 'root', 'up'));
  // Both links lie inside the root but lead out of it: 'up' to the parent folder, and 'link' with
  // the extension .png to the secret file.
  await symlink(join(folder, 'secret.png'), join(folder, 'root', 'link.png'));
  const tree = new StoredTree(join(folder, 'root'));
  const outside = ['', '.', '..', '../secret', 'a/b', 'a\\b', folder, 'link', undefined, null, 7, ['a']];
  for (const identifier of outside as string[]) {
    // The identifier serves as the message, so a failure tells which one was let through.
    expect(() => tree.locate([identifier], '.png'), String(identifier)).toThrow();
  }
  expect(() => tree.locate(['up', 'secret'], '.png')).toThrow('Not in this store');
  // Neither the folder nor the file exists yet: a place is given before anything is stored there.
  expect(tree.locate(['p1', 'a.b:c'], '.png')).toBe(join(folder, 'root', 'p1', 'a.b:c.png'));
});

it('gives each identifier a name of its own that Windows accepts', () => {
  expect(nameOnDisk('child-video:c1', 'win32')).toBe('child-video%3ac1');
  // The percent sign must be escaped too, as %25. Otherwise this identifier and the one above
  // would share the name child-video%3ac1.
  expect(nameOnDisk('child-video%3ac1', 'win32')).toBe('child-video%253ac1');
});

/** Stores pictures and videos without end, some of them in the place of earlier ones, and prints what is safe. */
const WRITER = `
  import { ImageStorageService } from ${JSON.stringify(import.meta.resolve('./imageStorage/imageStorageService.ts'))};
  import { VideoStorageService } from ${JSON.stringify(import.meta.resolve('./videoStorage/videoStorageService.ts'))};
  const [folder, first] = process.argv.slice(1);
  const images = new ImageStorageService({ folder });
  const videos = new VideoStorageService({ folder });
  const turn = { projectId: 'p1', sessionId: 's1', format: 'webm' };
  for (let n = Number(first); ; n++) {
    await Promise.all([
      images.save({ type: 'issue', projectId: 'p1', issueId: String(n) }, Buffer.alloc(100_000, n)),
      images.save({ type: 'issue', projectId: 'p1', issueId: 'latest' }, Buffer.alloc(100_000, n)),
      videos.saveVideo({ ...turn, turnId: String(n), data: Buffer.alloc(500_000, n) }),
      videos.saveVideo({ ...turn, turnId: 'latest', data: Buffer.alloc(500_000, n) }),
    ]);
    console.log(n);
  }`;

/** Gives the last number that was reported as stored. */
async function writeUntilKilled(first: number): Promise<number> {
  // With --eval there is no script path in process.argv, so the folder follows the program
  // directly and the writer's slice(1) finds both values.
  const args = ['--input-type=module', '--eval', WRITER, folder, String(first)];
  const writer = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
  // The listener is set before the output is read. The event may come while the loop still runs,
  // and a later listener would wait for it forever.
  const closed = once(writer, 'close');
  let last = first - 1;
  for await (const line of createInterface(writer.stdout)) {
    last = Number(line);
    // The clock starts with the first report, so each run completes at least one number. The
    // random delay of up to 20 ms lets the kill strike at different points of the later saves.
    if (last === first) setTimeout(() => writer.kill('SIGKILL'), Math.random() * 20);
  }
  await closed;
  return last;
}

it('loses no picture and no video when the process is killed while it stores others', {
  timeout: 60_000,
}, async () => {
  let last = 0;
  // Each run goes on after the last reported number, so three runs with at least one report each
  // reach 3 or more.
  for (let kills = 0; kills < 3; kills++) last = await writeUntilKilled(last + 1);
  expect(last).toBeGreaterThanOrEqual(3);

  // New services on the same folder see only what is on disk, as after a restart.
  const images = new ImageStorageService({ folder });
  const videos = new VideoStorageService({ folder });
  await Promise.all([images.initialize(), videos.initialize()]);
  const read = async (id: string) => {
    const video = await videos.getVideo({ projectId: 'p1', sessionId: 's1', turnId: id });
    return {
      image: await images.get({ type: 'issue', projectId: 'p1', issueId: id }),
      video: video && Buffer.from(video.base64, 'base64'),
    };
  };
  for (let n = 1; n <= last; n++) {
    // Buffer.alloc fills with the low byte of the number, so one wrong or missing byte fails the
    // comparison.
    const { image, video } = await read(String(n));
    expect(image?.equals(Buffer.alloc(100_000, n)), `picture ${n}`).toBe(true);
    expect(video?.equals(Buffer.alloc(500_000, n)), `video ${n}`).toBe(true);
  }
  // The last one that was under way may have come through or not, but never in part.
  const { image, video } = await read('latest');
  // The kill may strike after the save of last + 1 but before its report, so both contents are
  // right. A mixture or a shortened file matches neither.
  expect([last, last + 1].some(n => image?.equals(Buffer.alloc(100_000, n)))).toBe(true);
  expect([last, last + 1].some(n => video?.equals(Buffer.alloc(500_000, n)))).toBe(true);

  const files = await readdir(folder, { recursive: true });
  // The pattern finds names in which something follows the extension, such as 1.png.x. After
  // initialize() no such remains of a broken save may be left.
  expect(files.filter(file => /\.(png|webm)./.test(file))).toEqual([]);
});
