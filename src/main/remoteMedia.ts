// Pictures, recordings and files from other machines. Their addresses come with shared records, which other people may have
// written: none of them may make this machine ask servers that only it can reach.
import { lookup } from 'node:dns/promises';
import { BlockList, isIPv6 } from 'node:net';
import type { AuthStore } from './authStore.ts';

export type ServiceAccount = Pick<AuthStore, 'getAuthData' | 'getWebApiUrl'>;

interface MediaKind {
  name: string;
  /** How its files begin, whatever their label says. */
  beginning: RegExp;
  mostBytes: number;
  patienceMs: number;
}

export const PICTURE: MediaKind = {
  name: 'picture',
  beginning: /^(?:\x89PNG|\xff\xd8\xff|GIF8|RIFF.{4}WEBP)/s,
  mostBytes: 25 * 1024 ** 2,
  patienceMs: 30_000,
};

export const WEBM_BEGINNING = '\x1aE\xdf\xa3';

/** The page holds all of one that it plays. */
export const RECORDING: MediaKind = {
  name: 'recording',
  beginning: new RegExp(`^(?:${WEBM_BEGINNING}|.{4}ftyp)`, 's'),
  mostBytes: 200 * 1024 ** 2,
  patienceMs: 5 * 60_000,
};

/** What a plan's steps upload. */
export const FILE: MediaKind = {
  name: 'file',
  beginning: /^/,
  mostBytes: 200 * 1024 ** 2,
  patienceMs: 5 * 60_000,
};

/**
 * Where the service answers the application, in the user's name and with the user's own records. Any answer would pass for a
 * file, and an agent hands those to the app under test.
 */
const isForApplication = ({ pathname }: URL): boolean =>
  /^\/+api\/+(?!attachments\/|projects\/[^/]+\/files\/)|\/\.\.\//i.test(decodeURIComponent(pathname));

const MOST_REDIRECTS = 3;

/** Fails when nothing answers, and when the answer is something else. */
export async function fetchRemoteMedia(
  kind: MediaKind,
  address: string,
  account: ServiceAccount,
  signal?: AbortSignal,
): Promise<Buffer> {
  const service = URL.parse(account.getWebApiUrl());
  const limits = [AbortSignal.timeout(kind.patienceMs), ...(signal ? [signal] : [])];
  let url = URL.parse(address, service?.href);
  // In a company's own network the service may do without encryption, and its store of pictures then as well.
  const allowed = ['https:', service?.protocol];
  /** Nobody but the service has said where to look. */
  let isFromService = false;
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    if (!service || !url) break;
    const isService = url.origin === service.origin;
    if (isService && kind === FILE && isForApplication(url)) break;
    if (!isService && !(isFromService && allowed.includes(url.protocol)) && !(await isPublic(url))) break;
    isFromService = isService;
    // Each place is looked at anew: the service may lead to a store elsewhere, where the user's token has no business.
    const accessToken = isService && (await account.getAuthData())?.accessToken;
    const response = await fetch(url, {
      headers: accessToken ? { Authorization: `Bearer ${accessToken}` } : {},
      redirect: 'manual',
      signal: AbortSignal.any(limits),
    });
    if (response.ok) return readWhole(kind, response);
    await response.body?.cancel();
    const next = response.headers.get('location');
    if (response.status < 300 || response.status >= 400 || !next) {
      throw new Error(`The ${kind.name} was refused: ${response.status}`);
    }
    url = URL.parse(next, url);
  }
  throw new Error(`The address of the ${kind.name} cannot be used`);
}

const INNER = new BlockList();
for (const [address, bits] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const)
  INNER.addSubnet(address, bits);
for (const [address, bits] of [
  ['::', 127],
  ['fc00::', 7],
  ['fe80::', 10],
] as const)
  INNER.addSubnet(address, bits, 'ipv6');

/**
 * Everybody can reach it, so it tells nothing that only this machine could find out. The service names its stores by
 * domain, and does not say beforehand which ones it has.
 */
async function isPublic({ protocol, hostname: host, port }: URL): Promise<boolean> {
  const isDomain = /\.[a-z][a-z\d-]*$/i.test(host);
  if (protocol !== 'https:' || port || !isDomain) return false;
  // Where only a proxy knows the name, this machine reaches nothing by itself.
  const found = await lookup(host, { all: true }).catch(() => []);
  return found.every(({ address }) => !INNER.check(address, isIPv6(address) ? 'ipv6' : 'ipv4'));
}

async function readWhole({ name, beginning, mostBytes }: MediaKind, { body }: Response): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop ends the download.
  for await (const piece of body ?? []) {
    size += piece.length;
    if (size > mostBytes) throw new Error(`The ${name} is too large`);
    pieces.push(piece);
  }
  const bytes = Buffer.concat(pieces);
  if (!beginning.test(bytes.toString('latin1', 0, 16))) throw new Error(`The answer is no ${name}`);
  return bytes;
}
