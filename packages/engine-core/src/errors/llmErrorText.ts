import { parseModelId, providerDisplayName } from '@zorvanta/shared-types';
import {
  isContextLimitErrorMessage,
  isProviderLocationUnsupportedErrorMessage,
  refusesPicture,
  saysNoPictures,
} from './modelErrors.ts';
import { isUsedUp, SPENDING_CAP } from './providerLimits.ts';

/** What is known of a failed model call besides the provider's words. */
export interface FailedModelCall {
  modelId?: string;
  /** Of the provider's HTTP answer. */
  statusCode?: number;
  responseBody?: string;
  /** The user's own choice of a service that speaks OpenAI's protocol. */
  openaiBaseURL?: string;
  /** Through which the call went, as far as this machine knows. */
  proxy?: string;
}

/** Puts what a model's provider answers into words that help the owner of the key. Other texts stay as they are. */
export function friendlyLlmErrorText(text: string, call?: FailedModelCall): string {
  return explainModelFailure(text, call) ?? messageInJson(text) ?? text;
}

/** The key or the model is wrong, so every further call would fail as well. */
export const isRefusedForGood = (text: string, call?: FailedModelCall): boolean =>
  /does not (?:accept the API key|offer|allow)|proxy of your network/.test(friendlyLlmErrorText(text, call));

/** Nothing where the provider's own words say it best, or where agents look for those words. */
export function explainModelFailure(text: string, call: FailedModelCall = {}): string | undefined {
  if (HEARD_BY_AGENTS.some(isHeard => isHeard(text))) return undefined;
  const { statusCode = 0 } = call;
  const isFree = FREE_TIER.test(text);
  if (statusCode === 429 && !isFree && !isUsedUp({ message: text, ...call }))
    return explainLimit(serviceOf(call));
  const kind = KINDS.find(({ statuses, words }) => statuses?.includes(statusCode) || words?.test(text));
  const sentence = kind?.explain({ ...call, text, service: serviceOf(call) });
  return sentence && sentence.charAt(0).toUpperCase() + sentence.slice(1);
}

const HEARD_BY_AGENTS = [
  isContextLimitErrorMessage,
  isProviderLocationUnsupportedErrorMessage,
  saysNoPictures,
  refusesPicture,
];

const FREE_TIER = /free_tier.*quota|quota.*free_tier/is;

const REFUSED = 'refused the request: ';

/** The request itself was at fault, and nothing is known that explains it. */
export const isOddRefusal = (text: string): boolean => text.includes(REFUSED);

const explainLimit = (service: string): string =>
  `${service.charAt(0).toUpperCase()}${service.slice(1)} limits how much it takes in a minute, and the limit did not end in time. Please try again in a few minutes, choose a plan with a higher limit, or enter another provider's key in Settings.`;

interface FailureKind {
  statuses?: readonly number[];
  words?: RegExp;
  /** `service` is who was asked, as it stands within a sentence. */
  explain(call: FailedModelCall & { text: string; service: string }): string;
}

/** The first one that fits holds. */
const KINDS: readonly FailureKind[] = [
  {
    words: SPENDING_CAP,
    explain: ({ service }) =>
      `The cap on the costs of your account with ${service} is reached. Please raise it there, wait until it starts anew, or enter another provider's key in Settings.`,
  },
  {
    words: FREE_TIER,
    explain: () =>
      'It looks like you are using a free-tier API key. Unfortunately, free-tier rate limits are too low for agentic testing. Please upgrade to a paid Gemini API plan or add billing to your Google AI project.',
  },
  {
    // Others with this meaning come as too many requests.
    statuses: [402, 429],
    words: /exceeded your current quota|quota exceeded|insufficient_quota|credit balance is too low/i,
    explain: ({ service }) =>
      `You have exceeded the API quota of ${service}. Please check your plan and billing details, wait a moment and try again, or enter another provider's key in Settings.`,
  },
  {
    statuses: [401],
    words:
      /incorrect api key|invalid (?:api[- ]key|x-api-key)|api[- ]key (?:not valid|expired|was reported)|no auth credentials/i,
    explain: ({ service }) => `${service} does not accept the API key. Please enter another one in Settings.`,
  },
  {
    statuses: [403, 407],
    words: /^forbidden$/i,
    explain: ({ service, text, proxy = '' }) =>
      /^(?:forbidden|proxy authentication required)?$/i.test(text.trim())
        ? `the proxy of your network${proxy && ` (${proxy})`} refuses calls to ${service}. Please ask whoever looks after it to let them through.`
        : `${service} does not allow this call: ${text}`,
  },
  {
    words: /aborted due to timeout/i,
    explain: ({ service }) => `${service} did not answer in time. Please try again in a few minutes.`,
  },
  {
    words: /cannot connect to api|^(?:404 )?(?:page )?not found$|^invalid url/i,
    explain: ({ service, openaiBaseURL }) =>
      openaiBaseURL
        ? `${service} cannot be reached. Please check that it is running, and its base URL in Settings.`
        : `${service} cannot be reached. Please check your internet connection and try again.`,
  },
  {
    statuses: [404],
    words: /\bmodels?\b.*(?:does not exist|not found|not supported for)|not a valid model/i,
    explain: ({ service, modelId }) =>
      `${service} does not offer ${modelId ? `the model "${parseModelId(modelId).modelName}"` : 'this model'}. Please choose another one in the project settings, under "AI Model".`,
  },
  {
    // A proxy's own page, or a connection that ended in the middle.
    words:
      /^(?:invalid json response|failed to process successful response|response did not contain any choices\.?)$/i,
    explain: ({ service }) =>
      `the answer of ${service} could not be read. Please check your internet connection or proxy and try again.`,
  },
  {
    statuses: [500, 502, 503, 504, 529],
    words: /^overloaded$/i,
    explain: ({ service, text }) => `${service} cannot answer at the moment: ${text}`,
  },
  {
    statuses: [400, 413, 422],
    explain: ({ service, text }) => `${service} ${REFUSED}${text}`,
  },
];

/** What a call waits for. `failure` is why it was not answered; without one, its answer is still on its way. */
export function describeWait(failure: string | undefined, call: FailedModelCall): string {
  const service = serviceOf(call);
  if (failure === undefined) return `Waiting for the answer of ${service}`;
  if (call.statusCode === 429) return `Waiting for the limit of ${service} to pass`;
  const isReached = !/cannot connect to api/i.test(failure);
  return `Waiting for ${service}, which cannot ${isReached ? 'answer at the moment' : 'be reached'}`;
}

function serviceOf({ modelId, openaiBaseURL }: FailedModelCall): string {
  if (!modelId) return 'the model provider';
  const name = providerDisplayName(parseModelId(modelId).provider);
  const host = openaiBaseURL && URL.parse(openaiBaseURL)?.host;
  return host ? `the ${name}-compatible service at ${host}` : name;
}

function messageInJson(text: string): string | undefined {
  try {
    const body = JSON.parse(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
    const message = body.error?.message || body.message;
    return typeof message === 'string' && message ? message : undefined;
  } catch {
    return undefined;
  }
}
