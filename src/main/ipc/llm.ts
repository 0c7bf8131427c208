import { setTimeout as pause } from 'node:timers/promises';
import type { LanguageModel, ModelCallAnswer } from '@zorvanta/engine-core';
import type { MemberHandlers } from '@zorvanta/shared/channels';
import type {
  GeminiRequest,
  ModelCallRequest,
  TextGenerationRequest,
  TextGenerationResult,
} from '@zorvanta/shared/records';
import { downgradeUnusableByokModel, parseModelId, providerDisplayName } from '@zorvanta/shared-types';
import type { MainDiagEvent } from '../diagnostics.ts';
import { wrapWithCache } from '../gemini/cachedModel.ts';
import type { GeminiClient } from '../gemini/client.ts';
import { hideKeys, withoutKeys } from '../hideKeys.ts';
import { modelFetch, OversizedAnswerError } from '../modelFetch.ts';
import { isLlmCacheEnabled, llmCacheDir, withLlmCache } from './llmCache.ts';
import { dumpFailedPayload, summarizeGeminiContents, summarizePayload } from './llmDiagnostics.ts';
import { ModelAddress } from './llmGate.ts';

export function createLlmHandlers(proxy: LanguageModelProxy): MemberHandlers<'llm'> {
  return {
    'llm:do-generate': (request, signal) => proxy.doGenerate(request, signal),
    'llm:generate-text': (request, signal) => proxy.generateText(request, signal),
    'llm:generate-content': (request, signal) => proxy.generateContent(request, signal),
  };
}

type ChosenModel = Pick<ModelCallRequest, 'modelId' | 'apiKeys'>;

const MAX_RETRIES = 5;
/** Agents that share a limit may each meet it several times. */
const MAX_LIMITS = 10;
/** A screen waits for the answer. */
const LONGEST_ASIDE_MS = 120_000;

/** In milliseconds. */
export const LLM_TIMES = {
  firstPause: 1000,
  longestPause: 15_000,
  /** Since the service began to fail: users wait for word of it. Each call has one more try all the same. */
  lastRetry: 32_000,
  /** A service that is silent for longer has lost the request, which would go on to keep others waiting. */
  longestAnswer: 10 * 60_000,
  /** A model on the user's own machine may really need that long. */
  longestOwnAnswer: 60 * 60_000,
};

export interface LanguageModelProxyOptions {
  gemini: GeminiClient;
  /** Receives what a developer may want to know about each call. */
  diagnose(event: MainDiagEvent): void;
  /** Hears when calls begin to wait for a provider's limit, and when none does any more. */
  announceWait?(isWaiting: boolean): void;
  times?: typeof LLM_TIMES;
}

/** Loads with the first call. */
const loadModels = () => import('@zorvanta/engine-core/llm');

/**
 * Calls the models for the page, which has the agents but neither a way to the providers nor the patience. The signal of
 * each call ends it when nobody waits for the answer any more.
 */
export class LanguageModelProxy {
  /** One that hangs holds up nobody but its own callers. */
  readonly #addresses = new Map<string, ModelAddress>();
  readonly #gemini: GeminiClient;
  readonly #diagnose: LanguageModelProxyOptions['diagnose'];
  readonly #announceWait: (isWaiting: boolean) => void;
  readonly #times: typeof LLM_TIMES;
  #waiting = 0;

  constructor({ gemini, diagnose, announceWait = () => {}, times = LLM_TIMES }: LanguageModelProxyOptions) {
    this.#gemini = gemini;
    this.#diagnose = diagnose;
    this.#announceWait = announceWait;
    this.#times = times;
  }

