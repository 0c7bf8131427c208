import { base64Of, bytesOf } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { shrunkPicture } from './pictures.ts';

async function noisyPicture(width: number, height: number, type: string): Promise<string> {
  const canvas = new OffscreenCanvas(width, height);
  const pixels = new ImageData(width, height);
  const words = new Uint32Array(pixels.data.buffer);
  for (let index = 0; index < words.length; index++) words[index] = (index * 2_654_435_761) | 0xff00_0000;
  canvas.getContext('2d')?.putImageData(pixels, 0, 0);
  const blob = await canvas.convertToBlob({ type, quality: 1 });
  return base64Of(new Uint8Array(await blob.arrayBuffer()));
}

test.each([
  ['a photo of many megabytes', 1500, 1300, 'image/jpeg', true],
  ['a page of 9,000 pixels', 100, 9000, 'image/png', true],
  ['an ordinary screenshot', 400, 300, 'image/png', false],
  ['an ordinary photo', 1200, 900, 'image/jpeg', false],
])(
  '%s is made small enough for every provider, or left alone',
  async (_name, width, height, type, isShrunk) => {
    const picture = await noisyPicture(width, height, type);
    const smaller = await shrunkPicture(picture, type);
    expect(smaller !== undefined).toBe(isShrunk);
    if (!smaller) return;
    expect(smaller.length).toBeLessThan(5_000_000);
    const drawn = await createImageBitmap(new Blob([bytesOf(smaller)], { type: 'image/jpeg' }));
    expect(Math.max(drawn.width, drawn.height)).toBeLessThan(8000);
    expect(drawn.width / drawn.height).toBeCloseTo(width / height, 1);
  },
);
