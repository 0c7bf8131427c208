// A provider that takes no more requests may mean the next minute or the end of the user's credit, often in the same words.
import { exceedsMinute, saysNoPictures } from './modelErrors.ts';

export interface RefusedCall {
  message: string;
  statusCode?: number;
  responseHeaders?: Record<string, string>;
  responseBody?: string;
}

/** Longer than that, nobody waits without a word. */
export const LONGEST_LIMIT_MS = 90_000;

/** Google gives nothing at all of some models without payment, and of the others so much a minute. */
const USED_UP = /insufficient_quota|credit balance|billing|per ?day|limit: 0\b/i;

/** What the user, or somebody else at the same account, has set as a limit. */
export const SPENDING_CAP =
  /spend(?:ing)?[- ](?:cap|limit)|api usage limits?|billing[_ ]hard[_ ]limit|key limit exceeded|budget.{0,20}exceeded/i;

/** Only a payment or another day helps. */
export function isUsedUp({ message, statusCode, responseBody = '' }: RefusedCall): boolean {
  if (statusCode === 402 || SPENDING_CAP.test(message)) return true;
  // Google sends everybody to the plan and its billing, also those who have to wait for some seconds.
  const text = `${message} ${responseBody}`.replace(/check your plan and billing details/g, '');
  return USED_UP.test(text);
}

/** In milliseconds; nothing when the provider does not say. */
export function waitAskedFor({
  message,
  responseHeaders = {},
  responseBody = '',
}: RefusedCall): number | undefined {
  const inHeaders = Number(
    responseHeaders['retry-after-ms'] ?? Number(responseHeaders['retry-after'] ?? Number.NaN) * 1000,
  );
  if (inHeaders >= 0) return inHeaders;
  const [, minutes = 0, seconds = 0, milliseconds = 0] =
    /(?:(?:re)?try(?: again)? in |"retryDelay":\s*")(?=\d)(?:(\d+)m(?!s))?(?:([\d.]+)s)?(?:([\d.]+)ms)?/i.exec(
      `${message} ${responseBody}`,
    ) ?? [];
  const told = (Number(minutes) * 60 + Number(seconds)) * 1000 + Number(milliseconds);
  return told > 0 ? told : undefined;
}

const AWAY = [408, 429, 502, 503, 504, 529];

/** A network that wants its users to sign in answers in the service's place, and calls that a success. */
const WEB_PAGE = /^\s*<(?:!doctype html|html)\b/i;

/** Whether the service takes nobody's requests just now. Other failures that may pass can as well lie in the request. */
export const isAway = ({ message, statusCode, responseBody = '' }: RefusedCall): boolean =>
  statusCode === undefined
    ? /cannot connect to api/i.test(message)
    : AWAY.includes(statusCode) || WEB_PAGE.test(responseBody);

/** Whether the same request may succeed in a moment: overload and lost connections, as the provider's client judges. */
export function mayPass(call: RefusedCall & { isRetryable?: boolean }): boolean {
  // Some servers answer what they can never do as if they had broken down.
  if (isUsedUp(call) || saysNoPictures(call.message) || exceedsMinute(call.message)) return false;
  // And some services hide a passing fault of theirs.
  return call.isRetryable || /internal error/i.test(call.message);
}
