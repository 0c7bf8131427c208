// The one place where a model id and the user's keys become a model that can be called.
import {
  type ApiKeyRecord,
  downgradeUnusableByokModel,
  isModelProvider,
  type ModelProvider,
  parseModelId,
} from '@zorvanta/shared-types';
import { wrapLanguageModel } from 'ai';
import { messageOf } from '../errors/errorText.ts';
import { keepingTime, timeForAside } from './asides.ts';
import { type CalledModel, fitRequest, learnPlainness, withoutThoughts } from './fitRequest.ts';
import { learned } from './learned.ts';
import { createLoggingMiddleware } from './loggingMiddleware.ts';
import type { LanguageModel, ModelCallAnswer, ModelCallOptions } from './modelClient.ts';
import { explainTerseFailure, refuseHalfRead } from './ownServer.ts';
import { callLasting } from './successors.ts';

// Given to the clients, because they would take another address from the environment and send it the user's key.
const GOOGLE_URL = 'https://generativelanguage.googleapis.com/v1beta';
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
  const service = serviceOf(provider, { requestedId: modelId, apiKeys, ...options });
  const isOwnServer = provider === 'openai' && !isOpenai(apiKeys.openaiBaseURL);
  const model = wrapLanguageModel({
    model: {
      specificationVersion: 'v3',
      provider,
      modelId: modelName,
      supportedUrls: {},
      doGenerate: request => callService(service, { provider, modelName, isOwnServer }, request),
      doStream: async request => (await service.open(modelName)).doStream(request),
    },
    middleware: createLoggingMiddleware(),
  });
  return keepingTime(model);
}

const isOpenai = (baseURL: string | undefined): boolean =>
  !baseURL || URL.parse(baseURL)?.host === URL.parse(OPENAI_URL)?.host;

// ---- One call

async function callService(
  service: Service,
  called: CalledModel,
  options: ModelCallOptions,
): Promise<ModelCallAnswer> {
  const { abortSignal } = options;
  const time = timeForAside(options);
  // A machine at home thinks of one thing at a time, and the long answer of an agent comes first.
  const limit = time && AbortSignal.timeout(called.isOwnServer ? time * OWN_SERVER_PATIENCE : time);
  const signals = [abortSignal, limit].filter(signal => signal instanceof AbortSignal);
  const call = async (modelName: string) => {
    const named = { ...called, modelName };
    const client = await service.open(modelName);
    const ask = async (given: ModelCallOptions) => {
      try {
        return await client.doGenerate({
          ...fitRequest(given, named),
          abortSignal: AbortSignal.any(signals),
        });
      } catch (error) {
        throw called.isOwnServer ? explainTerseFailure(error) : error;
      }
    };
    try {
      return await ask(options);
    } catch (error) {
      if (learnPlainness(error, named)) return ask(options);
      // With the key of another account, or after a change of the model, nobody can open them any more.
      if (!/encrypted.content|signature/i.test(messageOf(error))) throw error;
      return ask(withoutThoughts(options));
    }
  };
  if (!called.isOwnServer) return callLasting(called.modelName, service.listModels, call);
  return refuseHalfRead(options, await call(called.modelName));
}

const OWN_SERVER_PATIENCE = 10;

// ---- The providers

interface Service {
  /** Few users need more than one of the clients, and nobody needs one before the first call. */
  open(modelName: string): Promise<Pick<LanguageModel, 'doGenerate' | 'doStream'>>;
  listModels(): Promise<string[]>;
}

interface ServiceNeeds extends ModelFactoryOptions {
  /** For messages: what the user chose. */
  requestedId: string;
  apiKeys: ApiKeyRecord;
}

function serviceOf(provider: ModelProvider, { requestedId, apiKeys, fetch }: ServiceNeeds): Service {
  const list = async (url: string, headers: Record<string, string>) => {
    const response = await (fetch ?? globalThis.fetch)(url, { headers });
    const { data = [], models = [] }: ModelList = await response.json();
    return [...data.map(({ id }) => id), ...models.map(({ name }) => name.replace('models/', ''))];
  };
  switch (provider) {
    case 'google': {
      const apiKey = required(apiKeys.google, `Google API key required for model: ${requestedId}`);
      return {
        async open(modelName) {
          const { createGoogleGenerativeAI } = await import('@ai-sdk/google');
          return createGoogleGenerativeAI({ apiKey, fetch, baseURL: GOOGLE_URL })(modelName);
        },
        listModels: () => list(`${GOOGLE_URL}/models?pageSize=1000`, { 'x-goog-api-key': apiKey }),
      };
    }
    case 'anthropic': {
      const apiKey = required(apiKeys.anthropic, `Anthropic API key required for model: ${requestedId}`);
      const headers = pageHeaders();
      return {
        async open(modelName) {
          const { createAnthropic } = await import('@ai-sdk/anthropic');
          return createAnthropic({ apiKey, fetch, baseURL: ANTHROPIC_URL, headers })(modelName);
        },
        listModels: () =>
          list(`${ANTHROPIC_URL}/models?limit=1000`, {
            ...headers,
            'x-api-key': apiKey,
            'anthropic-version': '2023-06-01',
          }),
      };
    }
    case 'openai': {
      const apiKey = required(
        apiKeys.openai,
        `OpenAI API key required for model: ${requestedId} (set OPENAI_API_KEY)`,
      );
      const baseURL = apiKeys.openaiBaseURL || OPENAI_URL;
      return {
        async open(modelName) {
          const { createOpenAI } = await import('@ai-sdk/openai');
          const client = createOpenAI({ apiKey, fetch, baseURL });
          const chat = client.chat(modelName);
          // Servers that imitate this service know its older interface only.
          return isOpenai(baseURL) ? atEitherInterface(chat, client.responses(modelName)) : chat;
        },
        listModels: () => list(`${baseURL}/models`, { authorization: `Bearer ${apiKey}` }),
      };
    }
  }
}

interface ModelList {
  data?: { id: string }[];
  models?: { name: string }[];
}

function required(key: string | undefined, failure: string): string {
  if (key) return key;
  throw new Error(failure);
}

/** Without it, Anthropic turns away every request that comes from a browser page. */
function pageHeaders(): Record<string, string> {
  return 'document' in globalThis ? { 'anthropic-dangerous-direct-browser-access': 'true' } : {};
}

// ---- OpenAI's two interfaces

function atEitherInterface(
  older: LanguageModel,
  newer: LanguageModel,
): Pick<LanguageModel, 'doGenerate' | 'doStream'> {
  const askNewer = (options: ModelCallOptions) => {
    const { openai, ...others } = options.providerOptions ?? {};
    // The conversation stands on the user's machine: the service need not keep it, and gives thoughts back sealed.
    return newer.doGenerate({
      ...options,
      providerOptions: { ...others, openai: { ...openai, store: false } },
    });
  };
  return {
    async doGenerate(options) {
      if (learned.newerOnly.has(older.modelId)) return askNewer(options);
      try {
        return await older.doGenerate(options);
      } catch (error) {
        if (!/v1\/responses|responses api/i.test(messageOf(error))) throw error;
        learned.newerOnly.add(older.modelId);
        return askNewer(options);
      }
    },
    doStream: options => older.doStream(options),
  };
}
