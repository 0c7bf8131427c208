// The one place where a model id and the user's keys become a model that can be called.
import {
  type ApiKeyRecord,
  DEFAULT_OPENAI_COMPATIBLE_MODEL,
  downgradeUnusableByokModel,
  isModelProvider,
  MODEL_CATALOGUE,
  type ModelProvider,
  parseModelId,
} from '@zorvanta/shared-types';
import { wrapLanguageModel } from 'ai';
import { messageOf } from '../errors/errorText.ts';
import { keepingTime, timeForAside } from './asides.ts';
import {
  type CalledModel,
  fitRequest,
  learnFromRefusal,
  learnRoom,
  nameOf,
  withoutThoughts,
} from './fitRequest.ts';
import { learned } from './learned.ts';
import { createLoggingMiddleware } from './loggingMiddleware.ts';
import type { LanguageModel, ModelCallAnswer, ModelCallOptions } from './modelClient.ts';
import { askWhole, explainTerseFailure, type OwnServer, ownModel } from './ownServer.ts';
import { keepThoughts, withKeptThoughts } from './rereadThoughts.ts';
import { callLasting } from './successors.ts';

// Given to the clients, because they would take another address from the environment and send it the user's key.
const GOOGLE_URL = 'https://generativelanguage.googleapis.com/v1beta';
const ANTHROPIC_URL = 'https://api.anthropic.com/v1';
const OPENAI_URL = 'https://api.openai.com/v1';

export interface ModelFactoryOptions {
  /** Carries the requests; the process's own `fetch` when absent. */
  fetch?: typeof globalThis.fetch;
  /** Whether the model has ever answered this user. Those that the application itself offers count in any case. */
  hasAnswered?(modelId: string): Promise<boolean>;
}

export function createModel(
  modelId: string,
  apiKeys: ApiKeyRecord,
  options: ModelFactoryOptions = {},
): LanguageModel {
  const calledId = downgradeUnusableByokModel(modelId, apiKeys);
  const { provider, modelName } = parseModelId(calledId);
  if (!isModelProvider(provider)) throw new Error(`Unsupported provider: ${provider}`);
  const service = serviceOf(provider, { requestedId: modelId, modelName, apiKeys, ...options });
  const hasAnswered = async () => isOffered(calledId) || (await options.hasAnswered?.(calledId)) === true;
  const chosen = { provider, modelName, isOwnServer: false };
  const model = wrapLanguageModel({
    model: {
      specificationVersion: 'v3',
      provider,
      modelId: modelName,
      supportedUrls: {},
      doGenerate: request =>
        service.ownServer
          ? callOwnServer(service, service.ownServer, request)
          : callProvider(service, chosen, request, hasAnswered),
      doStream: async request => (await service.open(modelName)).doStream(request),
    },
    middleware: createLoggingMiddleware(),
  });
  return keepingTime(model);
}

const isOpenai = (baseURL: string | undefined): boolean =>
  !baseURL || URL.parse(baseURL)?.host === URL.parse(OPENAI_URL)?.host;

const isOffered = (modelId: string): boolean =>
  modelId === DEFAULT_OPENAI_COMPATIBLE_MODEL || MODEL_CATALOGUE.some(({ id }) => id === modelId);

// ---- One call

async function callModel(
  service: Service,
  called: CalledModel,
  options: ModelCallOptions,
): Promise<ModelCallAnswer> {
  const client = await service.open(called.modelName);
  for (let given = options; ; ) {
    try {
      const answer = await client.doGenerate(fitRequest(given, called));
      learnRoom(answer, called);
      return answer;
    } catch (error) {
      const refusal = called.isOwnServer ? explainTerseFailure(error) : error;
      if (learnFromRefusal(refusal, called)) continue;
      // With the key of another account, or after a change of the model, nobody can open them any more.
      const isSealed = /encrypted.content|signature|bound to a different/i.test(messageOf(refusal));
      if (!isSealed || given !== options) throw refusal;
      given = withoutThoughts(options);
    }
  }
}

