import { expect, test } from 'vitest';
import { fromWire, toWire } from './wire.ts';

test('bytes and left-out arguments survive wherever they stand', () => {
  const large = Uint8Array.from({ length: 100_000 }, (_, at) => at % 256);
  const args = [
    undefined,
    { file: { name: 'a.png', data: large } },
    [Buffer.from('text')],
    large.buffer,
    null,
  ];
  const arrived = fromWire(toWire({ id: 1, channel: 'attachments:store', args }));
  expect(arrived).toEqual({
    id: 1,
    channel: 'attachments:store',
    args: [
      undefined,
      { file: { name: 'a.png', data: large } },
      [new Uint8Array([116, 101, 120, 116])],
      large,
      null,
    ],
  });
});
