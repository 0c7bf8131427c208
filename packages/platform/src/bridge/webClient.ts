import { isRecord } from '@zorvanta/shared-types';

/** Requests to the web service. Paths begin with "/"; the answer comes as it is, whatever its status. */
export interface ApiClient {
  fetch(path: string, init?: RequestInit): Promise<Response>;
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

export function createApiClient(
  baseUrl: string,
  getToken: () => Promise<string | null | undefined>,
): ApiClient {
  if (!baseUrl) return NO_WEB_SERVICE;
  return {
    async fetch(path, init) {
      const token = await getToken();
      const headers = new Headers(init?.headers);
      if (token) headers.set('Authorization', `Bearer ${token}`);
      return fetch(baseUrl + path, { ...init, headers });
    },
  };
}

/** For answers in JSON. Fails with a `RequestError` when the service refuses. */
export async function askWebService<Answer>(
  path: string,
  { json, ...init }: Omit<RequestInit, 'body'> & { json?: unknown } = {},
): Promise<Answer> {
  const response = await (current ?? NO_WEB_SERVICE).fetch(path, {
    ...init,
    ...(json !== undefined && {
      body: JSON.stringify(json),
      headers: { ...init.headers, 'Content-Type': 'application/json' },
    }),
  });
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