function callProvider(
  service: Service,
  chosen: CalledModel,
  options: ModelCallOptions,
  hasAnswered: () => Promise<boolean>,
): Promise<ModelCallAnswer> {
  const limited = endingWithin(options, timeForAside(options));
  const call = (modelName: string) => callModel(service, { ...chosen, modelName }, limited);
  return callLasting(chosen.modelName, { call, hasAnswered, listModels: service.listModels });
}

/** A machine at home thinks of one thing at a time, and the long answers of agents come first. */
const OWN_SERVER_PATIENCE = 10;
const ANSWERS_BEFORE = 3;

function callOwnServer(
  service: Service,
  server: OwnServer,
  options: ModelCallOptions,
): Promise<ModelCallAnswer> {
  const called = { provider: 'openai', modelName: server.modelName, isOwnServer: true } as const;
  const model = ownModel(server);
  const time = timeForAside(options);
  const { answeredInMs = Number.POSITIVE_INFINITY } = model;
  const patience = time && Math.min(time * OWN_SERVER_PATIENCE, time + ANSWERS_BEFORE * answeredInMs);
  return askWhole(options, server, async given => {
    const started = performance.now();
    const answer = await callModel(service, called, endingWithin(given, patience));
    if (!time) model.answeredInMs = performance.now() - started;
    keepThoughts(answer);
    return answer;
  });
}

function endingWithin(options: ModelCallOptions, milliseconds: number | undefined): ModelCallOptions {
  if (!milliseconds) return options;
  const signals = [options.abortSignal, AbortSignal.timeout(Math.round(milliseconds))];
  return { ...options, abortSignal: AbortSignal.any(signals.filter(signal => signal !== undefined)) };
}

// ---- The providers

interface Service {
  /** Set for one that imitates OpenAI. */
  ownServer?: OwnServer;
  /** Few users need more than one of the clients, and nobody needs one before the first call. */
  open(modelName: string): Promise<Pick<LanguageModel, 'doGenerate' | 'doStream'>>;
  listModels(): Promise<string[]>;
}

interface ServiceNeeds extends ModelFactoryOptions {
  /** For messages: what the user chose. */
  requestedId: string;
  modelName: string;
  apiKeys: ApiKeyRecord;
}

function serviceOf(provider: ModelProvider, needs: ServiceNeeds): Service {
  const { requestedId, modelName, apiKeys, fetch } = needs;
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
      const { openaiBaseURL } = apiKeys;
      return openaiBaseURL && !isOpenai(openaiBaseURL)
        ? atOwnServer({ baseURL: openaiBaseURL, modelName, fetch: fetch ?? globalThis.fetch }, apiKey)
        : {
            async open(name) {
              const { createOpenAI } = await import('@ai-sdk/openai');
              const client = createOpenAI({ apiKey, fetch, baseURL: OPENAI_URL });
              return atEitherInterface(client.chat(name), client.responses(name));
            },
            listModels: () => list(`${OPENAI_URL}/models`, { authorization: `Bearer ${apiKey}` }),
          };
    }
  }
}

/** Servers that imitate OpenAI know its older interface only. */
function atOwnServer(ownServer: OwnServer, apiKey: string): Service {
  const { baseURL, fetch } = ownServer;
  return {
    ownServer,
    async open(modelName) {
      const { createOpenAI } = await import('@ai-sdk/openai');
      const isRereading = () => learned.rereading.has(nameOf({ provider: 'openai', modelName }));
      return createOpenAI({
        apiKey,
        baseURL,
        fetch: (input, init) => fetch(input, isRereading() ? withKeptThoughts(init) : init),
      }).chat(modelName);
    },
    listModels: async () => [],
  };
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
      // Else this interface takes every optional argument for a required one, and its models make something up.
      tools: options.tools?.map(tool => (tool.type === 'function' ? { strict: false, ...tool } : tool)),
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
