/*
 * Passes the sign-in channels on to the auth store and keeps no state itself; only the
 * configuration is put together here, from two of the store's answers.
 */
import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { AuthStore } from '../authStore.ts';

export function createAuthHandlers(store: AuthStore): MemberHandlers<'auth'> {
  return {
    'auth:get-config': () => ({ webApiUrl: store.getWebApiUrl(), authDisabled: store.isAuthDisabled() }),
    'auth:get-data': () => store.getAuthData(),
    'auth:set-data': data => store.setAuthData(data),
    'auth:clear-data': () => store.clearAuthData(),
    'auth:is-authenticated': () => store.isAuthenticated(),
    'auth:open-sign-in': () => store.openSignIn(),
  };
}
