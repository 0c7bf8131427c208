import type { SignInTokens } from '@zorvanta/shared/records';
import { atom } from 'jotai';

/** Signs the user in to the web service, keeps the sign-in alive, and tells how it stands in `authStateAtom`. */
export interface SignInService {
  /** Shows the web service's own page. Its answer arrives later. */
  openSignIn(): Promise<void>;
  /** Whether somebody is signed in with these tokens now. */
  handleAuthCallback(tokens: SignInTokens): Promise<boolean>;
  /** Renews the sign-in at once. */
  retryAuth(): Promise<void>;
  /** The user goes on offline: it is not renewed by itself any more. */
  dismissAuthError(): void;
}

/** Set at start-up by whoever signs users in. Without it nobody can, so no screen asks for it. */
export const signInServiceAtom = atom<SignInService | null>(null);
