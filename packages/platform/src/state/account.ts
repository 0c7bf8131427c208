import type { AuthConfig, AuthUser } from '@zorvanta/shared/records';
import type { ModelProvider } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { persistedAtom } from './persistedAtom.ts';

export interface AuthError {
  type: 'network' | 'unknown';
  message: string;
  /** When the sign-in is renewed by itself, in milliseconds; null when only the user can do it. */
  retryAt: number | null;
  retryCount: number;
}

export interface AuthState {
  /** Somebody is signed in at "authenticated", "refreshing" and "auth_error". */
  status: 'unknown' | 'unauthenticated' | 'authenticated' | 'refreshing' | 'auth_error';
  user: AuthUser | null;
  /** When the access token ends, in milliseconds. */
  expiresAt: number | null;
  error: AuthError | null;
}

/** Who is signed in, as the screens see it. The tokens are elsewhere. */
export const authStateAtom = persistedAtom<AuthState>('cache:auth', {
  status: 'unknown',
  user: null,
  expiresAt: null,
  error: null,
});
/** Whose the lists and caches on this machine are: the user who was signed in last. */
export const recordsOwnerAtom = persistedAtom<string | null>('cache:owner', null);
/** True once it is known whether anybody is signed in. */
export const authReadyAtom = atom(false);
export const authConfigAtom = atom<AuthConfig | null>(null);

export const hasAuthSessionAtom = atom(get =>
  ['authenticated', 'refreshing', 'auth_error'].includes(get(authStateAtom).status),
);
export const currentUserAtom = atom(get => get(authStateAtom).user);
export const authDisabledAtom = atom(get => get(authConfigAtom)?.authDisabled === true);
export const authLoadingAtom = atom(get => ['unknown', 'refreshing'].includes(get(authStateAtom).status));

/**
 * Whether the user's records can be read: by somebody who is signed in, and always where there is no sign-in at all.
 */
export const canReadRecordsAtom = atom(get => get(hasAuthSessionAtom) || get(authDisabledAtom));

/** The sign-in of whoever works here has ended by itself: until they are back, nobody else may see or clear what is theirs. */
export const isOwnerAwayAtom = atom(get => get(recordsOwnerAtom) !== null && !get(canReadRecordsAtom));

/** Whose keys pay for model calls, and whether there are any. */
export interface LlmAccessState {
  /** "byok": the user's own keys. */
  mode: 'byok' | 'managed';
  initialized: boolean;
  /** Agents can call models. */
  hasKey: boolean;
  error: string | null;
  preferByok?: boolean;
  serverMode?: 'byok' | 'managed';
  /** Whether a key is available, whoever owns it. */
  providerKeys?: Record<ModelProvider, boolean>;
  /** Whether the user has stored one. */
  localKeys?: Record<ModelProvider, boolean>;
}

export const llmAccessAtom = atom<LlmAccessState>({
  mode: 'byok',
  initialized: false,
  hasKey: false,
  error: null,
});

/** Nothing can be asked of an agent. False for as long as nobody knows. */
export const llmKeyMissingAtom = atom(get => {
  const { initialized, hasKey } = get(llmAccessAtom);
  return initialized && !hasKey;
});
