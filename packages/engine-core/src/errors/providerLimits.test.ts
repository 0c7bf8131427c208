/*
 * Feeds refusals in the wording of several providers to the functions that decide whether to wait,
 * to give up or to treat the service as away. The expected values keep apart a limit that passes
 * within seconds and a quota that is used up, even where both come with the same sentence.
 */
import { expect, test } from 'vitest';
import { isContextLimitErrorMessage } from './modelErrors.ts';
import { isAway, isUsedUp, mayPass, type RefusedCall, waitAskedFor } from './providerLimits.ts';

/**
 * Contains "billing", which alone would count as used up. isUsedUp removes the phrase about plan
 * and billing details first, so this text means an end only together with another sign, such as
 * "limit: 0".
 */
const GOOGLE = 'You exceeded your current quota, please check your plan and billing details.';

// As the services word them.
test.each<[RefusedCall, number | undefined, boolean]>([
  [{ message: 'Rate limited', responseHeaders: { 'retry-after': '45' } }, 45_000, false],
  [{ message: `${GOOGLE}\nPlease retry in 45.2s.` }, 45_200, false],
  [{ message: 'Resource exhausted', responseBody: '{"retryDelay": "7s"}' }, 7000, false],
  [{ message: 'Rate limit reached on tokens per min (TPM). Please try again in 1m2s.' }, 62_000, false],
  [{ message: 'Rate limit reached. Please try again in 320ms.' }, 320, false],
  [{ message: 'Too many requests' }, undefined, false],
  [{ message: GOOGLE, responseBody: '{"code":"insufficient_quota"}' }, undefined, true],
  [
    { message: `${GOOGLE} Please retry in 9s.`, responseBody: '"quotaId": "RequestsPerDayPerModel"' },
    9000,
    true,
  ],
  // The first day with a free key.
  [
    {
      message: `${GOOGLE}\n* Quota exceeded for metric: generate_content_free_tier_requests, limit: 10\nPlease retry in 45s.`,
      responseBody: '"quotaId": "GenerateRequestsPerMinutePerProjectPerModel-FreeTier"',
    },
    45_000,
    false,
  ],
  [
    { message: `${GOOGLE}\n* Quota exceeded for metric: generate_content_free_tier_requests, limit: 0` },
    undefined,
    true,
  ],
  [{ message: 'Your credit balance is too low to access the Anthropic API.' }, undefined, true],
  [{ message: 'Your project has exceeded its monthly spending cap. Please retry in 9s.' }, 9000, true],
])('%j', (refusal, wait, usedUp) => {
  // The two answers are independent: a refusal can name a wait of 9 seconds and still be used up
  // for the day. "1m2s" gives (1 * 60 + 2) * 1000 = 62000.
  expect([waitAskedFor(refusal), isUsedUp(refusal)]).toEqual([wait, usedUp]);
});

test('a request that is larger than the limit of a minute is shortened, not repeated', () => {
  const message =
    'Request too large for gpt-5.4 on tokens per min (TPM): Limit 30000, Requested 37011. The input or output tokens must be reduced in order to run successfully.';
  // Status and isRetryable both speak for a repeat, yet the checks that come before isRetryable in
  // mayPass must win, since the same request would be too large again.
  expect(mayPass({ message, statusCode: 429, isRetryable: true })).toBe(false);
  expect(isContextLimitErrorMessage(message)).toBe(true);
});

// A status of 200 does not settle it: an HTML page in the body counts as away, broken JSON does
// not. Of the server errors, 529 is in the list of passing states and 500 is not.
test.each<[RefusedCall, boolean]>([
  [
    {
      message: 'Invalid JSON response',
      statusCode: 200,
      responseBody: '<!doctype html><title>Sign in</title>',
    },
    true,
  ],
  [{ message: 'Invalid JSON response', statusCode: 200, responseBody: '{"choices": [' }, false],
  [{ message: 'Overloaded', statusCode: 529 }, true],
  [{ message: 'Internal server error', statusCode: 500 }, false],
])('%j: the service is away: %j', (refusal, expected) => {
  expect(isAway(refusal)).toBe(expected);
});
