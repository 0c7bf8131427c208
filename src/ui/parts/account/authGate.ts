import { authReadyAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useAuth } from './useAuth.ts';

/** "checking": nobody knows yet whether the user is signed in. */
export type AuthGateState = 'allow' | 'checking' | 'login';

interface AuthGateInputs {
  /** The page belongs to a project. */
  enabled: boolean;
  isAuthRequired: boolean;
  isAuthenticated: boolean;
  isLoading: boolean;
  authReady: boolean;
}

export function decideAuthGate(inputs: AuthGateInputs): AuthGateState {
  if (!inputs.enabled || !inputs.isAuthRequired || inputs.isAuthenticated) return 'allow';
  return inputs.authReady && !inputs.isLoading ? 'login' : 'checking';
}

/** Whether the page can be shown. A gate that nobody could pass would only lock users out of their data. */
export function useAuthGate(enabled: boolean): AuthGateState {
  const { signInService, ...auth } = useAuth();
  const authReady = useAtomValue(authReadyAtom);
  return decideAuthGate({ ...auth, authReady, enabled: enabled && signInService !== null });
}
