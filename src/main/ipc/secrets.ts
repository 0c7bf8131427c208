import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { ApiKeyRecord } from '@zorvanta/shared-types';
import type { SecretsStore } from '../secretsStore.ts';

/** Whose keys are stored by name. Google's has a place of its own: it is the user's Gemini key. */
const SUPPORTED_PROVIDER_KEYS: ReadonlySet<string> = new Set(['google', 'anthropic', 'openai']);

export function createSecretsHandlers(store: SecretsStore): MemberHandlers<'secrets'> {
  return {
    'secrets:has-gemini-key': () => store.hasGeminiKey(),
    'secrets:get-user-gemini-key': () => store.getUserGeminiKey(),
    'secrets:set-user-gemini-key': ({ key }) => store.setUserGeminiKey(key),
    'secrets:clear-user-gemini-key': () => store.clearUserGeminiKey(),

    'secrets:set-managed-gemini-key': ({ key }) => store.setManagedGeminiKey(key),
    'secrets:get-managed-gemini-key': () => store.getManagedGeminiKey(),
    'secrets:clear-managed-gemini-key': () => store.clearManagedGeminiKey(),

    'secrets:clear-all': () => store.clearAllSecrets(),

    'secrets:list-project-credentials': ({ projectId }) => store.listProjectCredentials(projectId),
    'secrets:upsert-project-credential': credential => store.upsertProjectCredential(credential),
    'secrets:delete-project-credential': credential => store.deleteProjectCredential(credential),

    'secrets:set-site-sign-in': ({ projectId, signIn }) => store.setSiteSignIn(projectId, signIn),

    'secrets:get-provider-key': ({ provider }) => {
      if (provider === 'google') return store.getUserGeminiKey();
      return SUPPORTED_PROVIDER_KEYS.has(provider) ? store.getProviderKey(provider) : null;
    },
    'secrets:set-provider-key': ({ provider, key }) => {
      if (provider === 'google') return store.setUserGeminiKey(key);
      if (SUPPORTED_PROVIDER_KEYS.has(provider)) return store.setProviderKey(provider, key);
      throw new Error(`Unsupported provider: ${provider}`);
    },
    'secrets:has-provider-key': ({ provider }) => {
      if (provider === 'google') return store.hasUserGeminiKey();
      return SUPPORTED_PROVIDER_KEYS.has(provider) && store.hasProviderKey(provider);
    },
    'secrets:clear-provider-key': async ({ provider }) => {
      if (provider === 'google') await store.clearUserGeminiKey();
      else if (SUPPORTED_PROVIDER_KEYS.has(provider)) await store.clearProviderKey(provider);
    },

    'secrets:get-openai-base-url': () => store.getOpenaiBaseUrl(),
    'secrets:set-openai-base-url': ({ url }) => store.setOpenaiBaseUrl(url),
    'secrets:get-all-api-keys': () => getAllApiKeys(store),
  };
}

/** Only what is present, in the form that model calls carry. */
async function getAllApiKeys(store: SecretsStore): Promise<ApiKeyRecord> {
  const google = await store.getUserGeminiKey();
  const anthropic = await store.getProviderKey('anthropic');
  const openai = await store.getProviderKey('openai');
  const openaiBaseURL = openai && (await store.getOpenaiBaseUrl());
  return {
    ...(google && { google }),
    ...(anthropic && { anthropic }),
    ...(openai && { openai }),
    ...(openaiBaseURL && { openaiBaseURL }),
  };
}
