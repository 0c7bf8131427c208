import { DEFAULT_MODEL, parseModelId } from './basics.ts';

export type ModelProvider = 'google' | 'anthropic' | 'openai';

const PROVIDER_NAMES: Record<ModelProvider, string> = {
  google: 'Google',
  anthropic: 'Anthropic',
  openai: 'OpenAI',
};
export const MODEL_PROVIDERS = Object.keys(PROVIDER_NAMES) as readonly ModelProvider[];

const isModelProvider = (provider: string): provider is ModelProvider =>
  Object.hasOwn(PROVIDER_NAMES, provider);

export const providerDisplayName = (provider: string): string =>
  isModelProvider(provider) ? PROVIDER_NAMES[provider] : provider;

export interface SelectableModel {
  id: string;
  provider: ModelProvider;
  label: string;
}

/** In the order in which users see them; the first one is the default. */
export const MODEL_CATALOGUE: readonly SelectableModel[] = [
  { id: DEFAULT_MODEL, provider: 'google', label: 'Gemini 3 Flash' },
  { id: 'anthropic:claude-sonnet-4-6', provider: 'anthropic', label: 'Claude Sonnet 4.6' },
];

export const DEFAULT_OPENAI_COMPATIBLE_MODEL = 'openai:gpt-5.4';

/**
 * The model that answers in place of one whose key is missing, so that any key is enough to begin with. Without a key for
 * any model it is the same one, whose provider then says what is missing.
 */
export function downgradeUnusableByokModel(
  modelId: string,
  apiKeys: { [provider in ModelProvider]?: unknown },
): string {
  const hasKey = (id: string) => {
    const { provider } = parseModelId(id);
    return isModelProvider(provider) && Boolean(apiKeys[provider]);
  };
  if (hasKey(modelId) || !isModelProvider(parseModelId(modelId).provider)) return modelId;
  const others = [...MODEL_CATALOGUE.map(({ id }) => id), DEFAULT_OPENAI_COMPATIBLE_MODEL];
  return others.find(hasKey) ?? modelId;
}
