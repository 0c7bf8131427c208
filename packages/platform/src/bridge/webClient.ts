import { isRecord } from '@zorvanta/shared-types';
import { OUT_OF_REACH, readInTime } from './readInTime.ts';

/** Requests to the web service. Paths begin with "/"; the answer comes as it is, whatever its status. */
export interface ApiClient {
  /**
   * Goes out in the name of whoever is signed in, and where nobody is, not at all: the answer is a 401 then. With
   * `credentials: 'omit'` it names nobody. Fails, in words for the user, when no answer comes.
   */
  fetch(path: string, init?: RequestInit): Promise<Response>;
  /** Whose records are kept here. Nobody's where people do not sign in. */
  userId?(): string | null;
  /** For an engine that works in the user's name. Null when nobody is signed in. */
  getToken?(): Promise<string | null>;
}

/** Whoever is signed in, as requests need to know. */
export interface RequestAccount {
  userId(): string | null;
  /** Null when there is none that the service could accept. Waits a moment for one that is being renewed. */
  getToken(): Promise<string | null>;
  /** Another token in place of one that the service has refused; null when there is none. */
  replaceToken(refused: string): Promise<string | null>;
}

let current: ApiClient | undefined;

/** The one client of the page; none in local-only use. */
export function getWebClient(): ApiClient | undefined {
  return current;
}

export function setWebClient(client: ApiClient | undefined): void {
  current = client;
}

/** Local-only use: without an address, requests would go to the page's own origin, and its answers would be believed. */
const NO_WEB_SERVICE: ApiClient = {
  fetch: () => Promise.reject(new Error('No web service is configured')),
};

/** Without an account, the service is one that asks nobody to sign in. */
export function createApiClient(baseUrl: string, account?: RequestAccount): ApiClient {
  if (!baseUrl) return NO_WEB_SERVICE;
  const send = async (path: string, init: RequestInit = {}, token?: string) => {
    const headers = new Headers(init.headers);
    if (token) headers.set('Authorization', `Bearer ${token}`);
    try {
      return await fetch(baseUrl + path, { ...init, headers, signal: limitOf(init) });
    } catch (cause) {
      // The browser only says "Failed to fetch", and screens show this text.
      throw new Error(OUT_OF_REACH, { cause });
    }
  };
  if (!account) return { fetch: send };
  return {
    userId: account.userId.bind(account),
    getToken: account.getToken.bind(account),
    async fetch(path, init) {
      if (init?.credentials === 'omit') return send(path, init);
      const token = await account.getToken();
      if (!token) return Response.json({ error: 'Session expired. Please sign in again.' }, { status: 401 });
      const response = await send(path, init, token);
      if (!isAuthExpiredStatus(response.status) || isWebPage(response)) return response;
      const other = await account.replaceToken(token);
      return other ? send(path, init, other) : response;
    },
  };
}

/** A service may have much to do. */
const PATIENCE_MS = 30_000;
/** Letters a millisecond: so much even a slow line takes. */
const SLOWEST_LINE = 20;

/** No request waits for ever. */
function limitOf({ body, signal }: RequestInit): AbortSignal {
  const size = typeof body === 'string' ? body.length : 0;
  const limit = AbortSignal.timeout(PATIENCE_MS + size / SLOWEST_LINE);
  return signal ? AbortSignal.any([signal, limit]) : limit;
}

/** The sign-in pages of companies, hotels and trains answer everything, and keep nothing of it. */
export function isWebPage({ redirected, headers }: Response): boolean {
  return redirected || /^text\/html\b/i.test(headers.get('content-type') ?? '');
}

export const WEB_PAGE_ANSWERED =
  'A web page answered instead of the web service. Sign in again, or check your network.';

/** For answers in JSON. Fails with a `RequestError` when the service refuses. */
export async function askWebService<Answer>(
  path: string,
  { json, ...init }: Omit<RequestInit, 'body'> & { json?: unknown } = {},
): Promise<Answer> {
  const client = current ?? NO_WEB_SERVICE;
  const asking = client.fetch(path, {
    ...init,
    ...(json !== undefined && {
      body: JSON.stringify(json),
      headers: { ...init.headers, 'Content-Type': 'application/json' },
    }),
  });
  const response = await (init.method ? asking : readInTime(client, asking));
  if (response.ok && isWebPage(response)) throw new Error(WEB_PAGE_ANSWERED);
  const body = await response.json().catch(() => undefined);
  if (!response.ok)
    throw toRequestError(response.status, body, `The web service answered ${response.status}`);
  return body;
}

export function isAuthExpiredStatus(status: number): boolean {
  return status === 401;
}

export interface RequestError extends Error {
  status: number;
  code?: string;
  /** All that the service has answered. */
  data: Record<string, unknown>;
}

/** What the web service says about a refused request. */
export function toRequestError(status: number, body: unknown, fallback: string): RequestError {
  const data = isRecord(body) ? body : {};
  const { error, code } = data;
  return Object.assign(new Error(typeof error === 'string' ? error : fallback), {
    status,
    data,
    ...(typeof code === 'string' && { code }),
  });
}

/** Query fields that choose a page of a list, not the records in it. */
export const PAGING_QUERY_KEYS: readonly string[] = ['limit', 'offset'];

/** Records without a time come last; equal times are told apart by id, so that the order never changes. */
export function compareNewestFirst(
  a: { id?: string; createdAt?: unknown },
  b: { id?: string; createdAt?: unknown },
): number {
  const [timeA, timeB] = [timeOf(a.createdAt), timeOf(b.createdAt)];
  if (timeA !== timeB) return timeA > timeB ? -1 : 1;
  const [idA, idB] = [a.id ?? '', b.id ?? ''];
  if (idA === idB) return 0;
  return idA > idB ? -1 : 1;
}

function timeOf(createdAt: unknown): number {
  const time = createdAt === null ? Number.NaN : Number(createdAt);
  return Number.isNaN(time) ? Number.NEGATIVE_INFINITY : time;
}
