// Keys must not reach logs, files or the page's messages, but services and the network layer quote them in errors.
import type { ApiKeyRecord } from '@zorvanta/shared-types';

/** Servers that need no key are given a word such as "none"; hiding that would make other texts unreadable. */
const SHORTEST_KEY = 8;

export function hideKeys(text: string, { openaiBaseURL = '', ...keys }: ApiKeyRecord = {}): string {
  return [...Object.values(keys), URL.parse(openaiBaseURL)?.password]
    .filter(key => typeof key === 'string' && key.length >= SHORTEST_KEY)
    .reduce<string>((hidden, key) => hidden.replaceAll(key as string, '[key]'), text);
}

/** The error as the page may see it: what else it carries, its cause for one, can hold the keys too. */
export function withoutKeys(error: unknown, apiKeys?: ApiKeyRecord): Error {
  const { name, message, status } = (error instanceof Error ? error : new Error(String(error))) as Error & {
    status?: number;
  };
  return Object.assign(new Error(hideKeys(message, apiKeys)), { name, status });
}
