// The one place where a model id and the user's keys become a model that can be called.
import {
  type ApiKeyRecord,
  downgradeUnusableByokModel,
  isModelProvider,
  type ModelProvider,
  parseModelId,
} from '@zorvanta/shared-types';
import { wrapLanguageModel } from 'ai';
import { createLoggingMiddleware } from './loggingMiddleware.ts';
import type { LanguageModel } from './modelClient.ts';

// Given to the clients, because they would take another address from the environment and send it the user's key.
const ANTHROPIC_URL = 'https://api.anthropic.com/v1';
const OPENAI_URL = 'https://api.openai.com/v1';

export interface ModelFactoryOptions {
  /** Carries the requests; the process's own `fetch` when absent. */
  fetch?: typeof globalThis.fetch;
}

export function createModel(
  modelId: string,
  apiKeys: ApiKeyRecord,
  options: ModelFactoryOptions = {},
): LanguageModel {
  const { provider, modelName } = parseModelId(downgradeUnusableByokModel(modelId, apiKeys));
  if (!isModelProvider(provider)) throw new Error(`Unsupported provider: ${provider}`);
  return wrapLanguageModel({
    model: {
      specificationVersion: 'v3',
      provider,
      modelId: modelName,
      supportedUrls: {},
      ...clientOf(provider, modelName, { requestedId: modelId, apiKeys, ...options }),
    },
    middleware: createLoggingMiddleware(),
  });
}

interface ClientNeeds extends ModelFactoryOptions {
  /** For messages: what the user chose. */
  requestedId: string;
  apiKeys: ApiKeyRecord;
}

type Client = Pick<LanguageModel, 'doGenerate' | 'doStream'>;

function clientOf(
  provider: ModelProvider,
  modelName: string,
  { requestedId, apiKeys, fetch }: ClientNeeds,
): Client {
  switch (provider) {
    case 'google': {
      const apiKey = required(apiKeys.google, `Google API key required for model: ${requestedId}`);
      return loadedWhenCalled(async () => {
        const { createGoogleGenerativeAI } = await import('@ai-sdk/google');
        return createGoogleGenerativeAI({ apiKey, fetch })(modelName);
      });
    }
    case 'anthropic': {
      const apiKey = required(apiKeys.anthropic, `Anthropic API key required for model: ${requestedId}`);
      return loadedWhenCalled(async () => {
        const { createAnthropic } = await import('@ai-sdk/anthropic');
        return createAnthropic({ apiKey, fetch, baseURL: ANTHROPIC_URL, headers: pageHeaders() })(modelName);
      });
    }
    case 'openai': {
      const apiKey = required(
        apiKeys.openai,
        `OpenAI API key required for model: ${requestedId} (set OPENAI_API_KEY)`,
      );
      return loadedWhenCalled(async () => {
        const { createOpenAI } = await import('@ai-sdk/openai');
        // Servers that imitate this service know its older interface only.
        return createOpenAI({ apiKey, fetch, baseURL: apiKeys.openaiBaseURL || OPENAI_URL }).chat(modelName);
      });
    }
  }
}

function required(key: string | undefined, failure: string): string {
  if (key) return key;
  throw new Error(failure);
}

/** Few users need more than one of the clients, and nobody needs one before the first call. */
function loadedWhenCalled(load: () => Promise<LanguageModel>): Client {
  return {
    doGenerate: async options => (await load()).doGenerate(options),
    doStream: async options => (await load()).doStream(options),
  };
}

/** Without it, Anthropic turns away every request that comes from a browser page. */
function pageHeaders(): Record<string, string> {
  return 'document' in globalThis ? { 'anthropic-dangerous-direct-browser-access': 'true' } : {};
}
