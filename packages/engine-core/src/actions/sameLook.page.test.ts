/*
 * Compares pictures drawn on a real canvas, so that looksSame takes its OffscreenCanvas way of
 * reading pixels.
 */
import { base64Of } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { looksSame } from './sameLook.ts';

const screen = async (heart: string): Promise<string> => {
  const canvas = new OffscreenCanvas(1080, 2400);
  const context = canvas.getContext('2d')!;
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.fillStyle = heart;
  // Row 1200 lies well below the 96 rows that are skipped as the status bar.
  context.fillRect(900, 1200, 40, 40);
  return base64Of(new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()));
};

test('in a page, too, only what people can see makes two pictures differ', async () => {
  // The two grays are 238 and 236, within the tolerance of 12.
  const [before, drawnAnew, red] = await Promise.all(['#eee', '#ececec', 'red'].map(screen));
  expect(await looksSame(before!, drawnAnew!)).toBe(true);
  expect(await looksSame(before!, red!)).toBe(false);
});
