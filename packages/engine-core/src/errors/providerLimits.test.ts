import { expect, test } from 'vitest';
import { isUsedUp, type RefusedCall, waitAskedFor } from './providerLimits.ts';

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
  [{ message: 'Your credit balance is too low to access the Anthropic API.' }, undefined, true],
])('%j', (refusal, wait, usedUp) => {
  expect([waitAskedFor(refusal), isUsedUp(refusal)]).toEqual([wait, usedUp]);
});
