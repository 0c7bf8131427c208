/*
 * Draws pictures on a real canvas and checks what becomes of them on the way to a model. One test
 * hands noise straight to shrunkPicture, the other sends a blank page through generate and reads
 * the prompt that reaches a fake model. Both decode the result again, so size and shape are
 * measured on the picture and not taken from its header. It needs a browser, for OffscreenCanvas,
 * ImageData and createImageBitmap.
 */
import { base64Of, bytesOf } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { fakeModel, modelAnswer } from './fakeModel.fixture.ts';
import { generate, type ModelCallOptions } from './modelClient.ts';
import { shrunkPicture } from './pictures.ts';

/**
 * Noise is hard to compress, so a few million pixels are enough for a file of megabytes.
 */
async function noisyPicture(width: number, height: number, type: string): Promise<string> {
  const canvas = new OffscreenCanvas(width, height);
  const pixels = new ImageData(width, height);
  const words = new Uint32Array(pixels.data.buffer);
  // The words lie over the bytes of the pixels. The last of the four bytes is alpha where the
  // lowest comes first, so the mask makes every pixel opaque, and the product scatters the
  // colours.
  for (let index = 0; index < words.length; index++) words[index] = (index * 2_654_435_761) | 0xff00_0000;
  canvas.getContext('2d')?.putImageData(pixels, 0, 0);
  const blob = await canvas.convertToBlob({ type, quality: 1 });
  return base64Of(new Uint8Array(await blob.arrayBuffer()));
}

// The tall page is above the 8000 pixels up to which a picture counts as a whole page, so it is
// shrunk and not kept for slicing: 7900 / 9000 makes it about 88 by 7900.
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
    // Nothing came back for the rows that are left alone, so there is nothing to decode.
    if (!smaller) return;
    expect(smaller.length).toBeLessThan(5_000_000);
    const drawn = await createImageBitmap(new Blob([bytesOf(smaller)], { type: 'image/jpeg' }));
    expect(Math.max(drawn.width, drawn.height)).toBeLessThan(8000);
    // Both sides are rounded up, which moves the ratio a little; one decimal place leaves room for
    // that.
    expect(drawn.width / drawn.height).toBeCloseTo(width / height, 1);
  },
);

/** As a provider shows it to its model. */
const SEEN_SIDE = 1568;

// 5506 pixels give ceil((5506 - 40) / (1568 - 40)) = 4 slices. The phone is long enough with 3200,
// but not higher than 2.5 times its width, which is 3600, so it stays whole.
test.each([
  ['the picture of a whole page', 1280, 5506, 'gemini-flash-latest', 4],
  ['the screen of a phone', 1440, 3200, 'gemini-flash-latest', 1],
  ['an ordinary screenshot', 1280, 720, 'gemini-flash-latest', 1],
])('a model can read %s', async (_name, width, height, modelId, count) => {
  const canvas = new OffscreenCanvas(width, height);
  // A browser may refuse to encode a canvas that has no context yet.
  canvas.getContext('2d');
  const picture = base64Of(new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()));
  let asked: ModelCallOptions['prompt'] = [];
  const model = fakeModel(async ({ prompt }) => {
    asked = prompt;
    return modelAnswer([{ type: 'text', text: 'Seen' }]);
  }, modelId);
  await generate({ model, messages: [{ role: 'user', content: [{ type: 'image', image: picture }] }] });

  const [message] = asked;
  const pictures = (message?.role === 'user' ? message.content : []).filter(({ type }) => type === 'file');
  const drawn = await Promise.all(
    pictures.map(part => createImageBitmap(new Blob([bytesOf(String('data' in part && part.data))]))),
  );
  expect(drawn).toHaveLength(count);
  for (const { width: seen, height: high } of drawn) {
    expect(seen).toBe(width);
    // The unsliced phone is the tightest case: 1568 / 3200 is 0.49.
    expect(SEEN_SIDE / high).toBeGreaterThan(0.48);
  }
  // Nothing is missing between them.
  expect(drawn.reduce((sum, { height: high }) => sum + high, 0)).toBeGreaterThanOrEqual(height);
});
