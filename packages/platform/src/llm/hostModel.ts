import {
  keepingTime,
  type LanguageModel,
  type ModelCallAnswer,
  type ModelCallOptions,
} from '@zorvanta/engine-core';
import { type ApiKeyRecord, parseModelId } from '@zorvanta/shared-types';
import { getDesktopApi, hostFailureText } from '../bridge/desktopApi.ts';

/** How the host turns away a call that found no free place in time. */
const QUEUED_TOO_LONG = 'LLM request queued too long';

/**
 * A model that is called like any other, while the host does the calling. It has retried whatever may pass. An ordinary browser
 * has no host, and asks the provider itself.
 */
export class IpcLLM implements LanguageModel {
  readonly specificationVersion = 'v3';
  readonly supportedUrls = {};
  readonly provider: string;
  readonly modelId: string;
  readonly fullModelId: string;
  readonly #resolveApiKeys: () => Promise<ApiKeyRecord>;

  constructor(fullModelId: string, resolveApiKeys: () => Promise<ApiKeyRecord>) {
    const { provider, modelName } = parseModelId(fullModelId);
    this.fullModelId = fullModelId;
    this.provider = provider;
    this.modelId = modelName;
    this.#resolveApiKeys = resolveApiKeys;
    keepingTime(this);
  }

  async doGenerate({ abortSignal, ...options }: ModelCallOptions): Promise<ModelCallAnswer> {
    const llm = getDesktopApi()?.llm;
    if (!llm) {
      const { callDirectly } = await import('./directCall.ts');
      return callDirectly(this.fullModelId, await this.#resolveApiKeys(), { ...options, abortSignal });
    }
    const started = performance.now();
    for (;;) {
      const apiKeys = await this.#resolveApiKeys();
      try {
        return await llm.doGenerate({ modelId: this.fullModelId, apiKeys, options }, abortSignal);
      } catch (error) {
        abortSignal?.throwIfAborted();
        const message = hostFailureText(error);
        // Whoever still waits here wants the answer.
        if (message.includes(QUEUED_TOO_LONG)) continue;
        const elapsed = Math.round(performance.now() - started);
        console.error(`[IpcLLM] doGenerate FAILED: ${elapsed}ms — ${message.slice(0, 120)}`);
        throw new Error(message, { cause: error });
      }
    }
  }

  async doStream(): Promise<never> {
    throw new Error('Streaming is not supported via IPC proxy');
  }
}
