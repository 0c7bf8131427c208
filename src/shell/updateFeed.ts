// Finds, fetches and starts new releases of the application. The server that offers them is not trusted: only what
// the maker has signed counts.
//
// A feed is a folder on a web server. For each release channel and system it holds a description, for instance
// "latest-linux-x64.json" (see `SignedRelease`), and the package that the description names. A package is a program.
// It is started with the parameters "--after <process>", "--replace <folder of the application>" and perhaps
// "--restart": it waits until the process has ended, replaces the folder, and starts the application again if told to.
import { createHash, createPublicKey, verify } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { access, chmod, constants, mkdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { fileURLToPath } from 'node:url';
import type { DownloadProgress, UpdateSummary } from '@zorvanta/shared/records';
import { RELEASE_PUBLIC_KEY, RELEASE_SERVER_URL } from '@zorvanta/shared/settings';
import { detectChannel, isPreRelease, type ReleaseChannel } from './releaseVersions.ts';
import { startDetached } from './startDetached.ts';

const CHECK_LIMIT_MS = 30_000;
const PROGRESS_INTERVAL_MS = 250;

export interface Release extends UpdateSummary {
  /** Name of the package in the feed's folder. */
  file: string;
  /** Of the package, in bytes. */
  size: number;
  /** Of the package, in hexadecimal digits. */
  sha512: string;
}

export interface SignedRelease {
  /** A `Release` as JSON text, because a signature belongs to exact bytes. */
  release: string;
  /** Ed25519, in Base64. */
  signature: string;
}

export interface UpdateFeedOptions {
  /** Web address of the feed's folder. */
  address: string;
  /** Ed25519 key of the maker: its SPKI form in Base64. */
  publicKey: string;
  channel: ReleaseChannel;
  /** Where packages wait for their installation. */
  packages: string;
  /** The folder of the installed application. */
  application: string;
}

/** Its message is meant for the user. */
export class UpdateError extends Error {}

export class ReadOnlyVolumeError extends UpdateError {
  constructor() {
    super(
      'Cannot update: the app is on a read-only volume. Please move Zorvanta to the Applications folder and relaunch.',
    );
  }
}

export class UpdateFeed {
  readonly #options: UpdateFeedOptions;

  constructor(options: UpdateFeedOptions) {
    this.#options = options;
  }

  /** The newest release for this system, be it newer than the running one or not; nothing when there is none. */
  async findRelease(platform: string = process.platform): Promise<Release | undefined> {
    const { address, publicKey, channel } = this.#options;
    if (!address || !publicKey) return undefined;
    const text = await this.#readDescription(`${channel}-${platform}-${process.arch}.json`);
    if (text === undefined) return undefined;
    const release = openRelease(JSON.parse(text), publicKey);
    return channel === 'latest' && isPreRelease(release.version) ? undefined : release;
  }

  async download(release: Release, report: (progress: DownloadProgress) => void): Promise<void> {
    const { packages, application } = this.#options;
    await refuseReadOnlyVolume(application);
    await mkdir(packages, { recursive: true, mode: 0o700 });
    const path = this.#packagePath(release);
    try {
      const response = await fetch(this.#addressOf(release.file));
      if (!response.ok || !response.body) throw unexpectedAnswer(response);
      const content = reportProgress(response.body, release.size, report);
      await pipeline(content, createWriteStream(path, { mode: 0o600 }));
    } catch (error) {
      throw explainNetworkFailure(error);
    }
    await refuseForeignPackage(path, release);
  }

  /** Starts the downloaded package, which waits for the end of this process. */
  async install(release: Release, { restart }: { restart: boolean }): Promise<void> {
    const path = this.#packagePath(release);
    // The file has been lying around since its download.
    await refuseForeignPackage(path, release);
    await chmod(path, 0o700);
    const parameters = ['--after', String(process.pid), '--replace', this.#options.application];
    await startDetached(path, restart ? [...parameters, '--restart'] : parameters);
  }

  /** What an earlier run has left is installed by now, or overtaken. */
  async removeOldPackages(): Promise<void> {
    await rm(this.#options.packages, { recursive: true, force: true });
  }

  async #readDescription(name: string): Promise<string | undefined> {
    try {
      const response = await fetch(this.#addressOf(name), {
        cache: 'no-store',
        signal: AbortSignal.timeout(CHECK_LIMIT_MS),
      });
      if (response.ok) return await response.text();
      await response.body?.cancel();
      if (response.status === 404) return undefined;
      throw unexpectedAnswer(response);
    } catch (error) {
      throw explainNetworkFailure(error);
    }
  }

  #addressOf(name: string): string {
    return `${this.#options.address}/${name}`;
  }

  #packagePath({ version, file }: Release): string {
    return join(this.#options.packages, `${version}-${basename(file)}`);
  }
}

/** The feed of this build. It has no releases as long as the build names no server or no key. */
export function openUpdateFeed(version: string, userData: string): UpdateFeed {
  return new UpdateFeed({
    address: findFeedAddress(),
    publicKey: RELEASE_PUBLIC_KEY,
    channel: detectChannel(version),
    packages: join(userData, 'Updates'),
    application: fileURLToPath(new URL('../..', import.meta.url)),
  });
}

export function findFeedAddress(environment = process.env): string {
  const { UPDATE_FEED_URL: feed, RELEASES_URL: server = RELEASE_SERVER_URL } = environment;
  if (feed) return withoutEndSlash(feed);
  return server && `${withoutEndSlash(server)}/releases/desktop-tovel`;
}

const withoutEndSlash = (address: string) => address.replace(/\/+$/, '');

function openRelease({ release, signature }: SignedRelease, publicKey: string): Release {
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' });
  if (!verify(null, Buffer.from(release), key, Buffer.from(signature, 'base64'))) {
    throw new UpdateError('The update that the server offers was not signed by its maker.');
  }
  return JSON.parse(release);
}

async function refuseForeignPackage(path: string, { sha512 }: Release): Promise<void> {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  if (hash.digest('hex') !== sha512) {
    throw new UpdateError('The downloaded update is damaged or does not come from its maker.');
  }
}

async function refuseReadOnlyVolume(folder: string): Promise<void> {
  try {
    await access(folder, constants.W_OK);
  } catch (error) {
    // Other obstacles may be no obstacle to the package, which can ask the user for more rights.
    if ((error as NodeJS.ErrnoException).code === 'EROFS') throw new ReadOnlyVolumeError();
  }
}

async function* reportProgress(
  content: AsyncIterable<Uint8Array>,
  total: number,
  report: (progress: DownloadProgress) => void,
): AsyncGenerator<Uint8Array> {
  const begun = Date.now();
  let reported = begun;
  let transferred = 0;
  for await (const chunk of content) {
    transferred += chunk.length;
    if (transferred > total) throw new UpdateError('The offered update is larger than its maker said.');
    yield chunk;
    const now = Date.now();
    if (now - reported < PROGRESS_INTERVAL_MS && transferred < total) continue;
    reported = now;
    const seconds = Math.max(now - begun, 1) / 1000;
    report({
      bytesPerSecond: Math.round(transferred / seconds),
      percent: (transferred / total) * 100,
      transferred,
      total,
    });
  }
}

function unexpectedAnswer({ status }: Response): Error {
  return new UpdateError(`The release server could not be asked for updates (status ${status}).`);
}

/** What the user can read in place of the network's own words; other failures stay as they are. */
function explainNetworkFailure(error: unknown): unknown {
  const { name } = error as Error;
  if (name === 'TimeoutError') {
    return new UpdateError('Update check timed out. Please try again later.', { cause: error });
  }
  if (name === 'TypeError') {
    return new UpdateError('Network connection failed. Please check your internet connection.', {
      cause: error,
    });
  }
  return error;
}
