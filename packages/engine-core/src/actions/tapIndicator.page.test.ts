import { base64Of, bytesOf } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { drawTapIndicator } from './tapIndicator.ts';

const SIZE = { width: 1080, height: 2400 };

test.each(['image/png', 'image/jpeg'])('a tap on a picture of type %s gets a red ring', async type => {
  const { context, canvas } = surface();
  context.fillStyle = 'white';
  context.fillRect(0, 0, SIZE.width, SIZE.height);
  const picture = await canvas.convertToBlob({ type });

  const marked = await drawTapIndicator(base64Of(new Uint8Array(await picture.arrayBuffer())), 500, 500);

  const drawn = surface().context;
  drawn.drawImage(await createImageBitmap(new Blob([bytesOf(marked)], { type: 'image/png' })), 0, 0);
  const greenAt = (distance: number) => drawn.getImageData(540, 1200 - distance, 1, 1).data[1];
  expect([30, 34].map(greenAt).every(green => green! < 80)).toBe(true);
  expect([0, 27, 37].map(greenAt).every(green => green! > 240)).toBe(true);
});

function surface() {
  const canvas = new OffscreenCanvas(SIZE.width, SIZE.height);
  return { canvas, context: canvas.getContext('2d')! };
}
