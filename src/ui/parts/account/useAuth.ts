import {
  authConfigAtom,
  authDisabledAtom,
  authLoadingAtom,
  currentUserAtom,
  hasAuthSessionAtom,
  signInServiceAtom,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';

/** Who is signed in, and whether anybody has to be. */
export function useAuth() {
  const isAuthDisabled = useAtomValue(authDisabledAtom);
  return {
    user: useAtomValue(currentUserAtom),
    isAuthenticated: useAtomValue(hasAuthSessionAtom),
    isLoading: useAtomValue(authLoadingAtom),
    /** False only when this installation is known to have no sign-in. */
    isAuthRequired: !isAuthDisabled,
    isAuthDisabled,
    /** Absent where nobody can sign in. */
    signInService: useAtomValue(signInServiceAtom),
    /** Empty or absent where there is no web service. */
    webApiUrl: useAtomValue(authConfigAtom)?.webApiUrl,
  };
}
