// Shows people where an agent touched the phone: a red ring on the picture.
import { base64Of, bytesOf } from '@zorvanta/shared-types';

export const RADIUS_FRACTION = 0.03;
export const STROKE_FRACTION = 0.006;
const THINNEST_STROKE = 2;
export const COLOR = 'rgba(255, 0, 0, 0.85)';

/** Position and size of the ring in pixels. Its size follows the width alone, so it is round on any screen. */
export interface Ring {
  x: number;
  y: number;
  radius: number;
  stroke: number;
}

/**
 * Takes a PNG or JPEG picture and a point on the 0-1000 scale. A picture that cannot be drawn on comes back as it was:
 * the mark is a help, not evidence.
 */
export async function drawTapIndicator(base64: string, normX: number, normY: number): Promise<string> {
  try {
    if (typeof OffscreenCanvas !== 'undefined') return await drawWithCanvas(base64, normX, normY);
    const { drawOnPixels } = await import('./tapIndicatorPixels.ts');
    return drawOnPixels(base64, normX, normY);
  } catch (error) {
    console.error('[drawTapIndicator] failed:', error);
    return base64;
  }
}

export async function drawWithCanvas(base64: string, normX: number, normY: number): Promise<string> {
  const bytes = bytesOf(base64);
  const picture = await createImageBitmap(
    new Blob([bytes], { type: isJpeg(bytes) ? 'image/jpeg' : 'image/png' }),
  );
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('No drawing surface');
  context.drawImage(picture, 0, 0);
  picture.close();

  const { x, y, radius, stroke } = ringAt(normX, normY, canvas);
  context.strokeStyle = COLOR;
  context.lineWidth = stroke;
  context.beginPath();
  context.arc(x, y, radius, 0, 2 * Math.PI);
  context.stroke();
  const marked = await canvas.convertToBlob({ type: 'image/png' });
  return base64Of(new Uint8Array(await marked.arrayBuffer()));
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
