import type { LanguageModel } from './modelClient.ts';

/** A language model that answers as its test says. */
export const fakeModel = (doGenerate: LanguageModel['doGenerate'], modelId = 'scripted'): LanguageModel => ({
  specificationVersion: 'v3',
  provider: 'google',
  modelId,
  supportedUrls: {},
  doGenerate,
  doStream: () => Promise.reject(new Error('No streams here')),
});
