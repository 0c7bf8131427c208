// What the sign-in asks of the web service by itself. No other request may wait for these.
import type { AuthUser, SignInTokens } from '@zorvanta/shared/records';
import { isRecord } from '@zorvanta/shared-types';
import { isWebPage, type RequestError, toRequestError, WEB_PAGE_ANSWERED } from '../bridge/webClient.ts';

/** Nobody should look at "Checking authentication…" for longer. */
const PATIENCE_MS = 15_000;

/** The service itself says that these tokens are worth nothing. Whatever else goes wrong may pass. */
export const isHardRefusal = (error: unknown): boolean =>
  [401, 403].includes((error as Partial<RequestError>).status ?? 0);

/** Nobody was there, or nobody who had time. */
export function isFailureOfNetwork(error: unknown): boolean {
  const { status = 0 } = error as Partial<RequestError>;
  return (
    error instanceof TypeError ||
    error instanceof DOMException ||
    [408, 429].includes(status) ||
    status >= 500
  );
}

/** Spends the refresh token. An answer without a new one leaves the old one valid. */
export async function renewTokens(baseUrl: string, refreshToken: string): Promise<SignInTokens> {
  const answer = await ask(`${baseUrl}/api/auth/refresh`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ refreshToken }),
  });
  const { accessToken, refreshToken: next } = answer;
  if (typeof accessToken !== 'string') throw new Error('No access token in refresh response');
  return { accessToken, refreshToken: typeof next === 'string' && next ? next : refreshToken };
}

/** Who the token belongs to. */
export async function askForUser(baseUrl: string, accessToken: string): Promise<AuthUser> {
  const headers = { Authorization: `Bearer ${accessToken}` };
  return toUser((await ask(`${baseUrl}/api/users/me`, { headers })).user);
}

export interface BrowserSession extends SignInTokens {
  user: AuthUser;
}

/** Who is signed in in the browser that this page runs in; null when nobody is. */
export async function askForBrowserSession(baseUrl: string): Promise<BrowserSession | null> {
  try {
    const answer = await ask(`${baseUrl}/api/auth/session-token`, { credentials: 'include' });
    const { accessToken, refreshToken } = answer;
    if (typeof accessToken !== 'string' || !answer.user) return null;
    const next = typeof refreshToken === 'string' ? refreshToken : '';
    return { accessToken, refreshToken: next, user: toUser(answer.user) };
  } catch (error) {
    if (isHardRefusal(error)) return null;
    throw error;
  }
}

export async function endBrowserSession(baseUrl: string): Promise<void> {
  await ask(`${baseUrl}/api/auth/session-signout`, { credentials: 'include' });
}

async function ask(url: string, init: RequestInit): Promise<Record<string, unknown>> {
  const response = await fetch(url, { ...init, signal: AbortSignal.timeout(PATIENCE_MS) });
  if (isWebPage(response)) throw new Error(WEB_PAGE_ANSWERED);
  const body: unknown = await response.json().catch(() => undefined);
  if (!response.ok) throw toRequestError(response.status, body, 'Token refresh failed');
  return isRecord(body) ? body : {};
}

function toUser(answer: unknown): AuthUser {
  const { id, email, name, role } = isRecord(answer) ? answer : {};
  if (typeof id !== 'string' || !id) throw new Error('The web service did not say who this is');
  return {
    id,
    email: typeof email === 'string' ? email : '',
    ...(typeof name === 'string' && { name }),
    role: typeof role === 'string' ? role : 'user',
  };
}
