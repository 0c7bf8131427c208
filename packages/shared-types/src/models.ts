import { DEFAULT_MODEL, parseModelId } from './basics.ts';

export type ModelProvider = 'google' | 'anthropic' | 'openai';

interface Provider {
  name: string;
  /** Those that users choose from. They name the others themselves. */
  models: readonly { id: string; label: string }[];
}

/** In the order in which users see them and their models; the first model is the default. */
const PROVIDERS: Record<ModelProvider, Provider> = {
  google: {
    name: 'Google',
    models: [
      { id: DEFAULT_MODEL, label: 'Gemini Flash' },
      { id: 'google:gemini-pro-latest', label: 'Gemini Pro' },
    ],
  },
  anthropic: {
    name: 'Anthropic',
    models: [{ id: 'anthropic:claude-sonnet-4-6', label: 'Claude Sonnet 4.6' }],
  },
  openai: { name: 'OpenAI', models: [] },
};
export const MODEL_PROVIDERS = Object.keys(PROVIDERS) as readonly ModelProvider[];

export const isModelProvider = (provider: string): provider is ModelProvider =>
  Object.hasOwn(PROVIDERS, provider);

export const providerDisplayName = (provider: string): string =>
  isModelProvider(provider) ? PROVIDERS[provider].name : provider;

export interface SelectableModel {
  id: string;
  provider: ModelProvider;
  label: string;
}

export const MODEL_CATALOGUE: readonly SelectableModel[] = MODEL_PROVIDERS.flatMap(provider =>
  PROVIDERS[provider].models.map(model => ({ ...model, provider })),
);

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
