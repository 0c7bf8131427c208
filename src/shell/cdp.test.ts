/*
 * Sends encoded events through a stream in pieces of a fixed size and expects the connection to
 * cut, decode and deliver them in order, whatever that size is.
 */
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { encode } from './cbor.ts';
import { CdpConnection } from './cdp.ts';

test.each([5, 1000, 1_000_000])('messages arrive whole in pieces of %i bytes', async size => {
  const values = [
    [0, 23, 24, 255, 256, 65_535, 65_536, 2 ** 31 - 1, -1, -24, -25, -(2 ** 31) + 1, 2 ** 40, 0.1],
    [23, 24, 255, 256, 65_535, 65_536].map(length => 'x'.repeat(length)),
    { 'Grüße 🔑': ['é', ''], nothing: null, yes: true, no: false, list: [], record: {} },
  ];
  const output = new PassThrough();
  const { browser } = new CdpConnection(new PassThrough(), output);
  const received: unknown[] = [];
  browser.on('Page.windowOpen', value => received.push(value));

  const sent = Buffer.concat(values.map(params => encode({ method: 'Page.windowOpen', params })));
  // Pieces of 5 bytes split even the seven-byte envelope head; a piece of 1,000,000 holds all
  // three messages at once.
  for (let at = 0; at < sent.length; at += size) output.write(sent.subarray(at, at + size));
  await new Promise(resolve => output.end(resolve).on('end', resolve));
  expect(received).toEqual(values);
});
