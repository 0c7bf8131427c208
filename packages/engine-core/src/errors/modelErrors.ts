// How the errors of model providers are told apart. Nothing here calls `isTimeoutAbort`: whether somebody has stopped a
// turn is asked of its signal.
import { errorText } from './errorText.ts';

export const PROVIDER_UNAVAILABLE_SUMMARY =
  'The AI service is temporarily unavailable. Please retry shortly.';

const LOCATION_REFUSALS = [
  'providerunavailableforlocationerror',
  'provider_location_unsupported',
  'user location is not supported for the api use',
  'location is not supported for the api use',
];
const CONTEXT_LIMITS = [
  'input token count exceeds',
  'exceeds the maximum number of tokens',
  'maximum number of tokens allowed',
  'context length',
  'context window',
  'prompt is too long',
  'too many tokens',
];

const containsAny = (text: string, parts: string[]): boolean => {
  const lowerCase = text.toLowerCase();
  return parts.some(part => lowerCase.includes(part));
};

/** The model's provider does not serve the place that the call came from. */
export const isProviderLocationUnsupportedErrorMessage = (message: string): boolean =>
  containsAny(message, LOCATION_REFUSALS);

export const providerUnavailableSummaryMessage = (): string => PROVIDER_UNAVAILABLE_SUMMARY;

/** The conversation has grown larger than the model can read. */
export const isContextLimitErrorMessage = (message: string): boolean => containsAny(message, CONTEXT_LIMITS);

export function contextLimitSummaryMessage(options?: { isChildAgent?: boolean }): string {
  return options?.isChildAgent
    ? 'Explorer paused because the page/context was too large to process in one pass. Partial findings were preserved; retry this slice with a narrower scope.'
    : 'I collected partial evidence, but the page/context was too large to process in one pass. Please retry with a narrower scope or ask me to continue from the current state.';
}

/** A call that ran out of time is aborted like one that the user stops, but is not the user's wish. */
export const isTimeoutAbort = (error: unknown): boolean => /timeout|timed out/i.test(errorText(error));
