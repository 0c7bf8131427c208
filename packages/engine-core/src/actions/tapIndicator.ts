// Shows people where an agent touched the phone: a red ring on the picture.
import { base64Of, bytesOf } from '@zorvanta/shared-types';
import { isJpeg, ringAt } from './tapRing.ts';

const COLOR = 'rgba(255, 0, 0, 0.85)';

/**
 * Takes a PNG or JPEG picture and a point on the 0-1000 scale. A picture that cannot be drawn on comes back as it was:
 * the mark is a help, not evidence.
 */
export async function drawTapIndicator(base64: string, normX: number, normY: number): Promise<string> {
  try {
    if (typeof OffscreenCanvas !== 'undefined')
      return await drawOnCanvas(base64, context => drawRing(context, normX, normY));
    const { drawOnPixels } = await import('./picturePixels.ts');
    return drawOnPixels(base64, normX, normY);
  } catch (error) {
    console.error('[drawTapIndicator] failed:', error);
    return base64;
  }
}

function drawRing(context: OffscreenCanvasRenderingContext2D, normX: number, normY: number): void {
  const { x, y, radius, stroke } = ringAt(normX, normY, context.canvas);
  context.strokeStyle = COLOR;
  context.lineWidth = stroke;
  context.beginPath();
  context.arc(x, y, radius, 0, 2 * Math.PI);
  context.stroke();
}

export async function drawOnCanvas(
  base64: string,
  draw: (context: OffscreenCanvasRenderingContext2D) => void,
): Promise<string> {
  const bytes = bytesOf(base64);
  const picture = await createImageBitmap(
    new Blob([bytes], { type: isJpeg(bytes) ? 'image/jpeg' : 'image/png' }),
  );
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('No drawing surface');
  context.drawImage(picture, 0, 0);
  picture.close();
  draw(context);
  const marked = await canvas.convertToBlob({ type: 'image/png' });
  return base64Of(new Uint8Array(await marked.arrayBuffer()));
}
