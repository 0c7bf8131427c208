/*
 * Sends an HTTP request with the cookies of the browser session and describes the answer as text
 * for the agent. The handler checks address, method and content before anything leaves. After
 * that, send asks for permission, sets the proxy and follows redirects by calling itself, so that
 * each new address passes the same checks as the first. A refusal or a failed request comes back
 * as metadata, and the log gets the address without its query.
 */
import { isUtf8 } from 'node:buffer';
import type { APIResponse } from 'playwright-core';
import type { EnvStateMetadata, PageHttpResponse } from '../../contracts/browserService.ts';
import { refuseName } from '../fields/secretPlaces.ts';
import { untilAborted } from '../limits.ts';
import { refuseToRead } from '../navigation/beyondApp.ts';
import { needsProxy } from '../navigation/preflight.ts';
import { refuseWriteTo } from '../navigation/scope.ts';
import { followProxy } from '../sessions/driverFaults.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { ActionHandlers } from './action.ts';

const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];
const WITH_BODY = ['POST', 'PUT', 'PATCH'];
const LIMIT_MS = 30_000;
/**
 * This bounds what is shown, not what is loaded: the whole body is read before it is cut to 51,200
 * bytes.
 */
const MOST_BYTES = 50 * 1024;

export const requestActions: ActionHandlers<'http_request'> = {
  async http_request({ session, args }) {
    const { url } = args;
    // URL.parse gives null for an address without a scheme, such as example.com, and the empty
    // text then fails the pattern just as file: does.
    if (typeof url !== 'string' || !/^https?:$/.test(URL.parse(url)?.protocol ?? ''))
      return { metadata: { error: 'The address must be complete and begin with http:// or https://.' } };
    const method = String(args.method ?? 'GET').toUpperCase();
    if (!METHODS.includes(method))
      return { metadata: { error: `The method must be one of ${METHODS.join(', ')}.` } };

    const { origin, pathname } = new URL(url);
    // A body that comes with GET or DELETE is dropped without a message.
    const data = WITH_BODY.includes(method) ? bodyOf(args.body) : undefined;
    // The given headers come last and have lower-case names, so a Content-Type of the caller
    // overwrites the derived one. An empty body gets no derived type.
    const headers = { ...(data && { 'content-type': typeOf(data) }), ...headersOf(args.headers) };
    const refusal = refuseName(url, data ?? '', ...Object.values(headers));
    if (refusal) return { metadata: { error: refusal } };
    try {
      const answer = await send(session, { url, method, headers, data });
      if ('refused' in answer) return { metadata: answer.refused };
      const { response } = answer;
      session.log('http_request', { method, url: origin + pathname, status: response.status() });
      if (response.url() !== url) session.note(`The request was redirected to ${response.url()}.`);
      const httpResponse = await describeResponse(response);
      // Disposing frees the body, so this must come after the response has been described.
      await response.dispose();
      return { metadata: { httpResponse } };
    } catch (error) {
      // What follows the first line repeats the headers, which may hold secrets.
      const reason = (error as Error).message.split('\n')[0]!.replace(/^apiRequestContext\.\w+: /, '');
      session.log('http_request failed', { method, url: origin + pathname, reason }, 'warn');
      return { metadata: { error: `The request failed: ${reason}` } };
    }
  },
};

interface OwnRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  data?: string;
}

const MOST_REDIRECTS = 20;
/** The browser repeats the request at the new address as it was. All other redirects lead to something to read. */
const REPEATING_REDIRECTS = [307, 308];

/** Whatever may change data only goes where the agent itself may go. */
async function send(
  session: BrowserSession,
  request: OwnRequest,
  redirects = MOST_REDIRECTS,
): Promise<{ response: APIResponse } | { refused: EnvStateMetadata }> {
  const { url, method, ...rest } = request;
  const isWrite = method !== 'GET';
  // The last argument tells whether a redirect led here: the count is 20 on the first call and 19
  // after one hop.
  const refused = isWrite
    ? await refuseWriteTo(session, url)
    : refuseToRead(session, url, redirects < MOST_REDIRECTS);
  if (refused) return { refused };
  const requests = session.context.request;
  // The proxy is decided anew for each hop, since a redirect can lead from an outer address to an
  // inner one or back.
  followProxy(requests, await needsProxy(url));
  const fetching = requests.fetch(url, {
    method,
    ...rest,
    timeout: LIMIT_MS,
    // They are followed here, because each of them can lead outside.
    maxRedirects: 0,
  });
  const response = await untilAborted(session.signal, fetching);
  const { location } = response.headers();
  const isRedirect = response.status() >= 300 && response.status() < 400 && location;
  // A relative location such as /echo is resolved against the address that sent it. After 20
  // redirects, or when the location cannot be parsed, the redirect itself is returned as the
  // answer.
  const next = isRedirect && redirects > 0 ? URL.parse(location, url)?.href : undefined;
  if (!next) return { response };
  await response.dispose();
  const repeats = REPEATING_REDIRECTS.includes(response.status());
  // The content type describes the body and opens nothing, so it is kept apart from the other
  // headers. It goes along to any site if the body is repeated, and is dropped with the body if
  // not.
  const { 'content-type': type, ...others } = rest.headers;
  // A key opens the site that it was sent to, whatever its header is called, and no other one gets to see it.
  const headers = new URL(next).origin === new URL(url).origin ? others : {};
  if (repeats && type) headers['content-type'] = type;
  // After a 301, 302 or 303 the next call is a GET without data and is judged as reading. After a
  // 307 or 308 a write stays a write and has to be permitted at the new address.
  const following = repeats ? { ...request, url: next, headers } : { url: next, method: 'GET', headers };
  return send(session, following, redirects - 1);
}

/** Models write JSON as a text, or as what it stands for. */
const bodyOf = (body: unknown): string | undefined =>
  body === undefined || body === null || typeof body === 'string'
    ? (body ?? undefined)
    : JSON.stringify(body);

/**
 * Whatever parses counts as JSON, so {"a":1} and a bare 1 both do, while a=1 is sent as plain
 * text.
 */
function typeOf(body: string): string {
  try {
    JSON.parse(body);
    return 'application/json';
  } catch {
    return 'text/plain;charset=UTF-8';
  }
}

const headersOf = (headers: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(headers ?? {}).map(([name, value]) => [name.toLowerCase(), String(value)]),
  );

async function describeResponse(response: APIResponse): Promise<PageHttpResponse> {
  const headers = response.headers();
  const bytes = await response.body();
  return {
    status: response.status(),
    headers,
    body: readBody(bytes, headers['content-type'] ?? ''),
    truncated: bytes.length > MOST_BYTES,
  };
}

/**
 * A charset or a text type is enough to count as text. Without them the bytes must be valid UTF-8
 * and hold no zero, which lets JSON through and keeps most pictures out.
 */
function readBody(bytes: Buffer, type: string): string {
  const declared = /charset="?([\w-]+)/i.exec(type)?.[1];
  // All bytes are checked, not just those that are shown, because the cut can split a character
  // and make valid text look invalid.
  const isUnicode = isUtf8(bytes);
  const isText = declared || type.startsWith('text/') || (isUnicode && !bytes.includes(0));
  if (!isText) return `[${bytes.length} bytes of ${type || 'an unknown type'}, not text]`;
  // Valid UTF-8 is decoded as such whatever the header declares. The declared charset only counts
  // for other bytes.
  const decoder = new TextDecoder(isUnicode ? 'utf-8' : declared);
  // As part of a stream, a character that the cut has split is left out.
  return decoder.decode(bytes.subarray(0, MOST_BYTES), { stream: true });
}
