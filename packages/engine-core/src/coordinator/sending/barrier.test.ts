/*
 * Runs summaries of blocked results through the card's arguments, whose host is cut out of the
 * summary's wording by a pattern.
 */
import { expect, test } from 'vitest';
import { agentBlockedArgsFromResult } from './barrier.ts';

// The second summary lacks "is gated by", so no host is found and the general wording stands in.
test.each([
  ['captcha', 'a.example is gated by a CAPTCHA.', 'Complete the form on a.example'],
  ['captcha', 'Something is in the way.', 'Complete the gated form'],
  ['credentials', 'The credentials provided for a.example were rejected ("no").', 'Log in to a.example'],
  ['cloudflare', 'a.example is behind Cloudflare bot protection.', 'Load a.example'],
] as const)('a blocked card names the host: %s, %s', (blockKind, summary, attempted) => {
  // A partial match: obstacle and reason may change without failing here.
  expect(agentBlockedArgsFromResult({ blockKind, summary })).toMatchObject({ attempted, question: summary });
});
