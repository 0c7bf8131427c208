// Where the ring around a touched point lies, for both ways to draw it.

export const RADIUS_FRACTION = 0.03;
export const STROKE_FRACTION = 0.006;
const THINNEST_STROKE = 2;

/** Position and size of the ring in pixels. Its size follows the width alone, so it is round on any screen. */
export interface Ring {
  x: number;
  y: number;
  radius: number;
  stroke: number;
}

export function ringAt(normX: number, normY: number, size: { width: number; height: number }): Ring {
  return {
    x: Math.round((normX / 1000) * size.width),
    y: Math.round((normY / 1000) * size.height),
    radius: Math.round(size.width * RADIUS_FRACTION),
    stroke: Math.max(THINNEST_STROKE, Math.round(size.width * STROKE_FRACTION)),
  };
}

export function isJpeg([first, second]: Uint8Array): boolean {
  return first === 0xff && second === 0xd8;
}
