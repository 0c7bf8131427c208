import type { SessionModels } from '@zorvanta/engine-core';
import { DEFAULT_MODEL, downgradeUnusableByokModel, parseModelId } from '@zorvanta/shared-types';
import { defaultProjectSessionConfig } from '../projects/chatSessionConfig.ts';
import { IpcLLM } from './hostModel.ts';
import { llmAccessService } from './llmAccess.ts';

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

/** For small questions of the screens. Google's quickest answers at once; without its key the agents' own model has to do. */
export async function selectQuickModel(projectId: string): Promise<string> {
  const apiKeys = await llmAccessService.getAllApiKeys();
  if (apiKeys.google) return 'google:gemini-2.5-flash-lite';
  return downgradeUnusableByokModel(await readProjectModel(projectId), apiKeys);
}
