/*
 * Checks which host is read from an address and whether it counts as a listed site, with capitals,
 * without a scheme, and with nothing to read.
 */
import { expect, test } from 'vitest';
import { isGenericTargetHost } from './genericTargets.ts';

test.each([
  ['www.GOOGLE.com/search?q=a', true, 'google.com'],
  ['HTTPS://gist.github.com/', true, 'gist.github.com'],
  ['https://notgoogle.com/', false, 'notgoogle.com'],
  ['http://localhost:3000', false, 'localhost'],
  ['https://', false, null],
  ['', false, null],
  [undefined, false, null],
])('%s is one of the sites that nobody means to test: %s', (url, matched, host) => {
  expect(isGenericTargetHost(url)).toEqual({ matched, host });
});
