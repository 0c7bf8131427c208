/*
 * Checks the attachment storage on real files in a temporary folder that each test gets anew. Most
 * steps open another service on that folder, so what they find has to come from the disk, as after
 * a restart. Tests that keep one service look at how its changes follow each other. The copy for
 * the web service goes to a local HTTP server, and the last test kills a child process in the
 * middle of its work.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import type { AuthData } from '@zorvanta/shared/records';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createAttachmentsHandlers } from '../ipc/attachments.ts';
import { type AttachmentStorageOptions, AttachmentStorageService } from './attachmentStorageService.ts';

const NOBODY: AttachmentStorageOptions['auth'] = { getWebApiUrl: () => '', getAuthData: async () => null };

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'attachments-'));
  vi.spyOn(console, 'log').mockReturnValue();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

/**
 * Each call makes a new service, which shares nothing with the one before except the folder.
 */
const open = (auth = NOBODY) => new AttachmentStorageService({ folder, auth });
const file = (name: string, content = 'content') => ({
  name,
  mimeType: 'text/plain',
  data: Buffer.from(content),
});
/**
 * Names with a leading dot are left out, among them the list of records, `.refs.json`.
 */
const storedFiles = async () =>
  (await readdir(join(folder, 'attachments'))).filter(name => !name.startsWith('.'));

it('finds a stored file after a restart under each of its names', async () => {
  const meta = await open().store('s1', file('my photo (1).png', 'Zürich'));
  // Six letters make 7 bytes, since ü takes two in UTF-8.
  expect(meta).toMatchObject({ sessionId: 's1', originalName: 'my photo (1).png', sizeBytes: 7, r2Key: '' });
  // Every character outside letters, digits, dot, underscore and hyphen becomes one underscore, so
  // the space and the bracket after it give two.
  const name = `${meta.id}-my_photo__1_.png`;
  expect(await storedFiles()).toEqual([name]);
  for (const storedPath of [meta.id, name, meta.localPath!]) {
    expect(await open().read(storedPath)).toEqual({ content: 'Zürich', sizeBytes: 7 });
    expect(await open().getAbsolutePath(storedPath)).toBe(meta.localPath);
    expect(await open().isAttachmentPath(storedPath)).toBe(true);
    expect(await open().originalNameOf(storedPath)).toBe('my photo (1).png');
  }
});

it('finds a file by its old path after the user data have moved', async () => {
  const { localPath } = await open().store('s1', file('a.txt'));
  await mkdir(join(folder, 'moved'));
  await rename(join(folder, 'attachments'), join(folder, 'moved', 'attachments'));
  // The record still holds the path from before the move. It serves only to find the entry; the
  // path that is read is built from the new folder, the id and the name.
  const moved = new AttachmentStorageService({ folder: join(folder, 'moved'), auth: NOBODY });
  expect((await moved.read(localPath!)).content).toBe('content');
});

it.each([
  ['photo.JPG', 'image/jpeg', 'image'],
  ['data.json', 'application/json', 'text'],
  ['letter.docx', 'application/octet-stream', 'binary', 0],
  ['.env', 'application/octet-stream', 'text'],
  [`${'ä'.repeat(100)}${'b'.repeat(50)}.pdf`, 'application/pdf', 'binary'],
])('copies %s from the disk as %s', async (name, mimeType, category, byte = 7) => {
  // The longest name has 154 characters but 254 bytes, as ä takes two. With the 41 characters of
  // the id and hyphen before it, it would pass the 255 bytes of a file name, had each ä not become
  // one underscore: that makes 195.
  const source = join(folder, name);
  await writeFile(source, Buffer.alloc(200_000, byte));
  // The category comes from the first 8192 bytes alone, while the copy is a stream of the whole
  // file. At 200,000 bytes a copy that stopped early would show.
  const meta = await open().storeFromPath('upload', source);
  expect(meta).toMatchObject({ originalName: name, mimeType, category, sizeBytes: 200_000 });
  expect((await open().readBinary(meta.id)).data).toEqual(await readFile(source));
});

it.each([
  ['a spreadsheet', Buffer.from('ann;Grüße-7', 'latin1')],
  ['PowerShell', Buffer.from('\uFEFFann;Grüße-7', 'utf16le')],
])('reads a text as %s writes it', async (_who, data) => {
  // In Latin-1 the bytes of ü and ß are not valid UTF-8 here, and the UTF-16 text begins with a
  // byte order mark, which must not appear in the content.
  const { id } = await open().store('s1', { name: 'users.csv', mimeType: 'text/csv', data });
  expect((await open().read(id)).content).toBe('ann;Grüße-7');
});

