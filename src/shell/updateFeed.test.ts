/*
 * Runs `UpdateFeed` against a local HTTP server that serves whatever a test puts into `files` and
 * notes each path in `requests`. `publish` signs a description and lays it there, `openFeed`
 * builds a feed that trusts the maker's key, and the package goes into `files` separately. Server,
 * maps and folder are made anew before each test. The last tests need no server: they check
 * channels, version order and the feed address directly.
 */
import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { detectChannel, isNewer } from './releaseVersions.ts';
import { findFeedAddress, type Release, UpdateFeed, type UpdateFeedOptions } from './updateFeed.ts';

const maker = generateKeyPairSync('ed25519');
const stranger = generateKeyPairSync('ed25519');

/** Notes the parameters with which it was started. */
const PACKAGE = '#!/bin/sh\necho "$@" > "$0.started"\n';

/**
 * The length counts characters, which equals the bytes here because the script is plain ASCII.
 */
const release: Release = {
  version: '1.1.0',
  file: 'zorvanta.run',
  size: PACKAGE.length,
  sha512: createHash('sha512').update(PACKAGE).digest('hex'),
};

let server: Server;
let files: Map<string, string>;
let requests: string[];
let folder: string;
let address: string;
beforeEach(async () => {
  files = new Map();
  requests = [];
  folder = await mkdtemp(join(tmpdir(), 'updates-'));
  server = createServer((request, response) => {
    requests.push(request.url!);
    const content = files.get(request.url!);
    // A path that nobody has filled gives 404, which `findRelease` takes as "nothing published".
    response.writeHead(content === undefined ? 404 : 200).end(content);
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  // Port 0 lets the system choose a free port, so the address is known only once the server
  // listens.
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(async () => {
  server.close();
  await rm(folder, { recursive: true });
});

/**
 * The application folder must exist and be writable, as `download` looks for a read-only volume
 * first. Given options come last and so win.
 */
function openFeed(options: Partial<UpdateFeedOptions> = {}): UpdateFeed {
  const publicKey = maker.publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
  return new UpdateFeed({
    address,
    publicKey,
    channel: 'latest',
    packages: join(folder, 'Updates'),
    application: folder,
    ...options,
  });
}

function publish(offered: Release, key: KeyObject = maker.privateKey, channel = 'latest'): void {
  // The signed text travels as a string inside the outer JSON, so the feed verifies the very bytes
  // that were signed here.
  const text = JSON.stringify(offered);
  const signature = sign(null, Buffer.from(text), key).toString('base64');
  files.set(
    `/${channel}-${process.platform}-${process.arch}.json`,
    JSON.stringify({ release: text, signature }),
  );
}

it.skipIf(process.platform === 'win32')('fetches a signed release and starts its package', async () => {
  publish(release);
  files.set('/zorvanta.run', PACKAGE);
  const feed = openFeed();
  const found = await feed.findRelease();
  expect(found).toEqual(release);

  const report = vi.fn();
  await feed.download(found!, report);
  // The last chunk is reported even within the 250 ms pause between reports, because `transferred`
  // has then reached the total.
  expect(report).toHaveBeenLastCalledWith(
    expect.objectContaining({ percent: 100, transferred: PACKAGE.length }),
  );
  await feed.install(found!, { restart: true });
  const started = join(folder, 'Updates', '1.1.0-zorvanta.run.started');
  // `install` resolves once the process has been spawned, which may be before the script has
  // written its file; hence the polling.
  await expect
    .poll(() => readFile(started, 'utf8'))
    .toBe(`--after ${process.pid} --replace ${folder} --restart\n`);
});

it('takes nothing that the maker has not signed', async () => {
  const feed = openFeed();
  publish(release, stranger.privateKey);
  await expect(feed.findRelease()).rejects.toThrow('not signed by its maker');

  // The first has the right size but another hash, the second is one byte short, and the third
  // exceeds the signed size and fails while it is still streaming.
  for (const content of [PACKAGE.replace('echo', 'eval'), PACKAGE.slice(1), `${PACKAGE}more`]) {
    files.set('/zorvanta.run', content);
    await expect(feed.download(release, () => {})).rejects.toThrow(/its maker/);
    await expect(feed.install(release, { restart: false })).rejects.toThrow(/its maker/);
  }
});

it('does not start a package that was exchanged after its download', async () => {
  files.set('/zorvanta.run', PACKAGE);
  const feed = openFeed();
  await feed.download(release, () => {});
  const path = join(folder, 'Updates', '1.1.0-zorvanta.run');
  await writeFile(path, PACKAGE.replace('echo', 'echo other'));
  await expect(feed.install(release, { restart: false })).rejects.toThrow(/its maker/);
  // The hash is checked before the file is made executable and spawned.
  expect(existsSync(`${path}.started`)).toBe(false);
});

it('finds nothing without asking when the build names no server or no key', async () => {
  publish(release);
  expect(await openFeed({ publicKey: '' }).findRelease()).toBe(undefined);
  expect(await openFeed({ address: '' }).findRelease()).toBe(undefined);
  // A valid release was published, so only the missing request proves that the feed gave up before
  // asking.
  expect(requests).toEqual([]);
});

it('tells "nothing published" from a server that cannot be reached', async () => {
  expect(await openFeed().findRelease()).toBe(undefined);
  // With the port closed, `fetch` rejects with a `TypeError`, which the feed turns into this
  // message.
  await new Promise(resolve => server.close(resolve));
  await expect(openFeed().findRelease()).rejects.toThrow('Network connection failed.');
});

it('offers pre-releases only to those who run one', async () => {
  const preview = { ...release, version: '2.0.0-beta.1' };
  publish(preview);
  publish(preview, maker.privateKey, 'beta');
  // The "latest" description exists and is signed, yet its version has a pre-release part.
  expect(await openFeed().findRelease()).toBe(undefined);
  expect(await openFeed({ channel: 'beta' }).findRelease()).toEqual(preview);
});

it.each([
  ['1.2.0', 'latest'],
  ['1.2.0-beta.3', 'beta'],
  ['1.2.0-beta.1-preview', 'preview'],
])('%s belongs to the channel "%s"', (version, channel) => {
  expect(detectChannel(version)).toBe(channel);
});

it('orders versions by their numbers, with pre-releases before their release', () => {
  const inOrder = ['1.2.0', '1.9.9', '1.10.0-alpha.2', '1.10.0-beta.9', '1.10.0-beta.10', '1.10.0', '2.0.0'];
  for (const [place, version] of inOrder.entries()) {
    const older = inOrder.filter(other => isNewer(version, other));
    // For "1.10.0-beta.10" this expects the five before it, "beta.9" among them, so numbers must
    // not be compared as text. A version is never newer than itself.
    expect(older).toEqual(inOrder.slice(0, place));
  }
});

it('lets the environment name another server, or a feed of its own', () => {
  expect(findFeedAddress({ RELEASES_URL: 'https://releases.test/' })).toBe(
    'https://releases.test/releases/desktop-tovel',
  );
  // A feed of its own wins over the server and gets no path appended, only its end slash removed.
  expect(
    findFeedAddress({ RELEASES_URL: 'https://releases.test', UPDATE_FEED_URL: 'https://feed.test/a/' }),
  ).toBe('https://feed.test/a');
});
