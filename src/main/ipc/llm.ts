import { setTimeout as pause } from 'node:timers/promises';
import type { LanguageModel, ModelCallAnswer } from '@zorvanta/engine-core';
import type { MemberHandlers } from '@zorvanta/shared/channels';
import type {
  GeminiRequest,
  ModelCallRequest,
  TextGenerationRequest,
  TextGenerationResult,
} from '@zorvanta/shared/records';
import {
  type ApiKeyRecord,
  downgradeUnusableByokModel,
  parseModelId,
  providerDisplayName,
} from '@zorvanta/shared-types';
import type { MainDiagEvent } from '../diagnostics.ts';
import { wrapWithCache } from '../gemini/cachedModel.ts';
import type { GeminiClient } from '../gemini/client.ts';
import { hideKeys, withoutKeys } from '../hideKeys.ts';
import { patientFetch } from '../network.ts';
import { isLlmCacheEnabled, llmCacheDir, withLlmCache } from './llmCache.ts';
import { dumpFailedPayload, summarizeGeminiContents, summarizePayload } from './llmDiagnostics.ts';
import { LlmGate } from './llmGate.ts';

export function createLlmHandlers(proxy: LanguageModelProxy): MemberHandlers<'llm'> {
  return {
    'llm:do-generate': (request, signal) => proxy.doGenerate(request, signal),
    'llm:generate-text': (request, signal) => proxy.generateText(request, signal),
    'llm:generate-content': (request, signal) => proxy.generateContent(request, signal),
  };
}

type ChosenModel = Pick<ModelCallRequest, 'modelId' | 'apiKeys'>;

const MAX_RETRIES = 5;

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
  times?: typeof LLM_TIMES;
}

/**
 * Calls the models for the page, which has the agents but neither a way to the providers nor the patience. The signal of
 * each call ends it when nobody waits for the answer any more.
 */
export class LanguageModelProxy {
  /** By provider: one that hangs holds up nobody but its own callers. */
  readonly #gates = new Map<string, LlmGate>();
  readonly #gemini: GeminiClient;
  readonly #diagnose: LanguageModelProxyOptions['diagnose'];
  readonly #times: typeof LLM_TIMES;

  constructor({ gemini, diagnose, times = LLM_TIMES }: LanguageModelProxyOptions) {
    this.#gemini = gemini;
    this.#diagnose = diagnose;
    this.#times = times;
  }

