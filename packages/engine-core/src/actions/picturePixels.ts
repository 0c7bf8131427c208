// Reads and changes pictures where there is no drawing surface. Pages have one and never load this file.
import { base64Of, bytesOf } from '@zorvanta/shared-types';
import { decode as decodePng, encode as encodePng } from 'fast-png';
import { decode as decodeJpeg, encode as encodeJpeg } from 'jpeg-js';
import type { Rectangle } from '../contracts/mobileService.ts';
import { isJpeg, ringAt } from './tapRing.ts';

const RING_ALPHA = 200 / 255;
const JPEG_QUALITY = 85;
const GRAY = [128, 128, 128, 255];

interface Picture {
  width: number;
  height: number;
  /** Red, green, blue and alpha of each pixel, row after row. */
  data: Uint8Array;
}

/**
 * The point is on the 0-1000 scale. Throws when the picture cannot be read; drawTapIndicator then
 * returns the picture it was given.
 */
export const drawOnPixels = (base64: string, normX: number, normY: number): string =>
  changePixels(base64, picture => drawRing(picture, normX, normY));

/** A JPEG picture comes back as JPEG. */
function changePixels(base64: string, change: (picture: Picture) => void): string {
  const bytes = bytesOf(base64);
  if (!isJpeg(bytes)) {
    const picture = readPng(bytes);
    change(picture);
    // readPng has filled in the alpha by now, so four channels are right even for a picture that
    // came with three.
    return base64Of(encodePng({ ...picture, channels: 4 }));
  }
  const picture = readPixels(bytes);
  change(picture);
  return base64Of(encodeJpeg(picture, JPEG_QUALITY).data);
}

export const readPixels = (bytes: Uint8Array): Picture =>
  isJpeg(bytes) ? decodeJpeg(bytes, { useTArray: true }) : readPng(bytes);

function readPng(bytes: Uint8Array): Picture {
  const { width, height, channels, depth, palette, data } = decodePng(bytes);
  // The copying below counts on three or four one-byte values per pixel; 16-bit, palette and gray
  // pictures are laid out otherwise.
  if (depth !== 8 || palette || channels < 3) throw new Error('The picture is no 8-bit colour PNG');
  if (channels === 4) return { width, height, data: Uint8Array.from(data) };
  // Filled with 255 first, because the loop writes no alpha. Pixel 2 moves bytes 6 to 8 to places
  // 8 to 10, and place 11 stays opaque.
  const withAlpha = new Uint8Array(width * height * 4).fill(255);
  for (let pixel = 0; pixel < width * height; pixel++) {
    withAlpha.set(data.subarray(pixel * 3, pixel * 3 + 3), pixel * 4);
  }
  return { width, height, data: withAlpha };
}

/** Each as shares of the picture's sides. */
export const drawBoxesOnPixels = (base64: string, boxes: readonly Rectangle[]): string =>
  changePixels(base64, ({ width, height, data }) => {
    for (const box of boxes) {
      // Clamped to the picture, so that a box hanging over an edge does not run into the next row.
      // Of 1080 columns, x 0.25 and width 0.5 cover 270 to 809.
      const [left, right] = [box.x, box.x + box.width].map(x =>
        Math.round(Math.min(Math.max(x, 0), 1) * width),
      );
      const [top, bottom] = [box.y, box.y + box.height].map(y =>
        Math.round(Math.min(Math.max(y, 0), 1) * height),
      );
      for (let row = top!; row < bottom!; row++)
        for (let column = left!; column < right!; column++) data.set(GRAY, (row * width + column) * 4);
    }
  });

function drawRing({ width, height, data }: Picture, normX: number, normY: number): void {
  const { x, y, radius, stroke } = ringAt(normX, normY, { width, height });
  const innerRadius = Math.max(1, radius - stroke);
  // The limits cut the ring off at the edges; a column past the right one would land in the next
  // row.
  for (let row = Math.max(0, y - radius); row <= Math.min(height - 1, y + radius); row++) {
    for (let column = Math.max(0, x - radius); column <= Math.min(width - 1, x + radius); column++) {
      const distance = Math.hypot(column - x, row - y);
      // Both ends count: at a width of 1000, radius 30 and stroke 6 paint the distances 24 to 30.
      if (distance >= innerRadius && distance <= radius) blendRed(data, (row * width + column) * 4);
    }
  }
}

/** Lays the half-transparent red over one pixel. */
function blendRed(data: Uint8Array, at: number): void {
  const below = (data[at + 3]! / 255) * (1 - RING_ALPHA);
  // Never less than RING_ALPHA, so the divisions below cannot meet zero. Opaque white turns into
  // 255, 55, 55, 255; a clear pixel into 255, 0, 0, 200.
  const alpha = RING_ALPHA + below;
  data[at] = Math.round((255 * RING_ALPHA + data[at]! * below) / alpha);
  data[at + 1] = Math.round((data[at + 1]! * below) / alpha);
  data[at + 2] = Math.round((data[at + 2]! * below) / alpha);
  data[at + 3] = Math.round(alpha * 255);
}
