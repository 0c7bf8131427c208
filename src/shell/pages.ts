// Serves the built page from its fixed origin by answering the requests of the window itself: no port is open, and
// nothing else can be loaded into the window.
import { readFile, realpath, stat } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import { PAGE_ORIGIN } from '@zorvanta/shared/settings';
import type { CdpEvents, CdpSession } from './cdp.ts';
import { answerServiceRequest, type WebService } from './serviceRequests.ts';

type PausedRequest = CdpEvents['Fetch.requestPaused'];

/** The application is one document; everything else is part of it. */
export const PAGE_PATH = '/index.html';

export const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

const contentSecurityPolicy = (service?: WebService): string =>
  `${RULES}${service ? ` ${service.origin}` : ''}`;

const RULES = [
  "default-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "media-src 'self' data: blob:",
  "worker-src 'self' blob:",
  "frame-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  // Last, because the web service is added to it.
  "connect-src 'self' data: blob:",
].join('; ');

export interface PageSource {
  /** The folder with the built page. */
  folder: string;
  /** The window's own frame: only there does a foreign address mean that the user wants to go somewhere. */
  topFrame: string;
  /** None in local-only use. */
  webService?: WebService;
  openOutside(url: string): void;
}

export async function servePages(page: CdpSession, source: PageSource): Promise<void> {
  page.on('Fetch.requestPaused', request => {
    // A request that ended meanwhile (a reload, a closed window) cannot be answered any more, and need not be.
    answerRequest(page, source, request).catch(() => {});
  });
  page.on('Page.windowOpen', ({ url }) => leave(source, url));
  await page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

async function answerRequest(page: CdpSession, source: PageSource, paused: PausedRequest): Promise<void> {
  const { requestId, request, resourceType, frameId } = paused;
  const { origin, pathname } = new URL(request.url);
  const isOurs = origin === PAGE_ORIGIN;
  if (resourceType === 'Document' && !(isOurs && pathname === PAGE_PATH)) {
    // "No content" leaves the page where it is: a link must not end the agents that work in it.
    await page.send('Fetch.fulfillRequest', { requestId, responseCode: 204 });
    if (frameId === source.topFrame) leave(source, request.url);
  } else if (isOurs) {
    const file = await readPageFile(source, pathname);
    await page.send('Fetch.fulfillRequest', { requestId, ...(file ?? { responseCode: 404 }) });
  } else if (origin === source.webService?.origin) {
    await answerServiceRequest(page, source.webService, paused);
  } else {
    // The content-security-policy has let it pass.
    await page.send('Fetch.continueRequest', { requestId });
  }
}

function leave({ openOutside }: PageSource, address: string): void {
  const url = URL.parse(address, PAGE_ORIGIN);
  if (url && /^https?:$/.test(url.protocol) && url.origin !== PAGE_ORIGIN) openOutside(url.href);
}

async function readPageFile({ folder, webService }: PageSource, pathname: string) {
  const path = await findPageFile(folder, pathname);
  const body = path && (await readFile(path).catch(() => undefined));
  if (!path || body === undefined) return undefined;
  return {
    responseCode: 200,
    responseHeaders: [
      { name: 'content-type', value: CONTENT_TYPES[extname(path)] ?? 'application/octet-stream' },
      { name: 'content-security-policy', value: contentSecurityPolicy(webService) },
      { name: 'x-content-type-options', value: 'nosniff' },
      { name: 'cache-control', value: 'no-store' },
    ],
    // Bytes travel as they are, which the protocol's types do not know: these speak of its JSON form.
    body: body as unknown as string,
  };
}

/** Gives the file's real path, or nothing when there is none or it lies outside the folder, by a link for instance. */
export async function findPageFile(folder: string, pathname: string): Promise<string | undefined> {
  try {
    const root = await realpath(folder);
    const path = await realpath(join(root, decodeURIComponent(pathname)));
    return path.startsWith(root + sep) && (await stat(path)).isFile() ? path : undefined;
  } catch {
    return undefined;
  }
}
