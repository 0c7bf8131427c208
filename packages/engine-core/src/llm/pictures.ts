// Not every model reads pictures, and none reads all of them.
import { base64Of, bytesOf } from '@zorvanta/shared-types';
import { saysNoPictures } from '../errors/modelErrors.ts';
import { learned } from './learned.ts';

interface NamedModel {
  provider: string;
  modelId: string;
}

const nameOf = ({ provider, modelId }: NamedModel): string => `${provider}:${modelId}`;

export const readsPictures = (model: NamedModel): boolean => !learned.textOnly.has(nameOf(model));

/** True when the failure says that the model reads text alone. */
export function learnFrom(failure: string, model: NamedModel): boolean {
  const isTextOnly = saysNoPictures(failure);
  if (isTextOnly) learned.textOnly.add(nameOf(model));
  return isTextOnly;
}

export class NoPicturesError extends Error {
  override readonly name = 'NoPicturesError';

  constructor() {
    super('The chosen model reads no pictures');
  }
}

// ---- Their size

/** Counted in base64, of which one provider takes 5 MB. */
const MOST_CHARS = 4_500_000;
const LONGEST_SIDE = 7900;
const STEP = 0.7;

/**
 * Photos are often larger than a provider takes, and would stay in the conversation to spoil every later request. Gives
 * nothing when the picture is small enough, or when nobody here can draw it.
 */
export async function shrunkPicture(base64: string, mediaType: string): Promise<string | undefined> {
  if (!mayBeTooLarge(base64) || typeof OffscreenCanvas === 'undefined') return undefined;
  const bytes = bytesOf(base64);
  const picture = await createImageBitmap(new Blob([bytes], { type: mediaType }));
  let scale = Math.min(1, LONGEST_SIDE / Math.max(picture.width, picture.height));
  if (scale === 1 && base64.length <= MOST_CHARS) return undefined;
  for (;;) {
    const canvas = new OffscreenCanvas(Math.ceil(picture.width * scale), Math.ceil(picture.height * scale));
    canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
    const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.85 });
    const smaller = base64Of(new Uint8Array(await blob.arrayBuffer()));
    if (smaller.length <= MOST_CHARS) return smaller;
    scale *= STEP;
  }
}

function mayBeTooLarge(base64: string): boolean {
  if (base64.length > MOST_CHARS) return true;
  // The size of a photo stands somewhere within it, and only large cameras make one that is too wide.
  if (!base64.startsWith('iVBORw0KGgo')) return base64.length > MOST_CHARS / 4;
  // A whole page as one picture: its width and height stand in the first bytes.
  const header = atob(base64.slice(0, 32));
  const sideAt = (index: number) => (header.charCodeAt(index + 2) << 8) | header.charCodeAt(index + 3);
  return Math.max(sideAt(16), sideAt(20)) > LONGEST_SIDE;
}
