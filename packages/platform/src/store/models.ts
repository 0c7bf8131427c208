import { DEFAULT_MODEL } from '@zorvanta/shared-types';
import type { ModelProvider } from './account.ts';

export interface SelectableModel {
  id: string;
  provider: ModelProvider;
  label: string;
}

/** In the order of the settings; the first one is the default. */
export const MODEL_CATALOGUE: readonly SelectableModel[] = [
  { id: DEFAULT_MODEL, provider: 'google', label: 'Gemini 3 Flash' },
  { id: 'anthropic:claude-sonnet-4-6', provider: 'anthropic', label: 'Claude Sonnet 4.6' },
];

/** For the lead agent of a chat. */
export const DEFAULT_COORDINATOR_MODEL = DEFAULT_MODEL;
