/*
 * Draws on real canvases and reads single pixels back, to check the tap ring and the gray boxes at
 * the size of a phone screen. The colours are compared on either side of each expected edge.
 */
import { base64Of, bytesOf } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { drawBoxes } from './coverSecrets.ts';
import { drawTapIndicator } from './tapIndicator.ts';

const SIZE = { width: 1080, height: 2400 };

test.each(['image/png', 'image/jpeg'])('a tap on a picture of type %s gets a red ring', async type => {
  const { context, canvas } = surface();
  context.fillStyle = 'white';
  context.fillRect(0, 0, SIZE.width, SIZE.height);
  const picture = await canvas.convertToBlob({ type });

  const marked = await drawTapIndicator(base64Of(new Uint8Array(await picture.arrayBuffer())), 500, 500);

  const drawn = surface().context;
  // The canvas way of drawing gives back a PNG, whichever type went in.
  drawn.drawImage(await createImageBitmap(new Blob([bytesOf(marked)], { type: 'image/png' })), 0, 0);
  // The tap at 500, 500 lies at pixel 540, 1200, and the distance is measured straight up from
  // there.
  const greenAt = (distance: number) => drawn.getImageData(540, 1200 - distance, 1, 1).data[1];
  // Radius 32 and a stroke of 6 around it reach from 29 to 35, so 30 and 34 are red, while 27 and
  // 37 stay white.
  expect([30, 34].map(greenAt).every(green => green! < 80)).toBe(true);
  expect([0, 27, 37].map(greenAt).every(green => green! > 240)).toBe(true);
});

test('what no picture may show gets a box', async () => {
  const { context, canvas } = surface();
  context.fillStyle = 'white';
  context.fillRect(0, 0, SIZE.width, SIZE.height);
  const picture = base64Of(new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()));
  const covered = await drawBoxes(picture, [{ x: 0.25, y: 0.5, width: 0.5, height: 0.25 }]);
  context.drawImage(await createImageBitmap(new Blob([bytesOf(covered)])), 0, 0);
  // The box spans columns 270 to 809 and rows 1200 to 1799. Two points lie just inside opposite
  // corners, one left of it and one above.
  const redAt = (x: number, y: number) => context.getImageData(x, y, 1, 1).data[0];
  expect([redAt(271, 1201), redAt(809, 1799), redAt(269, 1500), redAt(540, 1199)]).toEqual([
    128, 128, 255, 255,
  ]);
});

function surface() {
  const canvas = new OffscreenCanvas(SIZE.width, SIZE.height);
  return { canvas, context: canvas.getContext('2d')! };
}
