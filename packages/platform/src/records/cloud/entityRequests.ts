import {
  type ApiClient,
  isAuthExpiredStatus,
  isWebPage,
  toRequestError,
  WEB_PAGE_ANSWERED,
} from '../../bridge/webClient.ts';

/** A service that says nothing must not hold up what waits behind this. */
const PATIENCE_MS = 30_000;

export async function sendEntityRequest(
  apiClient: ApiClient,
  entityPath: string,
  method: string,
  path: string,
  body?: unknown,
): Promise<Response> {
  const request = {
    method,
    headers: { 'Content-Type': 'application/json' },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(PATIENCE_MS),
  };
  const response = await apiClient
    .fetch(`/api/sync/entities/${entityPath}${path}`, request)
    .catch((cause: unknown) => {
      // The browser only says "Failed to fetch", and screens show this text.
      throw new Error('The web service could not be reached. Check your connection, then try again.', {
        cause,
      });
    });
  if (method !== 'GET' && isWebPage(response)) throw new Error(WEB_PAGE_ANSWERED);
  return response;
}

/** The error of an answer that is no success. */
export async function refusalOf(response: Response, fallback: string): Promise<Error> {
  const body = await response.json().catch(() => ({ error: `HTTP ${response.status}` }));
  return toRequestError(response.status, body, fallback);
}

/** What is asked for, or a failure in words for the user. */
export async function readAnswer<Body>(response: Response): Promise<Partial<Body>> {
  if (response.ok) return (await response.json()) ?? {};
  if (isAuthExpiredStatus(response.status)) {
    throw toRequestError(response.status, null, 'Authentication expired');
  }
  const body = await response.json().catch(() => null);
  throw toRequestError(response.status, body, `The web service answered ${response.status}`);
}

/** Undefined when the answer is a success that tells of none. */
export async function readEntity<T>(response: Response): Promise<T | undefined> {
  const { entity, item } = await readAnswer<{ entity: T; item: T }>(response);
  return entity ?? item;
}

export function jsonOf(response: Response): Promise<unknown> {
  return response.json().catch(() => ({}));
}
