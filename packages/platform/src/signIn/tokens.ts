// Where the tokens lie between two starts, and what a token says of its own end.
import type { AuthData, SignInTokens } from '@zorvanta/shared/records';
import { isRecord } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';

export interface SignIn extends AuthData {
  /** The user has brought the token to this browser. Whoever is signed in there has no say in it. */
  isBrought?: true;
}

export interface TokenStore {
  getData(): Promise<SignIn | null>;
  setData(data: SignIn): Promise<void>;
  clearData(): Promise<void>;
}

const KEY = 'zorvanta:auth-tokens';

/** For a page in an ordinary browser. */
export const webAuthTokenStore: TokenStore = {
  async getData() {
    try {
      return JSON.parse(localStorage.getItem(KEY) ?? 'null');
    } catch {
      return null;
    }
  },
  async setData(data) {
    localStorage.setItem(KEY, JSON.stringify(data));
  },
  async clearData() {
    localStorage.removeItem(KEY);
  },
};

export const tokenStore = (): TokenStore => getDesktopApi()?.auth ?? webAuthTokenStore;

const DEFAULT_LIFE_MS = 7 * 24 * 60 * 60_000;

/**
 * How long a new token lives, in milliseconds. Both of its times are by the service's clock, and only their difference
 * holds for this machine's as well.
 */
export function lifeOfToken(accessToken: string, now = Date.now()): number {
  const { iat, exp } = payloadOf(accessToken);
  const life = Number(exp) * 1000 - (typeof iat === 'number' ? iat * 1000 : now);
  // Whoever hands out a token that has ended has another clock. The service will tell when it refuses it.
  return life > 0 ? life : DEFAULT_LIFE_MS;
}

/** New tokens of somebody who is signed in. */
export const withEnd = (
  { accessToken, refreshToken }: SignInTokens,
  { user, isBrought }: Pick<SignIn, 'user' | 'isBrought'>,
): SignIn => ({
  accessToken,
  refreshToken,
  user,
  ...(isBrought && { isBrought }),
  expiresAt: Date.now() + lifeOfToken(accessToken),
});

/** Empty when the token says nothing that can be read: only the service has to understand it. */
function payloadOf(accessToken: string): Record<string, unknown> {
  const parts = accessToken.split('.');
  // Encrypted ones have five parts.
  const part = parts[parts.length === 5 ? 2 : 1] ?? '';
  try {
    const payload: unknown = JSON.parse(atob(part.replaceAll('-', '+').replaceAll('_', '/')));
    return isRecord(payload) ? payload : {};
  } catch {
    return {};
  }
}
