/*
 * Runs drawTapIndicator from encoded picture to encoded picture and decodes the result to look at
 * single pixels. PNG keeps exact values, so the ring is checked to the pixel there, while JPEG
 * allows only a rough comparison.
 */
import { base64Of, bytesOf } from '@zorvanta/shared-types';
import { decode as decodePng, encode as encodePng } from 'fast-png';
import { decode as decodeJpeg, encode as encodeJpeg } from 'jpeg-js';
import { expect, test, vi } from 'vitest';
import { drawTapIndicator } from './tapIndicator.ts';

// Node has no drawing surface, so these run on the bare pixels.

const size = { width: 1000, height: 400 };
/**
 * Over a clear pixel the blending leaves pure red with the ring's own alpha.
 */
const RING_RED = [255, 0, 0, 200];

test('a tap gets a ring of the given thickness, and nothing else is touched', async () => {
  const clear = base64Of(
    encodePng({ ...size, channels: 4, data: new Uint8Array(size.width * size.height * 4) }),
  );
  const { data, ...marked } = decodePng(bytesOf(await drawTapIndicator(clear, 500, 500)));
  const pixelAt = (x: number, y: number) => [...data.subarray((y * 1000 + x) * 4, (y * 1000 + x) * 4 + 4)];
  expect(marked).toMatchObject(size);
  // A width of 1000 gives radius 30 and stroke 6, so the ring covers 24 to 30 around pixel 500,
  // 200.
  for (const distance of [24, 30]) expect(pixelAt(500 + distance, 200)).toEqual(RING_RED);
  for (const distance of [0, 23, 31]) expect(pixelAt(500, 200 - distance)).toEqual([0, 0, 0, 0]);
});

test('a JPEG stays one, and a ring in the corner is cut off', async () => {
  const white = encodeJpeg({ ...size, data: new Uint8Array(size.width * size.height * 4).fill(255) }, 90);
  const marked = decodeJpeg(bytesOf(await drawTapIndicator(base64Of(white.data), 0, 0)), { useTArray: true });
  // Column 27 of the top row is the middle of the ring around the corner.
  const [red, green] = marked.data.subarray(27 * 4);
  expect(red! - green!).toBeGreaterThan(150);
});

test('what is no picture comes back as it was', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  for (const text of ['', 'AAAA', 'no base64!']) expect(await drawTapIndicator(text, 1, 1)).toBe(text);
  // The failures are swallowed, so only the log shows that each of the three texts was tried and
  // given up.
  expect(log).toHaveBeenCalledTimes(3);
});
