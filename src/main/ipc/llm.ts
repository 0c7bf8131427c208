import { setTimeout as pause } from 'node:timers/promises';
import type { LanguageModel, ModelCallAnswer } from '@zorvanta/engine-core';
import type { MemberHandlers } from '@zorvanta/shared/channels';
import type {
  GeminiRequest,
  ModelCallRequest,
  ModelWait,
  TextGenerationRequest,
  TextGenerationResult,
} from '@zorvanta/shared/records';
import {
  downgradeUnusableByokModel,
  isModelProvider,
  parseModelId,
  providerDisplayName,
} from '@zorvanta/shared-types';
import type { MainDiagEvent } from '../diagnostics.ts';
import { wrapWithCache } from '../gemini/cachedModel.ts';
import type { GeminiClient } from '../gemini/client.ts';
import { hideKeys, withoutKeys } from '../hideKeys.ts';
import { modelFetch, OversizedAnswerError, proxyHost } from '../modelFetch.ts';
import { isLlmCacheEnabled, llmCacheDir, withLlmCache } from './llmCache.ts';
import { dumpFailedPayload, summarizeGeminiContents, summarizePayload } from './llmDiagnostics.ts';
import { ModelAddress } from './llmGate.ts';
import { ModelWaits } from './modelWaits.ts';
import type { ProvenModels } from './provenModels.ts';

export function createLlmHandlers(proxy: LanguageModelProxy): MemberHandlers<'llm'> {
  return {
    'llm:do-generate': (request, signal) => proxy.doGenerate(request, signal),
    'llm:generate-text': (request, signal) => proxy.generateText(request, signal),
    'llm:generate-content': (request, signal) => proxy.generateContent(request, signal),
  };
}

type ChosenModel = Pick<ModelCallRequest, 'modelId' | 'apiKeys'>;

/** How often one call has been tried. */
interface Tries {
  count: number;
  /** How often the failure may have lain in the request. */
  doubts: number;
  /** When the first of them failed. */
  failedAt?: number;
  patience: number;
  /** The service was silent for too long. */
  hasLostOne?: boolean;
}

/** For a failure that may lie in the request, however often it is sent. */
const MAX_RETRIES = 5;
/** The status of an answer that was none: half of one, or the page of a network that wants its users to sign in. */
const UNREADABLE = 200;
/** A screen waits for the answer. */
const LONGEST_ASIDE_MS = 120_000;

/** In milliseconds. */
export const LLM_TIMES = {
  firstPause: 1000,
  longestPause: 15_000,
  /** While a service is away, agents wait for it: all that they have done so far would be lost with the call. */
  longestOutage: 10 * 60_000,
  /** A service that is silent for longer has lost the request, and gets it again. The next time it may really think. */
  longestAnswer: 3 * 60_000,
  /** A model on the user's own machine may need that long. */
  longestOwnAnswer: 60 * 60_000,
  /** Then the user hears what is waited for. */
  slowAnswer: 30_000,
};

export interface LanguageModelProxyOptions {
  gemini: GeminiClient;
  /** Receives what a developer may want to know about each call. */
  diagnose(event: MainDiagEvent): void;
  /** Remembers which models there have been. */
  proven?: ProvenModels;
  /** Hears what calls wait for, and when they wait no longer. */
  announceWait?(wait: ModelWait | undefined): void;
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
  readonly #proven: ProvenModels | undefined;
  readonly #waits: ModelWaits;
  readonly #times: typeof LLM_TIMES;

  constructor(options: LanguageModelProxyOptions) {
    const { gemini, diagnose, proven, announceWait = () => {}, times = LLM_TIMES } = options;
    this.#gemini = gemini;
    this.#diagnose = diagnose;
    this.#proven = proven;
    this.#waits = new ModelWaits(announceWait);
    this.#times = times;
  }

