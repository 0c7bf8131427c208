import type { LlmAccessState } from '@zorvanta/platform';

export const DEFAULT_OPENAI_COMPATIBLE_MODEL = 'openai:gpt-5.4';

const PROVIDER_NAMES: Record<string, string> = { google: 'Google', anthropic: 'Anthropic', openai: 'OpenAI' };

export function providerDisplayName(provider: string): string {
  return PROVIDER_NAMES[provider] ?? provider;
}

/** Whether anybody pays for the provider's models: the user with a key, or the web service. */
export function providerModelsUsable(
  provider: string,
  { mode, providerKeys }: Pick<LlmAccessState, 'mode' | 'providerKeys'>,
): boolean {
  if (mode === 'managed' && provider === 'google') return true;
  const keys: Record<string, boolean> = providerKeys ?? {};
  return keys[provider] ?? false;
}

/** When a key of the command line was made or last used. */
export function formatKeyDate(time: number | null | undefined): string {
  if (!time) return 'never';
  return new Date(time).toLocaleDateString(undefined, { year: 'numeric', month: 'short', day: 'numeric' });
}
