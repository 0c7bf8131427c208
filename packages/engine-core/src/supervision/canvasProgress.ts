export { canvasPixelProgressEnabled } from '../ground/featureFlags.ts';

export const SCREENSHOT_SAMPLE_POINTS = 512;

const FNV_OFFSET_BASIS = 0x811c9dc5;
const FNV_PRIME = 0x01000193;

/** Cheap enough for every screenshot, because it reads only a sample. Tells that a picture changed, not how. */
export function hashScreenshotSample(base64: string): string {
  if (!base64) return '0:0';
  const step = Math.max(1, Math.floor(base64.length / SCREENSHOT_SAMPLE_POINTS));
  let hash = FNV_OFFSET_BASIS;
  const mixIn = (position: number) => {
    hash = Math.imul(hash ^ base64.charCodeAt(position), FNV_PRIME);
  };
  for (let position = 0; position < base64.length; position += step) mixIn(position);
  mixIn(base64.length - 1);
  return `${(hash >>> 0).toString(36)}:${base64.length}`;
}