it('accepts a name of the greatest length, and leaves nothing behind when a file cannot be read', async () => {
  // The name has 255 characters. Its last 200 are kept, so the type survives, and with the id the
  // name on disk has 241.
  await open().store('s1', file(`${'x'.repeat(251)}.txt`));
  // The missing source fails at `stat`, before a record or a file is made.
  await expect(open().storeFromPath('s1', join(folder, 'none.txt'))).rejects.toThrow('ENOENT');
  expect(await storedFiles()).toEqual([expect.stringMatching(/x\.txt$/)]);
});

it('gives nothing from outside its folder, and not its own records', async () => {
  await open().store('s1', file('a.txt'));
  const secret = join(folder, 'secrets.json');
  await writeFile(secret, 'secret');
  // Both links lie inside the folder and lead out of it, one to a file and one to a directory, so
  // comparing the text of the paths is not enough.
  await symlink(secret, join(folder, 'attachments', 'link'));
  await symlink(folder, join(folder, 'attachments', 'up'));
  const paths = [
    secret,
    '../secrets.json',
    `${folder}/attachments/../secrets.json`,
    'link',
    'up/secrets.json',
  ];
  // The list of records does lie in the folder, yet it is no attachment. The last two are the
  // folder itself and its parent.
  for (const path of [...paths, '.refs.json', '.', '..']) {
    await expect(open().read(path), path).rejects.toThrow('Not in the attachment folder');
    expect(await open().isAttachmentPath(path)).toBe(false);
  }
});

it('does not give the path of a file that is gone, so that callers look elsewhere', async () => {
  const { id, localPath } = await open().store('s1', file('a.txt'));
  // The record stays, so the id is still known and only the access to the file fails.
  await rm(localPath!);
  await expect(open().getAbsolutePath(id)).rejects.toThrow('ENOENT');
  await expect(open().getAbsolutePath('copies/of/another-machine.pdf')).rejects.toThrow();
});

it('keeps a file as long as its chat or a test plan uses it', async () => {
  const storage = open();
  const { 'attachments:deleteUnreferenced': clean } = createAttachmentsHandlers(storage, NOBODY);
  // Stored at the same time through one service: the three changes to the list must not overwrite
  // each other.
  const [unused, planned, other] = await Promise.all([
    storage.store('s1', file('unused.txt')),
    storage.store('s1', file('planned.txt')),
    storage.store('s2', file('other.txt')),
  ]);
  // Not awaited: the page sends these requests one after the other and does not wait either.
  storage.addRef(planned.localPath!, 'testPlan:1');
  // The same use under another name of the file counts once, so a single `removeRef` ends it
  // later.
  storage.addRef(planned.id, 'testPlan:1');
  storage.removeRef('unknown', 'chat');
  // The chat still holds both of its files, so nothing goes.
  expect(await clean('s1', undefined)).toBe(0);

  // Now the chat gives up its files. The unused one goes; the plan's reference keeps the other.
  expect(await clean('s1', true)).toBe(1);
  await expect(storage.read(unused.id)).rejects.toThrow();
  expect((await storage.read(planned.id)).content).toBe('content');

  storage.removeRef(planned.localPath!, 'testPlan:1');
  // The chat's claim was dropped before, so the plan's was the last one. The file of s2 belongs to
  // another chat and is not touched.
  expect(await clean('s1', undefined)).toBe(1);
  expect(await storedFiles()).toEqual([`${other.id}-other.txt`]);
});

it('keeps what agents have uploaded for a month, and longer for a plan', async () => {
  const source = join(folder, 'cv.pdf');
  await writeFile(source, 'x');
  const store = open();
  const [old, ofPlan] = [
    await store.storeFromPath('upload', source),
    await store.storeFromPath('upload', source),
  ];
  const ofChat = await store.storeFromPath('s1', source);
  await store.addRef(ofPlan.id, 'testPlan:1');
  const day = 24 * 60 * 60_000;
  // The files were written just now, so the clock is moved instead of their dates. 29 and 31 days
  // lie on either side of the limit of 30.
  expect(await store.deleteOldUploads(Date.now() + 29 * day)).toBe(0);
  // Only `old` goes: a plan uses the second upload, and the third file belongs to a chat, which
  // this cleaning leaves alone whatever its age.
  expect(await store.deleteOldUploads(Date.now() + 31 * day)).toBe(1);
  expect(await storedFiles()).not.toContainEqual(expect.stringContaining(old.id));
  for (const { id } of [ofPlan, ofChat]) expect(await store.getAbsolutePath(id)).toContain(id);
});

