/*
 * Checks how failure texts become an error class, a code and a host, and how these become a
 * statement on reachability. Browser errors and refused start addresses take different ways in but
 * share the last step, `browserErrorToEngineReachability`.
 */
import { expect, test } from 'vitest';
import {
  browserErrorToEngineReachability,
  classifyBrowserError,
  classifyPreflightReason,
} from './browserErrors.ts';

// Permanent codes are looked for before transient ones, so the refused connection wins although
// the reset stands first in the text. A host keeps its port and ends at a slash or quotation mark.
// Without a known code even a text with an address yields no host.
test.each([
  [
    new Error('page.goto: net::ERR_NAME_NOT_RESOLVED at http://shop.test:8080/a'),
    { errorClass: 'permanent_network', code: 'ERR_NAME_NOT_RESOLVED', host: 'shop.test:8080' },
    'unreachable_dns',
  ],
  [
    'net::ERR_CERT_DATE_INVALID at https://shop.test',
    { errorClass: 'permanent_network', code: 'ERR_CERT_DATE_INVALID', host: 'shop.test' },
    'unreachable_tls',
  ],
  [
    'ERR_CONNECTION_RESET, then ERR_CONNECTION_REFUSED',
    { errorClass: 'permanent_network', code: 'ERR_CONNECTION_REFUSED' },
    'unreachable_connect',
  ],
  [
    'page.goto: Timeout 30000ms exceeded.\n navigating to "https://shop.test/"',
    { errorClass: 'transient_network', code: 'PLAYWRIGHT_NAVIGATION_TIMEOUT', host: 'shop.test' },
    'unknown',
  ],
  ['net::ERR_EMPTY_RESPONSE', { errorClass: 'transient_network', code: 'ERR_EMPTY_RESPONSE' }, 'unknown'],
  ['No element at https://shop.test', { errorClass: 'other' }, 'unknown'],
  [undefined, { errorClass: 'other', raw: '' }, 'unknown'],
] as const)('%s', (error, fields, reachability) => {
  const classified = classifyBrowserError(error);
  // `raw` defaults to the error as a string; the row for `undefined` overrides it with an empty
  // one. `toEqual` passes over a `host` that is undefined.
  expect(classified).toEqual({ raw: String(error), ...fields });
  expect(browserErrorToEngineReachability(classified)).toBe(reachability);
});

test.each([
  ['dns_failed', 'unreachable_dns'],
  ['loopback', 'unreachable_connect'],
  ['invalid_protocol', 'unknown'],
])('a start address refused for %s counts as %s', (reason, reachability) => {
  // "loopback" maps to ERR_ADDRESS_UNREACHABLE, which is neither a DNS nor a certificate code,
  // hence "unreachable_connect"; "invalid_protocol" has no code and stays "unknown".
  expect(browserErrorToEngineReachability(classifyPreflightReason(reason, 'shop.test'))).toBe(reachability);
});
