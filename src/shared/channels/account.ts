// Sign-in, stored secrets, links that open the application. The page names the provider of a key and reads all keys at once:
// nothing in it calls `hasGeminiKey`, `getUserGeminiKey`, `setUserGeminiKey`, `clearUserGeminiKey` and `getProviderKey`, or
// listens to `onRestoreRequest`.
import type { ApiKeyRecord } from '@zorvanta/shared-types';
import type {
  AccountToSend,
  AuthConfig,
  AuthData,
  ManagedKey,
  ProjectCredentialSummary,
  SignInTokens,
  SiteSignIn,
} from '../records.ts';
import { event, nothing, record, request } from './rows.ts';

export const auth = {
  getConfig: request('auth:get-config', nothing).answers<AuthConfig>(),
  getData: request('auth:get-data', nothing).answers<AuthData | null>(),
  setData: request('auth:set-data', (data: AuthData) => [data], record()).answers<void>(),
  clearData: request('auth:clear-data', nothing).answers<void>(),
  isAuthenticated: request('auth:is-authenticated', nothing).answers<boolean>(),
  /** Opens the web service's sign-in page in the user's default browser; the tokens come back as a callback. */
  openSignIn: request('auth:open-sign-in', nothing).answers<void>(),
  onAuthCallback: event('auth:callback', { waits: true }).carries<SignInTokens>(),
};

const withKey = (key: string) => [{ key }] as const;
const ofProvider = (provider: string) => [{ provider }] as const;

// Providers are those of `ModelProvider`; "google" always means the user's own Gemini key.
export const secrets = {
  /** Everything below is about what lies in this place: each of the people who use this machine has one. */
  openFor: request('secrets:open-for', (place: string) => [{ place }], record()).answers<void>(),

  hasGeminiKey: request('secrets:has-gemini-key', nothing).answers<boolean>(),
  getUserGeminiKey: request('secrets:get-user-gemini-key', nothing).answers<string | null>(),
  setUserGeminiKey: request('secrets:set-user-gemini-key', withKey, record()).answers<void>(),
  clearUserGeminiKey: request('secrets:clear-user-gemini-key', nothing).answers<void>(),

  setManagedGeminiKey: request('secrets:set-managed-gemini-key', withKey, record()).answers<void>(),
  getManagedGeminiKey: request('secrets:get-managed-gemini-key', nothing).answers<ManagedKey | null>(),
  clearManagedGeminiKey: request('secrets:clear-managed-gemini-key', nothing).answers<void>(),

  clearAllSecrets: request('secrets:clear-all', nothing).answers<void>(),

  listProjectCredentials: request(
    'secrets:list-project-credentials',
    (projectId: string) => [{ projectId }],
    record('secrets.listProjectCredentials missing payload'),
  ).answers<ProjectCredentialSummary[]>(),
  /** Those whose secrets stand in a text of the user, and only they. */
  findProjectSecrets: request(
    'secrets:find-project-secrets',
    (projectId: string, text: string) => [{ projectId, text }],
    record('secrets.findProjectSecrets missing payload'),
  ).answers<{ name: string; secret: string }[]>(),
  upsertProjectCredential: request(
    'secrets:upsert-project-credential',
    (credential: { projectId: string; name: string; secret: string; replacedAs?: string }) => [credential],
    record('secrets.upsertProjectCredential missing payload'),
  ).answers<void>(),
  /** Stores it with the web service, whose answer comes back: the page never gets a secret. */
  sendProjectCredential: request(
    'secrets:send-project-credential',
    (account: AccountToSend) => [account],
    record(),
  ).answers<{ status: number; body: string }>(),
  deleteProjectCredential: request(
    'secrets:delete-project-credential',
    (projectId: string, name: string) => [{ projectId, name }],
    record('secrets.deleteProjectCredential missing payload'),
  ).answers<void>(),

  /** For a project whose server asks for a name and a password before it shows any page; null forgets them. */
  setSiteSignIn: request(
    'secrets:set-site-sign-in',
    (projectId: string, signIn: SiteSignIn | null) => [{ projectId, signIn }],
    record(),
  ).answers<void>(),

  getProviderKey: request('secrets:get-provider-key', ofProvider, record()).answers<string | null>(),
  setProviderKey: request(
    'secrets:set-provider-key',
    (provider: string, key: string) => [{ provider, key }],
    record(),
  ).answers<void>(),
  hasProviderKey: request('secrets:has-provider-key', ofProvider, record()).answers<boolean>(),
  clearProviderKey: request('secrets:clear-provider-key', ofProvider, record()).answers<void>(),

  getOpenaiBaseUrl: request('secrets:get-openai-base-url', nothing).answers<string | null>(),
  /** An empty text removes the stored address. */
  setOpenaiBaseUrl: request(
    'secrets:set-openai-base-url',
    (url: string) => [{ url }],
    record(),
  ).answers<void>(),
  getAllApiKeys: request('secrets:get-all-api-keys', nothing).answers<ApiKeyRecord>(),
};

export const sync = {
  onRestoreRequest: event('sync:restore-request', { waits: true }).carries<{ token: string }>(),
};
