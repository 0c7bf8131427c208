// For an ordinary browser, which calls the models' providers itself. In a file of its own, because it loads their clients.
import {
  asideWithin,
  createModel,
  generate,
  type ModelCallAnswer,
  type ModelCallOptions,
} from '@zorvanta/engine-core';
import type { TextGenerationRequest, TextGenerationResult } from '@zorvanta/shared/records';
import type { ApiKeyRecord } from '@zorvanta/shared-types';

/** A screen waits for the answer. */
const LONGEST_WAIT_MS = 120_000;

export function generateDirectly(
  { modelId, apiKeys, temperature = 0.2, maxOutputTokens = 8192, ...question }: TextGenerationRequest,
  abortSignal?: AbortSignal,
): Promise<TextGenerationResult> {
  const model = createModel(modelId, apiKeys);
  return generate({
    ...question,
    model,
    temperature,
    maxOutputTokens,
    maxRetries: 3,
    abortSignal,
    providerOptions: asideWithin(LONGEST_WAIT_MS),
  });
}

export const callDirectly = async (
  modelId: string,
  apiKeys: ApiKeyRecord,
  options: ModelCallOptions,
): Promise<ModelCallAnswer> => createModel(modelId, apiKeys).doGenerate(options);
