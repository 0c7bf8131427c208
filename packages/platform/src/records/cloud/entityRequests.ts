import { isRecord } from '@zorvanta/shared-types';
import { OUT_OF_REACH } from '../../bridge/readInTime.ts';
import {
  type ApiClient,
  isAuthExpiredStatus,
  isWebPage,
  toRequestError,
  WEB_PAGE_ANSWERED,
} from '../../bridge/webClient.ts';
import { wholeRecord } from '../wholeRecords.ts';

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
      throw new Error(OUT_OF_REACH, { cause });
    });
  if (method !== 'GET' && isWebPage(response)) throw new Error(WEB_PAGE_ANSWERED);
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
  const { entity, item } = await readAnswer<{ entity: T; item: T }>(response);
  const record = entity ?? item;
  return isRecord(record) ? record : undefined;
}

/** With what their readers rely on, whatever has sent them. Nothing can be done with a record that has no id. */
export const wholeRecords = <T>(kind: string, items: readonly unknown[]): T[] =>
  items
    .filter(item => isRecord(item) && typeof item.id === 'string')
    .map(item => wholeRecord(kind, item) as T);

// ---- Answers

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

export function jsonOf(response: Response): Promise<unknown> {
  return response.json().catch(() => ({}));
}
