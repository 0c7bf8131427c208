import type { DesktopAPI } from '@zorvanta/shared/channels';
import { type ApiKeyRecord, MODEL_PROVIDERS, type ModelProvider } from '@zorvanta/shared-types';

/** Where the user's own keys lie. */
export type KeyStore = Pick<
  DesktopAPI['secrets'],
  | 'hasProviderKey'
  | 'getProviderKey'
  | 'setProviderKey'
  | 'clearProviderKey'
  | 'getAllApiKeys'
  | 'getOpenaiBaseUrl'
  | 'setOpenaiBaseUrl'
>;

/** Null for those that cannot be called from a page. */
const NAMES: Partial<Record<string, string | null>> = {
  google: 'zorvanta:gemini-key',
  anthropic: 'zorvanta:anthropic-key',
  openai: null,
} satisfies Record<ModelProvider, string | null>;

/** For an ordinary browser, where no host keeps secrets. */
export const webKeys: KeyStore = {
  hasProviderKey: async provider => Boolean(read(provider)),
  getProviderKey: async provider => read(provider),
  async setProviderKey(provider, key) {
    const name = NAMES[provider];
    if (name) localStorage.setItem(name, key);
  },
  async clearProviderKey(provider) {
    const name = NAMES[provider];
    if (name) localStorage.removeItem(name);
  },
  async getAllApiKeys() {
    const keys = MODEL_PROVIDERS.map(provider => [provider, read(provider)]);
    return Object.fromEntries(keys.filter(([, key]) => key)) as ApiKeyRecord;
  },
  getOpenaiBaseUrl: async () => null,
  setOpenaiBaseUrl: async () => {},
};

function read(provider: string): string | null {
  const name = NAMES[provider];
  try {
    return name ? localStorage.getItem(name) : null;
  } catch {
    // Blocked by the browser's settings.
    return null;
  }
}
