import { MODEL_PROVIDERS, type ModelProvider } from '@zorvanta/shared-types';

export interface KeyProvider {
  id: ModelProvider;
  name: string;
  /** As it stands in buttons and labels. */
  shortName: string;
  /** How the provider's keys begin. */
  prefix: string;
  /** Another beginning, of a newer kind. */
  newerPrefix?: string;
  /** Servers of other makers, which speak the same language, have keys of any form. */
  anyForm?: boolean;
  /** Where users get a key. */
  source: { name: string; url: string };
  /** What is lost with the key. */
  removal: string;
}

const KEY_DETAILS: Record<ModelProvider, Omit<KeyProvider, 'id'>> = {
  google: {
    name: 'Google Gemini',
    shortName: 'Gemini',
    prefix: 'AIza',
    newerPrefix: 'AQ.',
    source: { name: 'Google AI Studio', url: 'https://aistudio.google.com/apikey' },
    removal:
      'This will remove your Gemini API key from this device. Gemini models will no longer be available.',
  },
  anthropic: {
    name: 'Anthropic (Claude)',
    shortName: 'Anthropic',
    prefix: 'sk-ant-',
    source: { name: 'the Claude Console', url: 'https://console.anthropic.com/settings/keys' },
    removal:
      'This will remove your Anthropic API key from this device. Claude models will no longer be available.',
  },
  openai: {
    name: 'OpenAI-compatible',
    shortName: 'OpenAI',
    prefix: 'sk-',
    anyForm: true,
    source: { name: 'the OpenAI platform', url: 'https://platform.openai.com/api-keys' },
    removal:
      'This will remove your OpenAI-compatible API key from this device. OpenAI-compatible models will no longer be available.',
  },
};

export const KEY_PROVIDERS: readonly KeyProvider[] = MODEL_PROVIDERS.map(id => ({ id, ...KEY_DETAILS[id] }));

/** What is wrong with the text, or nothing. */
export function refuseKey(provider: KeyProvider, key: string): string | undefined {
  const { shortName, prefix, newerPrefix = prefix, anyForm } = provider;
  if (anyForm || key.startsWith(prefix) || key.startsWith(newerPrefix)) return undefined;
  return `Invalid API key format. ${shortName} API keys start with "${prefix}".`;
}

export function refuseBaseUrl(url: string): string | undefined {
  if (!url || /^https?:$/.test(URL.parse(url)?.protocol ?? '')) return undefined;
  return 'This is no web address. It should look like https://example.com/v1.';
}
