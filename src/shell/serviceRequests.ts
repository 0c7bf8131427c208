// The page's requests to the web service. To Chromium the page comes from a foreign, public address, so it would ask the
// service's leave for each of them, and refuse a service on this machine or in the company's network altogether. The host
// sends them instead, and the page gets the service's answer as it is.
import { PAGE_ORIGIN } from '@zorvanta/shared/settings';
import type { CdpEvents, CdpSession } from './cdp.ts';
import type { WindowOptions } from './shell.ts';

type PausedRequest = CdpEvents['Fetch.requestPaused'];

export type WebService = NonNullable<WindowOptions['webService']>;

/** Longer than the page waits for anything: it cannot tell the host that it has given up. */
const PATIENCE_MS = 5 * 60_000;

const ALLOWED = [
  { name: 'access-control-allow-origin', value: PAGE_ORIGIN },
  // Some requests may take cookies along, and for those no "*" counts anywhere.
  { name: 'access-control-allow-credentials', value: 'true' },
];

const preflightAnswer = (asked: Record<string, string>) => ({
  responseCode: 204,
  responseHeaders: [
    ...ALLOWED,
    { name: 'access-control-allow-methods', value: 'GET, HEAD, POST, PUT, PATCH, DELETE' },
    { name: 'access-control-allow-headers', value: headerIn(asked, 'access-control-request-headers') },
    { name: 'access-control-allow-private-network', value: 'true' },
    { name: 'access-control-max-age', value: '7200' },
  ],
});

const headerIn = (headers: Record<string, string>, wanted: string): string =>
  Object.entries(headers).find(([name]) => name.toLowerCase() === wanted)?.[1] ?? '';

/** Tell of the page's browser, which is nobody's business, or are made anew for each way. */
const OF_THE_BROWSER = /^(?:origin|referer|sec-.*|accept-encoding|connection|host|content-length)$/i;

/** The host has unpacked the body already, and a place to go to instead would be followed. */
const OF_THE_WAY =
  /^(?:content-encoding|content-length|transfer-encoding|connection|keep-alive|location|set-cookie|access-control-.*)$/i;

export async function answerServiceRequest(
  page: CdpSession,
  service: WebService,
  { requestId, request }: PausedRequest,
): Promise<void> {
  if (request.method === 'OPTIONS') {
    await page.send('Fetch.fulfillRequest', { requestId, ...preflightAnswer(request.headers) });
    return;
  }
  const answer = await send(service, request).catch(() => undefined);
  // The page then learns what it learns without a network.
  if (!answer) await page.send('Fetch.failRequest', { requestId, errorReason: 'ConnectionFailed' });
  else await page.send('Fetch.fulfillRequest', { requestId, ...answer });
}

async function send(service: WebService, request: PausedRequest['request']) {
  const response = await service.fetch(request.url, {
    method: request.method,
    headers: Object.entries(request.headers).filter(([name]) => !OF_THE_BROWSER.test(name)),
    body: bodyOf(request),
    // Where a redirect leads, the user's token has no business.
    redirect: 'manual',
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
  const body = Buffer.from(await response.arrayBuffer());
  const headers = [...response.headers].filter(([name]) => !OF_THE_WAY.test(name));
  const exposed = headers.map(([name]) => name).join(', ');
  return {
    responseCode: response.status,
    responsePhrase: response.statusText || undefined,
    responseHeaders: [
      ...headers.map(([name, value]) => ({ name, value })),
      ...ALLOWED,
      { name: 'access-control-expose-headers', value: exposed },
    ],
    // As in `pages.ts`: bytes travel as they are.
    body: body as unknown as string,
  };
}

function bodyOf({ postDataEntries }: PausedRequest['request']) {
  return postDataEntries && Buffer.concat(postDataEntries.map(({ bytes }) => bytes));
}
