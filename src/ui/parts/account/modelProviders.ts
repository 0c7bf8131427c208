import type { LlmAccessState } from '@zorvanta/platform';

/** Whether anybody pays for the provider's models: the user with a key, or the web service. */
export function providerModelsUsable(
  provider: string,
  { mode, providerKeys }: Pick<LlmAccessState, 'mode' | 'providerKeys'>,
): boolean {
  if (mode === 'managed' && provider === 'google') return true;
  const keys: Record<string, boolean> = providerKeys ?? {};
  return keys[provider] ?? false;
}
