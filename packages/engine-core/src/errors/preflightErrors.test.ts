/*
 * Checks which hosts count as private, and that a refusal keeps its reason when only its text or a
 * plain record is left of the error. The host table pins the edges of the address ranges and the
 * order of the rules in classifyHost.
 */
import { expect, test } from 'vitest';
import {
  classifyHost,
  KNOWN_PREFLIGHT_REASONS,
  PreflightError,
  reasonToMessage,
  recoverPreflightError,
} from './preflightErrors.ts';

test.each([
  ['LOCALHOST', 'localhost'],
  ['app.localhost', 'localhost'],
  ['intranet', 'mdns_local'],
  ['printer.lan', 'mdns_local'],
  ['[::1]', 'loopback'],
  ['::1', 'loopback'],
  ['::', 'unspecified'],
  ['[fd12:3456::1]', 'ipv6_ula'],
  ['fe80::1', 'ipv6_link_local'],
  ['[2606:4700::1111]', undefined],
  ['0.0.0.0', 'unspecified'],
  ['127.8.0.1', 'loopback'],
  ['169.254.1.1', 'link_local'],
  ['10.0.0.1', 'rfc1918'],
  ['192.168.1.1', 'rfc1918'],
  ['172.31.0.1', 'rfc1918'],
  ['172.32.0.1', undefined],
  ['10.example.test', undefined],
])('the host %s is %s', (host, hostClass) => {
  expect(classifyHost(host)).toBe(hostClass);
});

test.each(KNOWN_PREFLIGHT_REASONS)('a refusal for %s is known again in the other process', reason => {
  const error = new PreflightError({ reason, message: reasonToMessage(reason, 'shop.test') });
  // The template turns the error into "PreflightError: " and its message, so the reason field is
  // gone and must be found by the wording.
  const recovered = recoverPreflightError(new Error(`Error invoking remote method: ${error}`));
  // Both kinds of link-local address share one message.
  expect(recovered?.reason).toBe(reason === 'ipv6_link_local' ? 'link_local' : reason);
  expect(recovered?.message).toBe(error.message);
});

test('a refusal that came as a record keeps its details', () => {
  // A plain object without a message: the reason has to supply the text, while the other fields
  // must come through unchanged.
  const record = {
    name: 'PreflightError',
    reason: 'tcp_unreachable',
    suggestedUrl: 'https://shop.test',
    detail: { port: 80 },
  };
  expect(recoverPreflightError(record)).toMatchObject({
    ...record,
    message: expect.stringMatching(/^Couldn't open/),
  });
});

test.each([
  ['a local file', 'PreflightError: Local file URLs (file://) are closed', 'invalid_protocol'],
  ['an unknown text', 'PreflightError: no idea', undefined],
  ['another error', 'DNS could not resolve shop.test', undefined],
  ['nothing', undefined, undefined],
])('%s as a refusal', (_, error, reason) => {
  expect(recoverPreflightError(error)?.reason).toBe(reason);
});
