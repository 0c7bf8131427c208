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
  if (!mayBeTooLarge(base64) || isWholePage(base64) || typeof OffscreenCanvas === 'undefined')
    return undefined;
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
  const size = screenshotSize(base64);
  // The size of a photo stands somewhere within it, and only large cameras make one that is too wide.
  return size ? Math.max(size.width, size.height) > LONGEST_SIDE : base64.length > MOST_CHARS / 4;
}

/** Of a PNG, where it stands in the first bytes. */
function screenshotSize(base64: string): { width: number; height: number } | undefined {
  if (!base64.startsWith('iVBORw0KGgo')) return undefined;
  const header = atob(base64.slice(0, 32));
  const sideAt = (index: number) => (header.charCodeAt(index + 2) << 8) | header.charCodeAt(index + 3);
  return { width: sideAt(16), height: sideAt(20) };
}

// ---- Whole pages

/** Providers make a larger picture as small as this before their models see it. */
const SEEN_SIDE = 1568;
/** Text that is smaller cannot be read. */
const SMALLEST_SCALE = 0.5;
/** No phone is so high, and on their pictures agents point at places. */
const HIGHEST_SCREEN = 2.5;
/** The browser takes no higher ones. */
const HIGHEST_PAGE = 8000;
/** So that a line at the edge stands whole on one of the slices. */
const OVERLAP = 40;

function isWholePage(base64: string): boolean {
  const { width, height } = screenshotSize(base64) ?? { width: 1, height: 1 };
  const isLong = height * SMALLEST_SCALE > SEEN_SIDE && height > width * HIGHEST_SCREEN;
  return isLong && height <= HIGHEST_PAGE;
}

const MOST_KEPT = 4;
const sliced = new Map<string, Promise<string[] | undefined>>();

/**
 * The picture of a whole page as several ones that can be read, from top to bottom, as JPEG. Nothing for any other picture,
 * for servers of the user's own, many of which take only one at a time, and when nobody here can draw.
 */
export async function slicesOf(
  base64: string,
  { provider, modelId }: NamedModel,
): Promise<string[] | undefined> {
  const isOwnServer = provider === 'openai' && !/^(?:gpt|o\d)/.test(modelId);
  if (isOwnServer || typeof OffscreenCanvas === 'undefined' || !isWholePage(base64)) return undefined;
  // What nobody here can draw, the model may read all the same.
  const slices = sliced.get(base64) ?? slice(base64).catch(() => undefined);
  sliced.set(base64, slices);
  for (const picture of [...sliced.keys()].slice(0, -MOST_KEPT)) sliced.delete(picture);
  return slices;
}

async function slice(base64: string): Promise<string[]> {
  const page = await createImageBitmap(new Blob([bytesOf(base64)], { type: 'image/png' }));
  const count = Math.ceil((page.height - OVERLAP) / (SEEN_SIDE - OVERLAP));
  const step = Math.ceil((page.height - OVERLAP) / count);
  const slices = Array.from({ length: count }, async (_, index) => {
    const top = index * step;
    const canvas = new OffscreenCanvas(page.width, Math.min(step + OVERLAP, page.height - top));
    canvas.getContext('2d')?.drawImage(page, 0, -top);
    const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
    return base64Of(new Uint8Array(await blob.arrayBuffer()));
  });
  return Promise.all(slices);
}
