/*
 * Reads real files through the channel handlers, so that the access check, the size limits and the
 * cutting into lines are tested together. The tests share one temporary folder and one set of
 * handlers. Sizes lie exactly at a limit or one byte above it.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createFileReadHandlers } from '../ipc/fileRead.ts';

let folder: string;
let channels: ReturnType<typeof createFileReadHandlers>;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'file-read-'));
  // The files of the tests lie beside this user data folder, not in it: agents are refused what is
  // inside.
  channels = createFileReadHandlers({ userData: join(folder, 'data'), openStores: [] });
});
afterAll(() => rm(folder, { recursive: true }));

async function write(name: string, content: string | Uint8Array): Promise<string> {
  const path = join(folder, name);
  await writeFile(path, content);
  return path;
}

/**
 * Split at "\n" this gives "a\r", "b" and an empty last line, hence three. The "\r" stays with its
 * line.
 */
const whole = { content: 'a\r\nb\n', lineCount: 3 };
// Offsets count from 1, and 0 means the same as 1. Offset 1 without a limit is no section, so the
// totals are missing. From offset 2 come "b" and the empty line, joined as "b\n"; that is 2 of 3
// lines, so it counts as truncated although it reaches the end.
it.each([
  [{}, whole],
  [{ offset: 1 }, whole],
  [
    { offset: 0, limit: 1 },
    { content: 'a\r', lineCount: 1, totalLines: 3, truncated: true },
  ],
  [
    { offset: 1, limit: 10 },
    { ...whole, totalLines: 3, truncated: false },
  ],
  [{ offset: 2 }, { content: 'b\n', lineCount: 2, totalLines: 3, truncated: true }],
  [
    { offset: 2, limit: 1 },
    { content: 'b', lineCount: 1, totalLines: 3, truncated: true },
  ],
  [
    { offset: 9, limit: -1 },
    { content: '', lineCount: 0, totalLines: 3, truncated: true },
  ],
])('reads the lines of %o', async (range, expected) => {
  const path = await write('lines.txt', 'a\r\nb\n');
  // The path goes in relative and comes back absolute.
  const answer = await channels['file-read:read']({ path: relative(process.cwd(), path), ...range });
  expect(answer).toEqual({ path, sizeBytes: 5, ...expected });
});

it('reads text up to the limit, and neither more nor anything binary', async () => {
  const read = async (path: string) => channels['file-read:read']({ path });
  const path = await write('long.txt', 'x'.repeat(307_200));
  expect((await read(path)).sizeBytes).toBe(307_200);
  await write('long.txt', 'x'.repeat(307_201));
  await expect(read(path)).rejects.toThrow('File too large: 307201 bytes (limit: 307200 bytes). Consider');
  // One zero byte, here the 8192nd and last, makes the file binary.
  const binary = await write('program', `${'x'.repeat(8191)}\0`);
  await expect(read(binary)).rejects.toThrow(`Binary file detected: ${binary}. read_file only`);
  await expect(read(await write('.env', 'KEY=1'))).rejects.toThrow('Access denied');
  await expect(read(join(folder, 'none.txt'))).rejects.toThrow('ENOENT');
});

it('reads a section of a long file, as its refusal says', async () => {
  // 1000 lines of 1000 bytes: too long to be read whole, but short enough for a section. The final
  // line break adds an empty line, the 1001st.
  const path = await write('day.log', `${'x'.repeat(999)}\n`.repeat(1000));
  const read = (limit: number) => channels['file-read:read']({ path, offset: 500, limit });
  expect(await read(2)).toMatchObject({ lineCount: 2, totalLines: 1001, truncated: true });
  // 400 lines of 999 bytes and the 399 breaks between them make 399999 bytes.
  await expect(read(400)).rejects.toThrow('Section too large: 399999 bytes');
});

it('reads pictures by their ending, within the limit', async () => {
  const read = async (path: string) => channels['file-read:image']({ path });
  const path = await write('photo.JPG', Buffer.from([1, 2, 3]));
  expect(await read(path)).toEqual({ base64: 'AQID', mimeType: 'image/jpeg', path, sizeBytes: 3 });
  await write('photo.JPG', Buffer.alloc(5_242_881));
  await expect(read(path)).rejects.toThrow('Image too large: 5242881 bytes (limit: 5242880 bytes).');
  const formats = 'Supported: .png, .jpg, .jpeg, .gif, .webp, .bmp';
  // These files need not exist, because the ending is checked before the disk is touched.
  await expect(read('/a/photo.TIFF')).rejects.toThrow(`Unsupported image format: .tiff. ${formats}`);
  await expect(read('/a/photo')).rejects.toThrow(`Unsupported image format: (no extension). ${formats}`);
});
