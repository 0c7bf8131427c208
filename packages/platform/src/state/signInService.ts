import type { SignInTokens } from '@zorvanta/shared/records';
import { atom } from 'jotai';

/** Signs the user in to the web service, keeps the sign-in alive, and tells how it stands in `authStateAtom`. */
export interface SignInService {
  /** Shows the web service's own page. Its answer arrives later. */
  openSignIn(): Promise<void>;
  /** Whether somebody is signed in with these tokens now. Fails when the web service cannot tell. */
  handleAuthCallback(tokens: SignInTokens): Promise<boolean>;
  /** Whether agents may work in the user's name. Waits for a sign-in that is being renewed. */
  ensureAuthenticated(): Promise<boolean>;
  /** Renews the sign-in at once. */
  retryAuth(): Promise<void>;
  /** The user goes on offline: it is not renewed by itself any more. */
  dismissAuthError(): void;
  /** Holds for as long as `work` takes, for which nobody is signed in. When it fails, everything is as before. */
  signOut(work: () => Promise<void>): Promise<void>;
}

/** Set at start-up by whoever signs users in. Without it nobody can, so no screen asks for it. */
export const signInServiceAtom = atom<SignInService | null>(null);