it('keeps a damaged list of files aside, and the files themselves', async () => {
  const { localPath } = await open().store('s1', file('a.txt'));
  // Broken off in the middle, so it cannot be parsed.
  await writeFile(join(folder, 'attachments', '.refs.json'), '{"att_');
  await open().store('s1', file('b.txt'));
  // The entry of this file is lost with the list, but its path still leads to it, because a path
  // without an entry is checked against the folder directly.
  expect((await open().read(localPath!)).content).toBe('content');
  const aside = (await readdir(join(folder, 'attachments'))).find(name => name.includes('damaged'));
  expect(await readFile(join(folder, 'attachments', aside!), 'utf8')).toBe('{"att_');
});

it('sends a copy to the web service when signed in, and goes on without one when that fails', async () => {
  const requests: { headers: IncomingMessage['headers']; body: Record<string, string> }[] = [];
  const server = createServer(async (request, response) => {
    requests.push({ headers: request.headers, body: JSON.parse(await text(request)) });
    // The first request is refused and the later ones succeed, so the order of the stores below
    // matters.
    const refused = requests.length === 1;
    response.writeHead(refused ? 503 : 200);
    // The refusal repeats the authorization header, to show that the token is masked before the
    // answer reaches the log.
    response.end(
      refused
        ? `full, ${request.headers.authorization}`
        : '{"r2Key":"copies/a","r2Url":"https://files.test/a"}',
    );
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const getWebApiUrl = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const signedIn = { getWebApiUrl, getAuthData: async () => ({ accessToken: 'eyJh.bG' }) as AuthData };
  try {
    // There is an address but nobody is signed in, so this file must not be sent. The count of two
    // requests below proves it.
    await open({ ...NOBODY, getWebApiUrl }).store('s1', file('private.txt'));
    const first = await open(signedIn).store('s1', file('a b.txt'));
    const failure = `[AttachmentStorage] R2 upload failed for ${first.id}: 503 full, Bearer [token]`;
    // The warning is there already, since `store` waits for the upload, up to five seconds.
    expect(warn).toHaveBeenCalledWith(failure);

    const second = await open(signedIn).store('s1', file('a b.txt'));
    // Plans take it along to other machines.
    expect(second.r2Url).toBe('https://files.test/a');
    // The key of the remote copy was saved in the record, so a new service finds the local file by
    // it.
    expect(await open().getAbsolutePath('copies/a')).toBe(second.localPath);
    expect(requests).toHaveLength(2);
    expect(requests[1].headers.authorization).toBe('Bearer eyJh.bG');
    expect(requests[1].body).toEqual({
      sessionId: 's1',
      fileName: 'a b.txt',
      mimeType: 'text/plain',
      dataBase64: 'Y29udGVudA==',
    });
  } finally {
    server.close();
  }
});

/** Stores one file after the other and prints the id of each that is safe. */
const WRITER = `
  import { AttachmentStorageService } from ${JSON.stringify(import.meta.resolve('./attachmentStorageService.ts'))};
  const print = console.log;
  console.log = () => {};
  const auth = { getWebApiUrl: () => '', getAuthData: async () => null };
  const storage = new AttachmentStorageService({ folder: process.argv[1], auth });
  const file = { name: 'a.bin', mimeType: '', data: new Uint8Array(300_000).fill(7) };
  while (true) print((await storage.store('s1', file)).id);`;

it('loses no stored file when the process is killed while it stores, and leaves none for ever', {
  timeout: 60_000,
}, async () => {
  const safe: string[] = [];
  // All rounds use the same folder, so each writer has to start with what the killed one left.
  for (let kills = 0; kills < 3; kills++) {
    const args = ['--input-type=module', '--eval', WRITER, folder];
    const writer = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
    // Listened for before the output is read: the event could come during the loop and would then
    // be missed.
    const closed = once(writer, 'close');
    let printed = 0;
    for await (const id of createInterface(writer.stdout)) {
      safe.push(id);
      // The random delay of up to 10 ms lets the kill hit different moments of a later store.
      if (++printed === 3) setTimeout(() => writer.kill('SIGKILL'), Math.random() * 10);
    }
    await closed;
    expect(printed).toBeGreaterThanOrEqual(3);
  }
  const whole = Buffer.alloc(300_000, 7);
  // An id is printed only after `store` has returned, so each of these files must be complete.
  for (const id of safe) expect(whole.equals((await open().readBinary(id)).data)).toBe(true);

  // The release has to come first, since only files without any use are deleted. Half-written
  // files go too, because their records were written before them; a file without a record would
  // remain and fail the last check.
  await open().releaseChat('s1');
  await open().deleteUnreferenced('s1');
  expect(await storedFiles()).toEqual([]);
});
