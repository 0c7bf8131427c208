import type { SessionModels } from '@zorvanta/engine-core';
import type { TextGenerationRequest } from '@zorvanta/shared/records';
import { DEFAULT_MODEL, downgradeUnusableByokModel, parseModelId } from '@zorvanta/shared-types';
import { defaultProjectSessionConfig } from '../projects/chatSessionConfig.ts';
import { IpcLLM } from './hostModel.ts';
import { llmAccessService } from './llmAccess.ts';
import { llmService } from './llmService.ts';

/**
 * What a project's agents use for their next turn: the model that the user has chosen by now, or another one that a key is
 * there for.
 */
export async function selectSessionModels(projectId: string): Promise<SessionModels> {
  const [chosen, apiKeys] = await Promise.all([
    readProjectModel(projectId),
    llmAccessService.getAllApiKeys(),
  ]);
  const modelId = downgradeUnusableByokModel(chosen, apiKeys);
  return {
    model: new IpcLLM(modelId, () => llmAccessService.getAllApiKeys()),
    llmProvider: parseModelId(modelId).provider,
  };
}

async function readProjectModel(projectId: string): Promise<string> {
  const { model } = await defaultProjectSessionConfig(projectId);
  return model?.trim() || DEFAULT_MODEL;
}

const QUICK_MODEL = 'google:gemini-flash-lite-latest';

/**
 * For small questions of the screens. Google's quickest model answers at once; without its key, or when it is refused,
 * the agents' own model has to do.
 */
export async function askQuickModel(
  projectId: string,
  question: Omit<TextGenerationRequest, 'modelId' | 'apiKeys'>,
  signal?: AbortSignal,
): Promise<string> {
  const apiKeys = await llmAccessService.getAllApiKeys();
  const ask = async (modelId: string) =>
    (await llmService.generateText({ ...question, modelId }, signal)).text;
  if (apiKeys.google) {
    try {
      const text = await ask(QUICK_MODEL);
      if (text.trim()) return text;
    } catch (error) {
      console.warn(`[llm] ${QUICK_MODEL} did not answer:`, error);
    }
  }
  return ask(downgradeUnusableByokModel(await readProjectModel(projectId), apiKeys));
}
