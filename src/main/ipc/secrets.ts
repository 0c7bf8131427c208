import type { MemberHandlers } from '@zorvanta/shared/channels';
import { type ApiKeyRecord, isModelProvider, MODEL_PROVIDERS } from '@zorvanta/shared-types';
import type { AuthStore } from '../authStore.ts';
import type { SecretsStore } from '../secretsStore.ts';
import { sendAccount } from '../services/accountSending.ts';

export function createSecretsHandlers(
  store: SecretsStore,
  auth: Pick<AuthStore, 'getAuthData' | 'getWebApiUrl'>,
): MemberHandlers<'secrets'> {
  return {
    'secrets:open-for': async ({ place }) => store.openFor(place),

    'secrets:has-gemini-key': () => store.hasGeminiKey(),
    'secrets:get-user-gemini-key': () => store.getUserGeminiKey(),
    'secrets:set-user-gemini-key': ({ key }) => store.setUserGeminiKey(key),
    'secrets:clear-user-gemini-key': () => store.clearUserGeminiKey(),

    'secrets:set-managed-gemini-key': ({ key }) => store.setManagedGeminiKey(key),
    'secrets:get-managed-gemini-key': () => store.getManagedGeminiKey(),
    'secrets:clear-managed-gemini-key': () => store.clearManagedGeminiKey(),

    'secrets:clear-all': () => store.clearAllSecrets(),

    'secrets:list-project-credentials': ({ projectId }) => store.listProjectCredentials(projectId),
    'secrets:find-project-secrets': ({ projectId, text }) => store.findProjectSecrets(projectId, text),
    'secrets:upsert-project-credential': credential => store.upsertProjectCredential(credential),
    'secrets:send-project-credential': account => sendAccount(account, auth, store),
    'secrets:delete-project-credential': credential => store.deleteProjectCredential(credential),

    'secrets:set-site-sign-in': ({ projectId, signIn }) => store.setSiteSignIn(projectId, signIn),

    'secrets:get-provider-key': ({ provider }) => getProviderKey(store, provider),
    'secrets:set-provider-key': ({ provider, key }) => {
      if (provider === 'google') return store.setUserGeminiKey(key);
      if (isModelProvider(provider)) return store.setProviderKey(provider, key);
      throw new Error(`Unsupported provider: ${provider}`);
    },
    'secrets:has-provider-key': ({ provider }) => {
      if (provider === 'google') return store.hasUserGeminiKey();
      return isModelProvider(provider) && store.hasProviderKey(provider);
    },
    'secrets:clear-provider-key': async ({ provider }) => {
      if (provider === 'google') await store.clearUserGeminiKey();
      else if (isModelProvider(provider)) await store.clearProviderKey(provider);
    },

    'secrets:get-openai-base-url': () => store.getOpenaiBaseUrl(),
    'secrets:set-openai-base-url': ({ url }) => store.setOpenaiBaseUrl(url),
    'secrets:get-all-api-keys': () => getAllApiKeys(store),
  };
}

/** Google's has a place of its own: it is the user's Gemini key. */
async function getProviderKey(store: SecretsStore, provider: string): Promise<string | null> {
  if (provider === 'google') return store.getUserGeminiKey();
  return isModelProvider(provider) ? store.getProviderKey(provider) : null;
}

/** Only what is present, in the form that model calls carry. */
async function getAllApiKeys(store: SecretsStore): Promise<ApiKeyRecord> {
  const keys: ApiKeyRecord = {};
  for (const provider of MODEL_PROVIDERS) {
    const key = await getProviderKey(store, provider);
    if (key) keys[provider] = key;
  }
  const openaiBaseURL = keys.openai && (await store.getOpenaiBaseUrl());
  return { ...keys, ...(openaiBaseURL && { openaiBaseURL }) };
}
