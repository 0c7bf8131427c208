// Nothing here calls it. It is for hosts whose users live where a provider refuses calls: the model of another provider
// then answers in its place.
import type { ApiKeyRecord } from '@zorvanta/shared-types';
import { wrapLanguageModel } from 'ai';
import { errorText, messageOf } from '../errors/errorText.ts';
import {
  isProviderLocationUnsupportedErrorMessage,
  PROVIDER_UNAVAILABLE_SUMMARY,
} from '../errors/modelErrors.ts';
import type { LanguageModel } from './modelClient.ts';
import { createModel, type ModelFactoryOptions } from './modelFactory.ts';

/**
 * Thrown after a refusal of the place when no fallback has answered. Its cause is the last
 * failure, or the refusal itself when there was no fallback to ask.
 */
export class ProviderUnavailableForLocationError extends Error {
  override readonly name = 'ProviderUnavailableForLocationError';

  constructor(message: string = PROVIDER_UNAVAILABLE_SUMMARY, options?: ErrorOptions) {
    super(message, options);
  }
}

/**
 * The text alone decides, whatever the class or status of the error.
 */
export function isProviderLocationUnsupportedError(error: unknown): boolean {
  return isProviderLocationUnsupportedErrorMessage(errorText(error));
}

/**
 * Sent before each fallback is asked, so it does not tell whether that one will answer.
 */
export interface ProviderFallbackNotice {
  reason: 'provider_location_unsupported';
  primaryModelId: string;
  /** Absent when there is no other model. */
  fallbackModelId?: string;
  errorMessage: string;
}

export interface ProviderFallbackOptions {
  onFallback?: (notice: ProviderFallbackNotice) => void;
}

const DEFAULT_FALLBACK = 'anthropic:claude-sonnet-4-6';

/**
 * The models are all built here, with the same keys and factory options, before the first call is
 * made.
 */
export function createModelWithProviderFallback(
  modelId: string,
  apiKeys: ApiKeyRecord,
  options: ProviderFallbackOptions & ModelFactoryOptions & { fallbackModelIds?: readonly string[] } = {},
): LanguageModel {
  const { fallbackModelIds, onFallback, ...factoryOptions } = options;
  const primary = createModel(modelId, apiKeys, factoryOptions);
  // Anthropic steps in without being named only for a Google model, and only when there is a key
  // for it. A list from the caller replaces this default, even an empty one.
  const usual = primary.provider === 'google' && apiKeys.anthropic ? [DEFAULT_FALLBACK] : [];
  const fallbacks = (fallbackModelIds ?? usual)
    .filter(id => id !== modelId)
    .map(id => ({ id, model: createModel(id, apiKeys, factoryOptions) }));
  return wrapModelWithProviderFallback(primary, fallbacks, { onFallback });
}

/** Tries the fallbacks in their order. Failures other than a refusal of the place are passed on as they are. */
export function wrapModelWithProviderFallback(
  model: LanguageModel,
  fallbacks: readonly { id: string; model: LanguageModel }[],
  { onFallback }: ProviderFallbackOptions = {},
): LanguageModel {
  // Generating and streaming share this path and differ only in the two functions they hand over.
  // Each call starts with the primary model again; a refusal is not remembered.
  async function withFallbacks<Answer>(
    askPrimary: () => PromiseLike<Answer>,
    ask: (fallback: LanguageModel) => PromiseLike<Answer>,
  ): Promise<Answer> {
    try {
      // Without await the promise would leave the try block before it fails, and no fallback would
      // be asked.
      return await askPrimary();
    } catch (error) {
      if (!isProviderLocationUnsupportedError(error)) throw error;
      const notice = {
        reason: 'provider_location_unsupported' as const,
        primaryModelId: `${model.provider}:${model.modelId}`,
        errorMessage: messageOf(error),
      };
      if (fallbacks.length === 0) onFallback?.(notice);
      // Any failure of a fallback leads to the next one, not just a refusal of the place. With two
      // that fail with 429 and then 500, the cause is the 500.
      let cause = error;
      for (const fallback of fallbacks) {
        onFallback?.({ ...notice, fallbackModelId: fallback.id });
        try {
          return await ask(fallback.model);
        } catch (failure) {
          cause = failure;
        }
      }
      throw new ProviderUnavailableForLocationError(undefined, { cause });
    }
  }

  return wrapLanguageModel({
    model,
    middleware: {
      specificationVersion: 'v3',
      wrapGenerate: ({ doGenerate, params }) =>
        withFallbacks(doGenerate, fallback => fallback.doGenerate(params)),
      // Only a failure to open the stream leads to a fallback. An error that arrives within an
      // open stream goes to its reader.
      wrapStream: ({ doStream, params }) => withFallbacks(doStream, fallback => fallback.doStream(params)),
    },
  });
}