  async doGenerate(request: ModelCallRequest, signal?: AbortSignal): Promise<ModelCallAnswer> {
    const payload = summarizePayload(request);
    this.#log('info', `payload: ${payload.total}`);
    return this.#inSlot(request, signal, async gate => {
      const model = await createCallableModel(request);
      const answer = await this.#generateWithRetries(model, request, {
        payload: payload.messages,
        gate,
        signal,
      });
      const { content, finishReason, usage, providerMetadata, warnings, response } = answer;
      // Without the request, which the page has just sent: its pictures would travel twice.
      return { content, finishReason, usage, providerMetadata, warnings, response };
    });
  }

  async generateText(request: TextGenerationRequest, signal?: AbortSignal): Promise<TextGenerationResult> {
    const { system, messages, tools, temperature = 0.2, maxOutputTokens = 8192 } = request;
    return this.#inSlot(request, signal, async () => {
      const { generate } = await import('@zorvanta/engine-core/llm');
      const answer = await generate({
        model: await createCallableModel(request),
        system,
        messages,
        tools,
        temperature,
        maxOutputTokens,
        maxRetries: 3,
        abortSignal: this.#limitOf(request, signal),
      });
      const { text, toolCalls, usage, responseMessages } = answer;
      return { text, toolCalls, usage, responseMessages };
    });
  }

  generateContent(request: GeminiRequest, signal?: AbortSignal): Promise<unknown> {
    // Whatever its name looks like, this model is Google's.
    const chosen = { modelId: `google:${request.model}`, apiKeys: { google: request.apiKey } };
    return withLlmCache(request, () =>
      this.#inSlot(chosen, signal, () =>
        this.#gemini.generateContent(request, this.#limitOf(chosen, signal)),
      ),
    );
  }

  #inSlot<Answer>(
    chosen: ChosenModel,
    signal: AbortSignal | undefined,
    work: (gate: LlmGate) => Promise<Answer>,
  ): Promise<Answer> {
    const { provider } = parseModelId(chosen.modelId);
    const gate = this.#gates.get(provider) ?? new LlmGate();
    this.#gates.set(provider, gate);
    return gate.withLlmSlot(async () => {
      try {
        return await work(gate);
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
    { payload, gate, signal }: { payload: string; gate: LlmGate; signal?: AbortSignal },
  ): Promise<ModelCallAnswer> {
    const { firstPause, longestPause, lastRetry } = this.#times;
    for (let retries = 0; ; retries++) {
      const started = performance.now();
      try {
        const abortSignal = this.#limitOf(request, signal);
        const answer = await model.doGenerate({ ...request.options, abortSignal });
        gate.outage.noteSuccess();
        return answer;
      } catch (error) {
        if (signal?.aborted) throw error;
        const { statusCode, message } = readFailure(error);
        const words = hideKeys(message, request.apiKeys);
        const delay = Math.min(firstPause * 2 ** retries, longestPause);
        const isFinal = !mayPass(error) || retries === MAX_RETRIES;
        const isTooLate =
          !isFinal && gate.outage.noteFailure(performance.now() - started) + delay > lastRetry;
        if (isFinal || (isTooLate && retries > 0)) {
          const failure = `FATAL ${statusCode} after ${retries} retries: ${words.slice(0, 120)}`;
          await this.#report(failure, error, request.apiKeys, payload);
          throw error;
        }
        const load = `active=${gate.llmActiveCount},queued=${gate.llmQueue.length}`;
        const retry = `Retry ${retries + 1}/${MAX_RETRIES} in ${delay}ms (${load})`;
        this.#log('warn', `${retry}: ${statusCode} ${words.slice(0, 80)}`);
        await pause(delay, undefined, { signal });
      }
    }
  }

  async #report(failure: string, error: unknown, apiKeys: ApiKeyRecord, messages: string): Promise<void> {
    const { requestBodyValues } = readFailure(error);
    this.#log('error', failure, {
      geminiContents: summarizeGeminiContents(requestBodyValues),
      payloadSummary: messages,
    });
    if (!requestBodyValues) return;
    try {
      const path = await dumpFailedPayload(requestBodyValues, apiKeys);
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

/** The model library loads with the first call. */
async function createCallableModel({ modelId, apiKeys }: ChosenModel): Promise<LanguageModel> {
  const { createModel } = await import('@zorvanta/engine-core/llm');
  try {
    const model = createModel(modelId, apiKeys, { fetch: patientFetch });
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
  const failure = withoutKeys(error, apiKeys);
  const { explainModelFailure } = await import('@zorvanta/engine-core/llm');
  const called = downgradeUnusableByokModel(modelId, apiKeys);
  const words = explainModelFailure(failure.message, {
    modelId: called,
    statusCode: readFailure(error).statusCode,
    ...(parseModelId(called).provider === 'openai' && { openaiBaseURL: apiKeys.openaiBaseURL }),
  });
  return words ? new Error(words) : failure;
}

interface CallFailure {
  message: string;
  statusCode?: number;
  isRetryable?: boolean;
  responseBody?: string;
  /** What the provider was sent. */
  requestBodyValues?: object;
}

const readFailure = (error: unknown): CallFailure =>
  error instanceof Error ? error : { message: String(error) };

/** Overload and lost connections, as the provider's client judges; some services hide a passing fault of theirs. */
function mayPass(error: unknown): boolean {
  const { isRetryable, message, responseBody } = readFailure(error);
  // Looks like too many requests at once, but only a payment helps.
  if (responseBody?.includes('insufficient_quota')) return false;
  return isRetryable || /internal error/i.test(message);
}
