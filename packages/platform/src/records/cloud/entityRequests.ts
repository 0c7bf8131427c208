import { OUT_OF_REACH } from '../../bridge/readInTime.ts';
import {
  type ApiClient,
  isAuthExpiredStatus,
  isWebPage,
  toRequestError,
  WEB_PAGE_ANSWERED,
} from '../../bridge/webClient.ts';
import { hasId } from '../wholeRecords.ts';

/** In whose name requests go out. Null where people do not sign in. */
export const userOf = (apiClient: ApiClient): string | null => apiClient.userId?.() ?? null;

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
  };
  const response = await apiClient
    .fetch(`/api/sync/entities/${entityPath}${path}`, request)
    .catch((cause: unknown) => {
      // The browser only says "Failed to fetch", and screens show this text.
      throw new Error(OUT_OF_REACH, { cause });
    });
  if (isWebPage(response)) throw new Error(WEB_PAGE_ANSWERED);
  return response;
}

// ---- Reading

/** Null when there is no such record, undefined when the answer does not tell. */
export async function readEntity<T extends { id: string }>(
  apiClient: ApiClient,
  entityPath: string,
  id: string,
): Promise<T | null | undefined> {
  const response = await sendEntityRequest(apiClient, entityPath, 'GET', `/${encodeURIComponent(id)}`);
  if (response.status === 404) return null;
  const { entity, item, batchRun } = await readAnswer<{ entity: T; item: T; batchRun: T }>(response);
  const record = entity ?? item ?? batchRun;
  return hasId(record) ? record : undefined;
}

// ---- Answers

export const UNREADABLE = 'The web service gave an answer that cannot be read. Try again in a moment.';

/** It has looked at what was asked, and does not want it. With 408 or 429 it was only too busy. */
export const isRefusal = (status = 0): boolean =>
  status >= 400 && status < 500 && !isAuthExpiredStatus(status) && ![408, 429].includes(status);

/** The error of an answer that is no success. */
export async function refusalOf(response: Response, fallback: string): Promise<Error> {
  const body = await response.json().catch(() => ({ error: `HTTP ${response.status}` }));
  return toRequestError(response.status, body, fallback);
}

/** What is asked for, or a failure in words for the user. */
export async function readAnswer<Body>(response: Response): Promise<Partial<Body>> {
  if (response.ok) {
    const answer = await response.json().catch((cause: unknown) => {
      throw new Error(UNREADABLE, { cause });
    });
    return answer ?? {};
  }
  if (isAuthExpiredStatus(response.status)) {
    throw toRequestError(response.status, null, 'Authentication expired');
  }
  const body = await response.json().catch(() => null);
  throw toRequestError(response.status, body, `The web service answered ${response.status}`);
}

export function jsonOf(response: Response): Promise<unknown> {
  return response.json().catch(() => ({}));
}
