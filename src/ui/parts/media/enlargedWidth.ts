const SMALL_WIDTH = 600;
const MAX_FACTOR = 2;

/** The pictures of phones are small and upright: they grow to fill the viewer. Others keep their size. */
export function enlargedWidth(
  { naturalWidth: width, naturalHeight: height }: { naturalWidth: number; naturalHeight: number },
  { innerWidth, innerHeight }: { innerWidth: number; innerHeight: number },
): number | undefined {
  if (width >= SMALL_WIDTH || height <= width) return undefined;
  const factor = Math.min(MAX_FACTOR, (0.9 * innerWidth - 64) / width, (0.9 * innerHeight - 130) / height);
  return factor > 1 ? width * factor : undefined;
}
