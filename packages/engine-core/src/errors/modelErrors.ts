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
/** One request is larger than all that the user's plan allows in a minute: no wait helps, only a shorter one. */
const MINUTE_EXCEEDED = ['tokens must be reduced'];
const CONTEXT_LIMITS = [
  ...MINUTE_EXCEEDED,
  'input token count exceeds',
  'exceeds the maximum number of tokens',
  'maximum number of tokens allowed',
  'context length',
  'context window',
  'prompt is too long',
  'too many tokens',
  'available context size',
  'context size has been exceeded',
  'exceed context limit',
];
/** Of servers whose model reads text alone. */
const NO_PICTURES = [
  'image input is not supported',
  'missing data required for image input',
  'not a multimodal model',
  'does not support image',
  'endpoints found that support image input',
  'at most 0 image',
  'unknown variant `image_url`',
];
/** Of a picture that the model cannot read, though it reads others. */
const PICTURE_REFUSALS = [
  'unable to process input image',
  'could not process image',
  'unsupported image',
  'image exceeds',
  'image dimensions exceed',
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

export const exceedsMinute = (message: string): boolean => containsAny(message, MINUTE_EXCEEDED);

export const saysNoPictures = (message: string): boolean => containsAny(message, NO_PICTURES);

export const refusesPicture = (message: string): boolean => containsAny(message, PICTURE_REFUSALS);

/** On a server of the user's own, which tells it with every refusal. */
export const LONGER_CONTEXT =
  'Give the model a longer context on your server: with Ollama that is the setting OLLAMA_CONTEXT_LENGTH, with llama.cpp --ctx-size, with vLLM --max-model-len, and LM Studio asks for it when it loads the model.';

/** `failure` is what the provider said. */
export function contextLimitSummaryMessage(options?: { isChildAgent?: boolean; failure?: string }): string {
  const summary = options?.isChildAgent
    ? 'Explorer paused because the page/context was too large to process in one pass. Partial findings were preserved; retry this slice with a narrower scope.'
    : 'I collected partial evidence, but the page/context was too large to process in one pass. Please retry with a narrower scope or ask me to continue from the current state.';
  return options?.failure?.includes(LONGER_CONTEXT) ? `${summary} ${LONGER_CONTEXT}` : summary;
}

/** A call that ran out of time is aborted like one that the user stops, but is not the user's wish. */
export const isTimeoutAbort = (error: unknown): boolean => /timeout|timed out/i.test(errorText(error));
