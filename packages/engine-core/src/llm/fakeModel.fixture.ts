import type { LanguageModel, ModelCallAnswer } from './modelClient.ts';

/** A language model that answers as its test says. */
export const fakeModel = (doGenerate: LanguageModel['doGenerate'], modelId = 'scripted'): LanguageModel => ({
  specificationVersion: 'v3',
  provider: 'google',
  modelId,
  supportedUrls: {},
  doGenerate,
  doStream: () => Promise.reject(new Error('No streams here')),
});

/** The whole answer around what a model says and calls. */
export function modelAnswer(content: ModelCallAnswer['content']): ModelCallAnswer {
  const unified = content.some(part => part.type === 'tool-call') ? 'tool-calls' : 'stop';
  return {
    content,
    finishReason: { unified, raw: unified },
    usage: {
      inputTokens: { total: 12, noCache: 12, cacheRead: 0, cacheWrite: 0 },
      outputTokens: { total: 3, text: 3, reasoning: 0 },
    },
    warnings: [],
  };
}
