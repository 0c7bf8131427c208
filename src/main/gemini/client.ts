// Behind the page's `llmService.generateContent`, which no screen calls any more: their questions go through
// `generateText`, to whichever provider the user has a key for.
import { setTimeout as pause } from 'node:timers/promises';
import type { GeminiRequest } from '@zorvanta/shared/records';
import { hideKeys, withoutKeys } from '../hideKeys.ts';
import { modelFetch } from '../modelFetch.ts';
import type { SecretsStore } from '../secretsStore.ts';
import { type GeminiResponse, summarizeContents, summarizeResponse } from './summaries.ts';

const SERVICE_URL = 'https://generativelanguage.googleapis.com/v1beta';

/** Attempts in all. */
const MAX_RETRIES = 3;
const INITIAL_BACKOFF_MS = 1000;

/**
 * Other statuses, 500 among them, end the request at once unless the message names a network
 * failure.
 */
const RETRYABLE_STATUSES = new Set([429, 502, 503, 504]);
/**
 * Searched for inside the message after that was put in lower case, so an entry with a capital
 * letter would never match.
 */
const NETWORK_FAILURES = [
  'fetch failed',
  'network',
  'econnreset',
  'etimedout',
  'enotfound',
  'socket hang up',
  'connection refused',
  // What `fetch` says when the connection ends in the middle of the answer.
  'terminated',
];

/** The service's own words, and the HTTP status with which it said them. */
export class GeminiError extends Error {
  override name = 'GeminiError';
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** Raw requests to Gemini. */
export class GeminiClient {
  /**
   * Asking for this one method lets a test pass a plain object instead of a whole store.
   */
  readonly #secretsStore: Pick<SecretsStore, 'getGeminiKeyOrThrow'>;

  constructor(secretsStore: Pick<SecretsStore, 'getGeminiKeyOrThrow'>) {
    this.#secretsStore = secretsStore;
  }

  /**
   * Checks the request before anything is sent, then makes up to three attempts and gives back the
   * first answer. A failure that is not worth repeating, or the last one, is thrown with the key
   * taken out.
   */
  async generateContent(request: GeminiRequest, signal?: AbortSignal): Promise<GeminiResponse> {
    const apiKey = request.apiKey || (await this.#secretsStore.getGeminiKeyOrThrow());
    const model = String(request.model ?? '').trim();
    if (!model) throw new Error('model is required');
    const { contents = [], generationConfig, safetySettings, tools } = request;
    validateContents(contents);
    // The setting is read anew for each line, and the key is hidden in whatever is printed.
    const log = (text: string) => isDebugEnabled() && console.log(hideKeys(text, { google: apiKey }));

    log(`[llm] ← request ${summary(() => summarizeContents(contents))}`);
    // Made once, since all attempts send the same. `JSON.stringify` leaves out the settings that
    // are undefined.
    const body = JSON.stringify({ contents, generationConfig, safetySettings, tools });
    // No condition is needed here: the loop ends by the return or by a throw.
    for (let attempt = 1; ; attempt++) {
      try {
        const response = await send(model, apiKey, body, signal);
        log(`[llm] → response ${summary(() => summarizeResponse(response))}`);
        return response;
      } catch (error) {
        // Errors of the network layer come here too, and they may have no status.
        const { status, message } = error as GeminiError;
        log(`[llm] error status=${status} message=${message} attempt=${attempt}`);
        if (signal?.aborted || !isRetryableError(error) || attempt === MAX_RETRIES) {
          // This throws a new plain `Error` with just the name, message and status. Callers must
          // look at these, because `instanceof GeminiError` no longer holds.
          throw withoutKeys(error, { google: apiKey });
        }
        // Doubles each time: 1000 ms after the first attempt and 2000 ms after the second. The
        // third is the last, so no wait follows it.
        const wait = INITIAL_BACKOFF_MS * 2 ** (attempt - 1);
        const reason = hideKeys(message, { google: apiKey });
        // Printed whatever the debug setting says, and not through `log`, which is why the key had
        // to be hidden separately.
        console.log(`[llm] Retrying (${attempt}/${MAX_RETRIES}) after ${wait}ms due to: ${reason}`);
        // An abort during the wait rejects here, outside the `try`, so it ends the call without
        // another attempt.
        await pause(wait, undefined, { signal });
      }
    }
  }
}

async function send(
  model: string,
  apiKey: string,
  body: string,
  signal: AbortSignal | undefined,
): Promise<GeminiResponse> {
  // Encoding keeps a slash or question mark in the model's name from changing the path.
  const response = await modelFetch(`${SERVICE_URL}/models/${encodeURIComponent(model)}:generateContent`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-goog-api-key': apiKey },
    body,
    signal,
  });
  // Read as text first, because the body of a failed request need not be JSON.
  const text = await response.text();
  if (response.ok) return JSON.parse(text);
  throw new GeminiError(response.status, messageOf(text) ?? `Gemini answered with status ${response.status}`);
}

function messageOf(body: string): string | undefined {
  try {
    // A body without `error` throws here just as broken JSON does; both lead to the general
    // message with the status.
    return JSON.parse(body).error.message;
  } catch {
    return undefined;
  }
}

function isRetryableError(error: unknown): boolean {
  const { message, status } = error as Partial<GeminiError>;
  const text = String(message).toLowerCase();
  // Either sign is enough. An error without a status is judged by its message alone, as 0 is not
  // in the set.
  return RETRYABLE_STATUSES.has(status ?? 0) || NETWORK_FAILURES.some(failure => text.includes(failure));
}

/** Named here, a mistake is easier to find than in the service's answer. */
function validateContents(contents: unknown): void {
  // Only the entries of an array are checked; any other value passes through, and so does an empty
  // array.
  if (!Array.isArray(contents)) return;
  for (const [index, item] of contents.entries()) {
    if (typeof item !== 'object' || item === null) {
      throw new Error(`[llm] Invalid content at index ${index}: expected object, got ${typeof item}`);
    }
    if (!item.role) {
      // An entry may hold a whole picture, so the message quotes only its beginning.
      const beginning = JSON.stringify(item).slice(0, 100);
      throw new Error(`[llm] Content at index ${index} is missing 'role' field. Content: ${beginning}...`);
    }
    if (!Array.isArray(item.parts)) {
      throw new Error(
        `[llm] Content at index ${index} (role: ${item.role}) has invalid 'parts': expected array`,
      );
    }
  }
}

function isDebugEnabled(): boolean {
  // Printing is on unless the variable says otherwise; capitals and surrounding spaces do not
  // matter.
  const value = process.env.ZORVANTA_LLM_DEBUG ?? '1';
  return !['0', 'false', 'no', 'off'].includes(value.toLowerCase().trim());
}

/** A log line must not be the reason why a request fails. */
function summary(summarize: () => string): string {
  try {
    return summarize();
  } catch (error) {
    return `(failed to summarize) ${error}`;
  }
}
