/** Similarity from which on two texts count as the same memory. */
export const DEFAULT_THRESHOLD = 0.5;

/** The distinct words of a text. Punctuation inside a word joins its halves. */
export function normalizeTokens(text: string): Set<string> {
  const words = text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_\s]/gu, '')
    .split(/\s+/);
  return new Set(words.filter(word => word !== ''));
}

/** The share of words that both texts have, from 0 to 1. */
export function jaccardSimilarity(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  if (a.size === 0 && b.size === 0) return 0;
  let shared = 0;
  for (const word of a) if (b.has(word)) shared += 1;
  return shared / (a.size + b.size - shared);
}

export function isDuplicateMemory(
  proposed: string,
  existingTexts: readonly string[],
  threshold = DEFAULT_THRESHOLD,
): boolean {
  const words = normalizeTokens(proposed);
  if (words.size === 0) return false;
  return existingTexts.some(existing => jaccardSimilarity(words, normalizeTokens(existing)) >= threshold);
}
