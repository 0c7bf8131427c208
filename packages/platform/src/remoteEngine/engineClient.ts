// What an engine elsewhere is asked over HTTP.
import { type LogLevel, within } from '@zorvanta/engine-core';
import { isProjectRunInProgressError } from '@zorvanta/shared-types';
import { logOf } from '../bridge/telemetry.ts';
import { getEngineSessionToken } from '../signIn/engineSessionToken.ts';
import { currentUserAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { failureText } from '../state/failureText.ts';

export interface EngineAddress {
  url: string;
  /** Of the whole installation; empty when the engine asks for none. */
  token: string;
}

const PATIENCE_MS = 60_000;

export class EngineClient {
  readonly #address: EngineAddress;

  constructor(address: EngineAddress) {
    this.#address = address;
  }

  /** `path` follows the id of a session; without one a session is made. Fails in words for the user. */
  async send(method: string, path: string, body?: unknown, patienceMs = PATIENCE_MS): Promise<Response> {
    const request = {
      method,
      headers: await this.#headers(),
      ...(body !== undefined && { body: JSON.stringify(body) }),
      signal: AbortSignal.timeout(patienceMs),
    };
    try {
      return await fetch(`${this.#address.url}/api/engine/session${path}`, request);
    } catch (cause) {
      const isSilent = cause instanceof DOMException && cause.name === 'TimeoutError';
      const text = isSilent
        ? 'The execution engine does not answer. Please try again.'
        : 'Could not connect to the execution engine';
      throw new Error(text, { cause });
    }
  }

  openSocket(engineSessionId: string, sessionToken: string | undefined): WebSocket {
    const { url, token } = this.#address;
    const address = `${url.replace(/^http/, 'ws')}/ws?session=${engineSessionId}${token && `&token=${token}`}`;
    return new WebSocket(address, sessionToken ? [`zorvanta.jwt.${sessionToken}`] : []);
  }

  async #headers(): Promise<Record<string, string>> {
    const { token } = this.#address;
    const sessionToken = await sessionTokenIfSignedIn();
    return {
      'Content-Type': 'application/json',
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(sessionToken && { 'x-session-token': sessionToken }),
    };
  }
}

const TOKEN_PATIENCE_MS = 5000;

/** Without it the engine decides by itself whether to answer. */
export async function sessionTokenIfSignedIn(): Promise<string | undefined> {
  if (!appStore.get(currentUserAtom)) return undefined;
  try {
    return await within(TOKEN_PATIENCE_MS, getEngineSessionToken());
  } catch (error) {
    logEngine('', 'warn', 'session_token_fetch_failed', { error: String(error) });
    return undefined;
  }
}

/** In words for the user. */
export function toEngineErrorMessage(error: unknown): string {
  return failureText(error, 'An unknown error occurred');
}

interface RefusalBody {
  error?: string;
  code?: string;
  details?: { path: string; message: string }[];
}

/** Why the engine did not do what it was asked, in its own words where it has some. */
export async function refusalText(
  response: Response,
  wordless: string,
  unreadable = 'Request failed',
): Promise<string> {
  const body: RefusalBody | undefined = await response.json().catch(() => undefined);
  if (!body) return unreadable;
  const inUse = isProjectRunInProgressError({ reason: body.code, body });
  if (inUse) return inUse.message;
  const details = body.details?.map(({ path, message }) => `${path}: ${message}`).join(', ');
  return (body.error || wordless) + (details ? `: ${details}` : '');
}

export function logEngine(sessionId: string, level: LogLevel, msg: string, data: object): void {
  logOf('WebRuntimeBase', sessionId)(level, msg, data);
}
