/*
 * Runs the shop and the second origin on one HTTP server. A request goes to answer, which tells
 * the origins apart by the Host header, serves an asset at once, or else gathers visitor, account
 * and form into a visit for the matching route. The reply is written out by send, and a handler
 * that throws ends in a plain 500. All requests share one SiteState, which lives as long as the
 * server.
 */
import { readFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { accountRoutes } from './account.ts';
import { caseRoutes } from './cases.ts';
import { checkoutRoutes } from './checkout.ts';
import { contactRoutes } from './contact.ts';
import { defectRoutes } from './defects.ts';
import { html } from './html.ts';
import { page } from './layout.ts';
import { obstacleRoutes } from './obstacles.ts';
import { outsideRoutes } from './outside.ts';
import { findRoute, type Reply, type Routes } from './router.ts';
import { shopRoutes } from './shop.ts';
import { standRoutes } from './stand.ts';
import { type Defect, type Mail, SiteState } from './state.ts';

const LARGEST_BODY = 20_000_000;

const SHOP: Routes = {
  ...shopRoutes,
  ...checkoutRoutes,
  ...accountRoutes,
  ...contactRoutes,
  ...obstacleRoutes,
  ...defectRoutes,
  ...caseRoutes,
  ...standRoutes,
};

const ASSET_TYPES: Record<string, string> = { css: 'text/css', js: 'text/javascript', svg: 'image/svg+xml' };

export interface SiteOptions {
  /** Without it the system chooses a free one. */
  port?: number;
  /** What is broken for every new visitor; nothing unless stated. */
  defects?: readonly Defect[];
}

export interface RunningSite {
  /** The shop, without a trailing slash. */
  url: string;
  /** The second origin: outside sign-in and payment frame. */
  outsideUrl: string;
  /** Mail that the shop sent to an address, oldest first. */
  mailTo(address: string): Mail[];
  /** Forgets every visitor, account and order. */
  reset(): void;
  close(): Promise<void>;
}

export async function startSite({ port = 0, defects = [] }: SiteOptions = {}): Promise<RunningSite> {
  // Set only once the port is known, because SiteState is built from it. The handler below reads
  // the variable at each request, not when it is created.
  let state: SiteState;
  const server = createServer((request, response) => {
    answer(state, request).then(
      reply => send(response, reply),
      error => {
        console.error(`${request.method} ${request.url}:`, error);
        send(response, { status: 500, body: 'Something went wrong on our side.' });
      },
    );
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve);
  });
  state = new SiteState((server.address() as AddressInfo).port, defects);
  return {
    url: state.shopOrigin,
    outsideUrl: state.outsideOrigin,
    mailTo: address => state.mails.filter(mail => mail.to === address.toLowerCase()),
    reset: () => state.reset(),
    close: () =>
      new Promise(resolve => {
        server.close(() => resolve());
        // Closing alone would wait for connections that browsers keep open, and the promise could
        // hang; ending them lets the callback run.
        server.closeAllConnections();
      }),
  };
}

async function answer(site: SiteState, request: IncomingMessage): Promise<Reply> {
  const outside = `http://${request.headers.host}` === site.outsideOrigin;
  const url = new URL(request.url ?? '/', outside ? site.outsideOrigin : site.shopOrigin);
  // The name may hold word characters and hyphens before one of three endings, so no slash or
  // second dot reaches the file path, and ASSET_TYPES has an entry for each ending.
  const asset = /^\/assets\/([\w-]+\.(css|js|svg))$/.exec(url.pathname);
  if (asset) return serveAsset(asset[1]!, ASSET_TYPES[asset[2]!]!);

  const cookies = readCookies(request.headers.cookie);
  const visitor = site.visitor(cookies.visitor);
  const account = site.accounts.get(site.sessions.get(cookies.session ?? '') ?? '');
  const form = await readForm(request);
  if (!form) return { status: 413, body: 'That is more than we can take.' };
  const visit = { url, params: {}, form, site, visitor, account };

  // HEAD finds the GET routes, and Node leaves out the body when it writes the response.
  const method = request.method === 'HEAD' ? 'GET' : (request.method ?? 'GET');
  const route = findRoute(outside ? outsideRoutes : SHOP, method, url.pathname);
  const reply = route ? await route.answer({ ...visit, params: route.params }) : notFound(visit);
  // A reply that sets the cookie itself has just forgotten this visitor.
  if (cookies.visitor !== visitor.id) reply.cookies = { visitor: visitor.id, ...reply.cookies };
  return reply;
}

function notFound(visit: Parameters<typeof page>[0]): Reply {
  const body = html`<h1>There is nothing here</h1><p>The page may have moved. <a href="/">Back to the start</a></p>`;
  return { ...page(visit, { title: 'Not found', body }), status: 404 };
}

async function serveAsset(name: string, type: string): Promise<Reply> {
  try {
    const body = await readFile(new URL(`assets/${name}`, import.meta.url));
    return { headers: { 'content-type': type, 'cache-control': 'no-cache' }, body };
  } catch {
    return { status: 404 };
  }
}

function readCookies(header = ''): Record<string, string | undefined> {
  // "visitor=a1; session=b2" becomes a record with visitor "a1" and session "b2". A value is cut
  // at a second equals sign, so cookies set here must not contain one.
  return Object.fromEntries(header.split('; ').map(pair => pair.split('=', 2)));
}

/** Undefined when the body is too large. */
async function readForm(request: IncomingMessage): Promise<FormData | undefined> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    // Counting goes on past the limit while further chunks are dropped: memory stays bounded, yet
    // the request is read to its end before the 413 goes out.
    size += chunk.length;
    if (size <= LARGEST_BODY) chunks.push(chunk);
  }
  if (size > LARGEST_BODY) return undefined;
  const type = request.headers['content-type'] ?? '';
  if (!/^(multipart\/form-data|application\/x-www-form-urlencoded)/.test(type)) return new FormData();
  // Response is borrowed for its form parser. The content type must go along unchanged, since for
  // multipart it carries the boundary between the parts.
  return new Response(Buffer.concat(chunks), { headers: { 'content-type': type } }).formData();
}

function send(response: ServerResponse, { status = 200, headers, cookies = {}, body }: Reply): void {
  const setCookies = Object.entries(cookies).map(
    ([name, value]) => `${name}=${value}; Path=/; HttpOnly; SameSite=Lax${value ? '' : '; Max-Age=0'}`,
  );
  // Later entries win, so a route's own headers replace the two defaults, provided that their
  // names are in lower case too.
  response.writeHead(status, {
    'content-type': 'text/plain; charset=utf-8',
    'cache-control': 'no-store',
    ...headers,
    ...(setCookies.length ? { 'set-cookie': setCookies } : {}),
  });
  response.end(body);
}