  async doGenerate(request: ModelCallRequest, signal?: AbortSignal): Promise<ModelCallAnswer> {
    const payload = summarizePayload(request);
    this.#log('info', `payload: ${payload.total}`);
    const { timeForAside } = await loadModels();
    const isAside = timeForAside(request.options) !== undefined;
    return this.#inSlot(request, { isAside, signal }, async address => {
      const model = await createCallableModel(request);
      const answer = await this.#generateWithRetries(model, request, address, signal);
      const { content, finishReason, usage, providerMetadata, warnings, response } = answer;
      // Without the request, which the page has just sent: its pictures would travel twice.
      return { content, finishReason, usage, providerMetadata, warnings, response };
    });
  }

  async generateText(request: TextGenerationRequest, signal?: AbortSignal): Promise<TextGenerationResult> {
    const { system, messages, tools, temperature = 0.2, maxOutputTokens = 8192, ...chosen } = request;
    const { asideWithin, generate } = await loadModels();
    return this.#inSlot(request, { isAside: true, signal }, async address => {
      const model = await createCallableModel(request);
      const answer = await generate({
        model: {
          specificationVersion: 'v3',
          provider: model.provider,
          modelId: model.modelId,
          supportedUrls: {},
          doGenerate: options => this.#generateWithRetries(model, { ...chosen, options }, address, signal),
          doStream: options => model.doStream(options),
        },
        system,
        messages,
        tools,
        temperature,
        maxOutputTokens,
        maxRetries: 0,
        providerOptions: asideWithin(LONGEST_ASIDE_MS),
      });
      const { text, toolCalls, usage, responseMessages } = answer;
      return { text, toolCalls, usage, responseMessages };
    });
  }

  generateContent(request: GeminiRequest, signal?: AbortSignal): Promise<unknown> {
    // Whatever its name looks like, this model is Google's.
    const chosen = { modelId: `google:${request.model}`, apiKeys: { google: request.apiKey } };
    return withLlmCache(request, () =>
      this.#inSlot(chosen, { isAside: true, signal }, () =>
        this.#gemini.generateContent(request, this.#limitOf(chosen, signal)),
      ),
    );
  }

  #inSlot<Answer>(
    chosen: ChosenModel,
    { isAside, signal }: { isAside: boolean; signal?: AbortSignal },
    work: (address: ModelAddress) => Promise<Answer>,
  ): Promise<Answer> {
    const name = addressOf(chosen);
    const address = this.#addresses.get(name) ?? new ModelAddress();
    this.#addresses.set(name, address);
    return (isAside ? address.asides : address.agents).withLlmSlot(async () => {
      try {
        return await work(address);
      } catch (error) {
        throw await inWords(error, chosen);
      }
    }, signal);
  }

  /** Ends one call when it takes too long or when nobody waits for it any more. */
  #limitOf({ modelId, apiKeys }: ChosenModel, signal: AbortSignal | undefined): AbortSignal {
    const isOwn = apiKeys.openaiBaseURL && parseModelId(modelId).provider === 'openai';
    const longest = isOwn ? this.#times.longestOwnAnswer : this.#times.longestAnswer;
    const tooLate = AbortSignal.timeout(longest);
    return signal ? AbortSignal.any([signal, tooLate]) : tooLate;
  }

  async #generateWithRetries(
    model: LanguageModel,
    request: ModelCallRequest,
    address: ModelAddress,
    signal?: AbortSignal,
  ): Promise<ModelCallAnswer> {
    const { LONGEST_LIMIT_MS, mayPass, timeForAside, waitAskedFor } = await loadModels();
    const { firstPause, longestPause, lastRetry } = this.#times;
    const patience = Math.min(lastRetry, timeForAside(request.options) ?? lastRetry);
    for (let retries = 0, limits = 0; ; retries++) {
      await this.#untilOpen(address, signal);
      const started = performance.now();
      try {
        const abortSignal = this.#limitOf(request, signal);
        const answer = await model.doGenerate({ ...request.options, abortSignal });
        address.outage.noteSuccess();
        return answer;
      } catch (error) {
        if (signal?.aborted) throw error;
        const failure = readFailure(error);
        const { statusCode } = failure;
        const words = hideKeys(failure.message, request.apiKeys);
        const askedFor = statusCode === 429 && mayPass(failure) ? waitAskedFor(failure) : undefined;
        if (askedFor !== undefined && askedFor <= LONGEST_LIMIT_MS && limits < MAX_LIMITS) {
          limits++;
          retries--;
          address.closeFor(Math.max(askedFor, firstPause));
          this.#log('warn', `The limit of the provider lasts ${askedFor}ms: ${words.slice(0, 80)}`);
          continue;
        }
        const delay = Math.min(firstPause * 2 ** retries, longestPause);
        const isFinal = !mayPass(failure) || askedFor !== undefined || retries === MAX_RETRIES;
        const isTooLate =
          !isFinal && address.outage.noteFailure(performance.now() - started) + delay > patience;
        if (isFinal || (isTooLate && retries > 0)) {
          const end = `FATAL ${statusCode} after ${retries} retries: ${words.slice(0, 120)}`;
          await this.#report(end, error, request);
          throw error;
        }
        const { llmActiveCount, llmQueue } = address.agents;
        const load = `active=${llmActiveCount},queued=${llmQueue.length}`;
        const retry = `Retry ${retries + 1}/${MAX_RETRIES} in ${delay}ms (${load})`;
        this.#log('warn', `${retry}: ${statusCode} ${words.slice(0, 80)}`);
        await pause(delay, undefined, { signal });
      }
    }
  }

  async #untilOpen(address: ModelAddress, signal?: AbortSignal): Promise<void> {
    if (address.isOpen) return;
    if (this.#waiting++ === 0) this.#announceWait(true);
    try {
      await address.untilOpen(signal);
    } finally {
      if (--this.#waiting === 0) this.#announceWait(false);
    }
  }

  async #report(failure: string, error: unknown, request: ModelCallRequest): Promise<void> {
    const { requestBodyValues } = readFailure(error);
    this.#log('error', failure, {
      geminiContents: summarizeGeminiContents(requestBodyValues),
      payloadSummary: summarizePayload(request).messages,
    });
    if (!requestBodyValues) return;
    try {
      const path = await dumpFailedPayload(requestBodyValues, request.apiKeys);
      console.log(`[llm:do-generate] Dumped failing payload to ${path}`);
      this.#log('info', `Dumped failing payload to ${path}`);
    } catch {
      // The provider's error matters more than a file for developers.
    }
  }

  #log(level: MainDiagEvent['level'], message: string, details?: object): void {
    this.#diagnose({ kind: 'log', sessionId: 'main', level, message: `[ipc:llm] ${message}`, ...details });
  }
}

