import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { filesWritten, JsonFile } from './sealedFile.ts';

let folder: string;
let path: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'sealed-file-'));
  path = join(folder, 'store', 'record.json');
});
afterEach(() => rm(folder, { recursive: true }));

const open = () => new JsonFile<Record<string, number>>(path, () => ({}));

it('keeps every one of many changes made at once, through several objects for the same file', async () => {
  const changes = Array.from({ length: 40 }, (_, n) => open().change(record => ({ ...record, [n]: n })));
  await Promise.all(changes);
  expect(Object.keys(await open().read())).toHaveLength(40);
  expect(await readdir(join(folder, 'store'))).toEqual(['record.json']);
});

it.runIf(process.platform !== 'win32')('lets nobody else read the file', async () => {
  await open().change(() => ({ a: 1 }));
  expect((await stat(path)).mode & 0o777).toBe(0o600);
});

it('leaves the file alone when a change fails, and goes on with the next', async () => {
  await open().change(() => ({ a: 1 }));
  const failing = open().change(() => {
    throw new Error('refused');
  });
  const next = open().change(record => ({ ...record, b: 2 }));
  await expect(failing).rejects.toThrow('refused');
  await next;
  expect(await open().read()).toEqual({ a: 1, b: 2 });
});

it.each(['', '{"a": 1, "b', 'null', '[1]', '"text"'])('keeps the damaged content %j aside', async damaged => {
  await mkdir(join(folder, 'store'));
  await writeFile(path, damaged);
  expect(await open().read()).toEqual({});
  expect(await readFile(path, 'utf8')).toBe(damaged);

  await open().change(record => ({ ...record, c: 3 }));
  expect(await open().read()).toEqual({ c: 3 });
  const [aside] = (await readdir(join(folder, 'store'))).filter(name => name !== 'record.json');
  expect(await readFile(join(folder, 'store', aside), 'utf8')).toBe(damaged);

  await open().delete();
  expect(await readdir(join(folder, 'store'))).toEqual([]);
});

it('does not take a file that cannot be read for an empty one', async () => {
  await mkdir(path, { recursive: true });
  await expect(open().read()).rejects.toThrow('EISDIR');
  await expect(open().change(() => ({ a: 1 }))).rejects.toThrow('EISDIR');
});

/** Adds one number after the other to the file and prints each that is safe. */
const WRITER = `
  import { JsonFile } from ${JSON.stringify(import.meta.resolve('./sealedFile.ts'))};
  const [path, first] = process.argv.slice(1);
  const file = new JsonFile(path, () => ({ padding: 'x'.repeat(20_000), numbers: [] }));
  for (let n = Number(first); ; n++) {
    await file.change(record => ({ ...record, numbers: [...record.numbers, n] }));
    console.log(n);
  }`;

/** Gives the last number that was reported as stored. */
async function writeUntilKilled(file: string, first: number): Promise<number> {
  const args = ['--input-type=module', '--eval', WRITER, file, String(first)];
  const writer = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
  const closed = once(writer, 'close');
  let last = first - 1;
  for await (const line of createInterface(writer.stdout)) {
    last = Number(line);
    if (last === first) setTimeout(() => writer.kill('SIGKILL'), Math.random() * 10);
  }
  await closed;
  return last;
}

it('tells when all that was asked for is written', async () => {
  for (const n of [1, 2, 3]) void open().change(record => ({ ...record, [n]: n }));
  await filesWritten();
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({ 1: 1, 2: 2, 3: 3 });
});

it('loses nothing that was stored before when the process is killed while it writes', {
  timeout: 60_000,
}, async () => {
  const loseNothing = async (file: string) => {
    let next = 0;
    for (let kills = 0; kills < 4; kills++) {
      const last = await writeUntilKilled(file, next);
      expect(last).toBeGreaterThanOrEqual(next);
      const { numbers } = await new JsonFile(file, () => ({ numbers: [] as number[] })).read();
      // The write that was under way may have come through as well.
      expect(numbers.length - 1 - last).toBeOneOf([0, 1]);
      expect(numbers).toEqual(numbers.map((_, place) => place));
      next = numbers.length;
    }
  };
  await Promise.all(Array.from({ length: 8 }, (_, n) => loseNothing(join(folder, `${n}.json`))));
});