  async doGenerate(request: ModelCallRequest, signal?: AbortSignal): Promise<ModelCallAnswer> {
    const payload = summarizePayload(request);
    this.#log('info', `payload: ${payload.total}`);
    const { timeForAside } = await loadModels();
    const isAside = timeForAside(request.options) !== undefined;
    return this.#inSlot(request, { isAside, signal }, async address => {
      const model = await createCallableModel(request, this.#proven);
      const answer = await this.#generateWithRetries(model, request, address, { signal });
      const { content, finishReason, usage, providerMetadata, warnings, response } = answer;
      // Without the request, which the page has just sent: its pictures would travel twice.
      return { content, finishReason, usage, providerMetadata, warnings, response };
    });
  }

  async generateText(request: TextGenerationRequest, signal?: AbortSignal): Promise<TextGenerationResult> {
    const { system, messages, tools, temperature = 0.2, maxOutputTokens = 8192, ...chosen } = request;
    const { asideWithin, generate } = await loadModels();
    return this.#inSlot(request, { isAside: true, signal }, async address => {
      const model = await createCallableModel(request, this.#proven);
      const answer = await generate({
        model: {
          specificationVersion: 'v3',
          provider: model.provider,
          modelId: model.modelId,
          supportedUrls: {},
          doGenerate: options => {
            const limits = { signal, patience: LONGEST_ASIDE_MS };
            return this.#generateWithRetries(model, { ...chosen, options }, address, limits);
          },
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

  /** Nobody loses an answer because its service is away for some minutes. */
  async #generateWithRetries(
    model: LanguageModel,
    request: ModelCallRequest,
    address: ModelAddress,
    { signal, patience = this.#times.longestOutage }: { signal?: AbortSignal; patience?: number },
  ): Promise<ModelCallAnswer> {
    const { describeWait } = await loadModels();
    const tries: Tries = { count: 0, doubts: 0, patience };
    let wait: ModelWait | undefined;
    try {
      for (;;) {
        await address.untilOpen(signal);
        try {
          const answer = await this.#askOnce(model, request, tries, signal);
          address.noteAnswer();
          this.#proven?.note(factsOf(request).modelId);
          return answer;
        } catch (error) {
          if (signal?.aborted) throw error;
          const failure = readFailure(error);
          const words = hideKeys(failure.message, request.apiKeys);
          const delay = await this.#pauseAfter(failure, request, tries, address);
          if (delay === undefined) {
            const end = `FATAL ${failure.statusCode} after ${tries.count} retries: ${words.slice(0, 120)}`;
            await this.#report(end, error, request);
            throw error;
          }
          tries.count++;
          const { llmActiveCount, llmQueue } = address.agents;
          const load = `active=${llmActiveCount},queued=${llmQueue.length}`;
          const retry = `Retry ${tries.count} in ${delay}ms (${load})`;
          this.#log('warn', `${retry}: ${failure.statusCode} ${words.slice(0, 80)}`);
          const before = wait;
          wait = { text: describeWait(words, factsOf(request, failure)), isStandstill: true };
          this.#waits.begin(wait);
          this.#waits.end(before);
          await pause(delay, undefined, { signal });
        }
      }
    } finally {
      this.#waits.end(wait);
    }
  }

  async #askOnce(
    model: LanguageModel,
    request: ModelCallRequest,
    { hasLostOne }: Tries,
    signal: AbortSignal | undefined,
  ): Promise<ModelCallAnswer> {
    const { describeWait } = await loadModels();
    const wait = { text: describeWait(undefined, factsOf(request)), isStandstill: false };
    const timer = setTimeout(() => this.#waits.begin(wait), this.#times.slowAnswer);
    try {
      const abortSignal = this.#limitOf(request, signal, hasLostOne ? 2 : 1);
      return await model.doGenerate({ ...request.options, abortSignal });
    } finally {
      clearTimeout(timer);
      this.#waits.end(wait);
    }
  }

  /** Ends one try when it takes too long or when nobody waits for it any more. */
  #limitOf(chosen: ChosenModel, signal: AbortSignal | undefined, times = 1): AbortSignal {
    const { longestAnswer, longestOwnAnswer } = this.#times;
    const tooLate = AbortSignal.timeout(isOwnServer(chosen) ? longestOwnAnswer : longestAnswer * times);
    return signal ? AbortSignal.any([signal, tooLate]) : tooLate;
  }

  /** Until the next try; nothing when none can help any more. */
  async #pauseAfter(
    failure: CallFailure,
    request: ModelCallRequest,
    tries: Tries,
    address: ModelAddress,
  ): Promise<number | undefined> {
    const { isAway, mayPass, timeForAside, waitAskedFor } = await loadModels();
    const { statusCode = 0 } = failure;
    const isAside = timeForAside(request.options) !== undefined;
    const isLost = failure.name === 'TimeoutError' && !isAside;
    if (oversizedIn(failure) || !(isLost || mayPass(failure) || statusCode === UNREADABLE)) return undefined;
    tries.hasLostOne ||= isLost;
    const awaySince = address.noteFailure();
    const now = performance.now();
    tries.failedAt ??= now;
    // Where others are answered meanwhile, it may be the request that the service cannot digest.
    const isAlone = awaySince > tries.failedAt || isOwnServer(request);
    if (isAlone && !isLost && !isAway(failure)) tries.doubts++;
    if (tries.doubts > MAX_RETRIES) return undefined;

    const { firstPause, longestPause } = this.#times;
    const askedFor = statusCode === 429 ? waitAskedFor(failure) : undefined;
    const delay = Math.max(firstPause, askedFor ?? Math.min(firstPause * 2 ** tries.count, longestPause));
    // Agents do without an answer to a small question, and there may be many of those in a row.
    const waitedMs = now - (isAside ? awaySince : tries.failedAt);
    if (waitedMs + delay > tries.patience) return undefined;
    if (askedFor !== undefined) address.closeFor(delay);
    return delay;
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

const isOwnServer = (chosen: ChosenModel): boolean => !isModelProvider(addressOf(chosen));

async function createCallableModel(
  { modelId, apiKeys }: ChosenModel,
  proven: ProvenModels | undefined,
): Promise<LanguageModel> {
  const { createModel } = await loadModels();
  try {
    const hasAnswered = async (id: string) => proven?.has(id) ?? false;
    const model = createModel(modelId, apiKeys, { fetch: modelFetch, hasAnswered });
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
  const oversized = oversizedIn(error);
  if (oversized) return oversized;
  const failure = withoutKeys(error, apiKeys);
  const { explainModelFailure } = await loadModels();
  const words = explainModelFailure(failure.message, factsOf({ modelId, apiKeys }, readFailure(error)));
  return words ? new Error(words) : failure;
}

/** What the user's words for a call are made of. */
function factsOf({ modelId, apiKeys }: ChosenModel, { statusCode, responseBody }: Partial<CallFailure> = {}) {
  const called = downgradeUnusableByokModel(modelId, apiKeys);
  const isOpenai = parseModelId(called).provider === 'openai';
  return {
    modelId: called,
    statusCode,
    responseBody,
    proxy: proxyHost(),
    ...(isOpenai && { openaiBaseURL: apiKeys.openaiBaseURL }),
  };
}

interface CallFailure {
  name?: string;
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

const oversizedIn = (error: unknown): OversizedAnswerError | undefined =>
  causesOf(error).find(cause => cause instanceof OversizedAnswerError);

/** The error itself, and what led to it. */
function causesOf(error: unknown): unknown[] {
  return error instanceof Error ? [error, ...causesOf(error.cause)] : [];
}