/** Who answers the call: a provider, or the server that the user has entered in place of one. */
function addressOf({ modelId, apiKeys }: ChosenModel): string {
  const { provider } = parseModelId(downgradeUnusableByokModel(modelId, apiKeys));
  return (provider === 'openai' && URL.parse(apiKeys.openaiBaseURL ?? '')?.origin) || provider;
}

async function createCallableModel({ modelId, apiKeys }: ChosenModel): Promise<LanguageModel> {
  const { createModel } = await loadModels();
  try {
    const model = createModel(modelId, apiKeys, { fetch: modelFetch });
    return wrapWithCache(model, llmCacheDir(), isLlmCacheEnabled());
  } catch (error) {
    throw rewriteMissingKeyError(error, modelId);
  }
}

/** Tells the user where to add the key. */
function rewriteMissingKeyError(error: unknown, modelId: string): unknown {
  if (!readFailure(error).message.includes('API key required')) return error;
  const provider = providerDisplayName(parseModelId(modelId).provider);
  return new Error(`${provider} API key not configured — add it in Settings.`);
}

/** What the page gets to hear. It learns neither the keys nor the status, so what that means for the user is said here. */
async function inWords(error: unknown, { modelId, apiKeys }: ChosenModel): Promise<Error> {
  const oversized = causesOf(error).find(cause => cause instanceof OversizedAnswerError);
  if (oversized) return oversized;
  const failure = withoutKeys(error, apiKeys);
  const { explainModelFailure } = await loadModels();
  const called = downgradeUnusableByokModel(modelId, apiKeys);
  const words = explainModelFailure(failure.message, {
    modelId: called,
    statusCode: readFailure(error).statusCode,
    responseBody: readFailure(error).responseBody,
    ...(parseModelId(called).provider === 'openai' && { openaiBaseURL: apiKeys.openaiBaseURL }),
  });
  return words ? new Error(words) : failure;
}

interface CallFailure {
  message: string;
  statusCode?: number;
  isRetryable?: boolean;
  responseBody?: string;
  responseHeaders?: Record<string, string>;
  /** What the provider was sent. */
  requestBodyValues?: object;
}

const readFailure = (error: unknown): CallFailure =>
  error instanceof Error ? error : { message: String(error) };

/** The error itself, and what led to it. */
function causesOf(error: unknown): unknown[] {
  return error instanceof Error ? [error, ...causesOf(error.cause)] : [];
}
