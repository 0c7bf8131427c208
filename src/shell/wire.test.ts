/*
 * Checks the wire format by sending messages through `toWire` and `fromWire` in one process. The
 * first test uses no stores for texts; the others pair a `PageTexts` with a `HostTexts` and judge
 * by the length of the message whether a text travelled again. Both stores carry their state from
 * one `ask` to the next, so the order of the calls matters.
 */
import { expect, test } from 'vitest';
import { HostTexts, PageTexts } from './longTexts.ts';
import { fromWire, type HostMessage, type PageMessage, toWire } from './wire.ts';

test('bytes and left-out arguments survive wherever they stand', () => {
  // Its 100,000 bytes need 13 rounds of the 8192-byte loop in `toBase64`, so the seams between
  // pieces are tested too.
  const large = Uint8Array.from({ length: 100_000 }, (_, at) => at % 256);
  const args = [
    undefined,
    { file: { name: 'a.png', data: large } },
    [Buffer.from('text')],
    large.buffer,
    null,
  ];
  const arrived = fromWire(toWire({ id: 1, channel: 'attachments:store', args }));
  // A `Buffer` and a bare `ArrayBuffer` both come back as a `Uint8Array`; plain JSON would turn
  // the `undefined` into `null`.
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

const megabyte = (letter: string) => letter.repeat(1024 * 1024);

/** What the host receives, and how much travelled. */
function ask(page: PageTexts, host: HostTexts, ...args: unknown[]) {
  const sent = toWire({ channel: 'llm:do-generate', args }, page);
  const received = fromWire<PageMessage>(sent, host).args;
  // Passes on the numbers that the page has let go, so that the host forgets the same texts before
  // the next request.
  host.drop(page.takeDropped());
  return { received, size: sent.length };
}

test('a long text travels once, whichever side had it first', () => {
  const [page, host] = [new PageTexts(), new HostTexts()];
  const answer = toWire({ kind: 'answer', id: 1, value: { screenshot: megabyte('a') } }, host);
  const { value } = fromWire<HostMessage & { value: { screenshot: string } }>(answer, page);
  const prompt = { parts: [{ data: value.screenshot }, { data: megabyte('b') }, { data: megabyte('b') }] };

  // The page knows the screenshot from the answer, and the second "b" text repeats the first, so
  // only one megabyte travels.
  const first = ask(page, host, 'small', prompt);
  expect(first.received).toEqual(['small', prompt]);
  expect(first.size).toBeLessThan(1.1 * megabyte('b').length);

  // Both texts are known by now, which leaves only JSON with their places and numbers.
  const second = ask(page, host, prompt);
  expect(second.received).toEqual([prompt]);
  expect(second.size).toBeLessThan(1000);
});

test('only the latest long texts are kept, and the others still arrive', () => {
  const [page, host] = [new PageTexts(), new HostTexts()];
  // Forty different letters, from "A" (65) to "h" (104), so no text is mistaken for another.
  const texts = Array.from({ length: 40 }, (_, at) => megabyte(String.fromCharCode(65 + at)));
  for (const text of texts) ask(page, host, text);
  const [oldest, latest] = [ask(page, host, texts[0]), ask(page, host, texts[39])];
  expect(oldest.received).toEqual([texts[0]]);
  expect(oldest.size).toBeGreaterThan(texts[0]!.length);
  expect(latest.received).toEqual([texts[39]]);
  expect(latest.size).toBeLessThan(1000);
  // The first of all numbers: its text must not stay in the host's memory.
  expect(() => host.find(1)).toThrow();
});
