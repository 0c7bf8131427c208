import { isUtf8 } from 'node:buffer';
import type { APIResponse } from 'playwright-core';
import type { PageHttpResponse } from '../../contracts/browserService.ts';
import type { ActionHandlers } from './action.ts';

const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];
const WITH_BODY = ['POST', 'PUT', 'PATCH'];
const LIMIT_MS = 30_000;
const MOST_BYTES = 50 * 1024;

export const requestActions: ActionHandlers<'http_request'> = {
  async http_request({ session, args }) {
    const { url } = args;
    if (typeof url !== 'string' || !/^https?:$/.test(URL.parse(url)?.protocol ?? ''))
      return { metadata: { error: 'The address must be complete and begin with http:// or https://.' } };
    const method = String(args.method ?? 'GET').toUpperCase();
    if (!METHODS.includes(method))
      return { metadata: { error: `The method must be one of ${METHODS.join(', ')}.` } };

    const { origin, pathname } = new URL(url);
    const data = WITH_BODY.includes(method) ? bodyOf(args.body) : undefined;
    const headers = { ...(data && { 'content-type': typeOf(data) }), ...headersOf(args.headers) };
    try {
      const response = await session.context.request.fetch(url, { method, headers, data, timeout: LIMIT_MS });
      session.log('http_request', { method, url: origin + pathname, status: response.status() });
      if (response.url() !== url) session.note(`The request was redirected to ${response.url()}.`);
      const httpResponse = await describeResponse(response);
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

/** Models write JSON as a text, or as what it stands for. */
const bodyOf = (body: unknown): string | undefined =>
  body === undefined || body === null || typeof body === 'string'
    ? (body ?? undefined)
    : JSON.stringify(body);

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

function readBody(bytes: Buffer, type: string): string {
  const declared = /charset="?([\w-]+)/i.exec(type)?.[1];
  const isUnicode = isUtf8(bytes);
  const isText = declared || type.startsWith('text/') || (isUnicode && !bytes.includes(0));
  if (!isText) return `[${bytes.length} bytes of ${type || 'an unknown type'}, not text]`;
  const decoder = new TextDecoder(isUnicode ? 'utf-8' : declared);
  // As part of a stream, a character that the cut has split is left out.
  return decoder.decode(bytes.subarray(0, MOST_BYTES), { stream: true });
}
