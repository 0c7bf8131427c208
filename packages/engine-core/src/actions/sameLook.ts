// Whether people see a difference between two pictures of a phone: no two are alike to the last point.
import { bytesOf } from '@zorvanta/shared-types';

/** Its clock goes on, whatever anybody does. */
const STATUS_BAR = 0.04;
/** Of 255: edges are not always drawn alike. */
const INVISIBLE = 12;

interface Pixels {
  width: number;
  height: number;
  /** Red, green, blue and alpha of each pixel, row after row. */
  data: ArrayLike<number>;
}

export async function looksSame(one: string, other: string): Promise<boolean> {
  if (one === other || !one || !other) return one === other;
  try {
    const [before, now] = [await pixelsOf(one), await pixelsOf(other)];
    if (before.width !== now.width || before.height !== now.height) return false;
    const first = Math.ceil(now.height * STATUS_BAR) * now.width * 4;
    for (let at = first; at < now.data.length; at++) {
      if (Math.abs(before.data[at]! - now.data[at]!) > INVISIBLE) return false;
    }
    return true;
  } catch {
    return false;
  }
}

async function pixelsOf(base64: string): Promise<Pixels> {
  const bytes = bytesOf(base64);
  if (typeof OffscreenCanvas === 'undefined') {
    const { readPixels } = await import('./picturePixels.ts');
    return readPixels(bytes);
  }
  const picture = await createImageBitmap(new Blob([bytes]));
  const { width, height } = picture;
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  context.drawImage(picture, 0, 0);
  picture.close();
  return context.getImageData(0, 0, width, height);
}
