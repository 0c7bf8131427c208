import { expect, test } from 'vitest';
import {
  isContextLimitErrorMessage,
  isProviderLocationUnsupportedErrorMessage,
  isTimeoutAbort,
} from './modelErrors.ts';

test.each([
  ['The input token count exceeds the limit', 'context'],
  ['This model has a maximum context length of 8192', 'context'],
  ['User location is not supported for the API use.', 'location'],
  ['ProviderUnavailableForLocationError: The AI service is temporarily unavailable.', 'location'],
  ['Too many requests', 'neither'],
])('%s: %s', (message, kind) => {
  expect(isContextLimitErrorMessage(message)).toBe(kind === 'context');
  expect(isProviderLocationUnsupportedErrorMessage(message)).toBe(kind === 'location');
});

test('a call that ran out of time is no cancellation by the user', async () => {
  const signal = AbortSignal.timeout(1);
  await new Promise(resolve => signal.addEventListener('abort', resolve));
  expect(isTimeoutAbort(signal.reason)).toBe(true);
  expect(isTimeoutAbort(new Error('The request timed out'))).toBe(true);
  expect(isTimeoutAbort(AbortSignal.abort().reason)).toBe(false);
});
