// Issues quote what the page shows. A quote that is nowhere on the page was made up.
import {
  type ClaimArgs,
  clauseAround,
  normalizeNegativeStateText,
  quotesIn,
  textOf,
  wordsOnly,
} from './claimText.ts';

/** A page with less text is still loading, or is drawn rather than written. */
export const VISIBLE_QUOTE_MIN_SNAPSHOT_CHARS = 40;

const FILE_OR_ADDRESS =
  /\/|\.(?:png|jpe?g|gif|webp|svg|pdf|csv|xlsx?|docx?|pptx?|txt|json|xml|html?|zip|mp4|mov|log)\b/i;

const SAYS_VISIBLE =
  /\b(?:visible|show(?:s|ing)?|display(?:s|ing)|render(?:s|ing)?|appear(?:s|ing)?|present|read(?:s|ing)?|(?:is|are|being|still)\s+(?:displayed|rendered|shown))\b/i;
const SAYS_GONE =
  /\b(?:no|not|never|missing|absent|without|none|disappear(?:s|ed)?|vanish(?:es|ed)?|gone|lost|fails? to|closes?|auto-?hides?|auto-?dismiss(?:es)?|dismiss(?:es|ed)?|fades?|flash(?:es)?|briefly|momentarily|[a-z]+n['’]t)\b/i;
/** By now they may have closed by themselves. */
const PASSING_SURFACE =
  /\b(?:toast|notification|snack ?bar|tooltip|dialog|modal|pop-?up|banner|flash|alert)\b/i;
const SAYS_EXPECTED = /\b(?:instead|rather|expected|supposed to|should)\b/i;

/** The quotes that an issue says are visible now and that the page outline lacks; null when none is missing. */
export function visibleQuoteMissingFromSnapshot(
  args: ClaimArgs,
  snapshot: string | null | undefined,
  snapshotKind: string | null | undefined,
): { missing: string[] } | null {
  const screen = normalizeNegativeStateText(snapshot);
  if (snapshotKind !== 'full' || screen.length < VISIBLE_QUOTE_MIN_SNAPSHOT_CHARS) return null;
  const quotes = new Map<string, string>();
  for (const text of [args.title, args.description]) {
    for (const quote of quotesSaidToBeVisible(textOf(text))) {
      const key = normalizeNegativeStateText(quote);
      if (!quotes.has(key)) quotes.set(key, quote);
    }
  }
  if (quotes.size === 0) return null;
  const lines = flattenAriaSnapshot(snapshot ?? '');
  const spaced = wordsOnly(lines.join(' '));
  // One text may be spread over several elements, even in the middle of a word.
  const stream = wordsOnly(lines.join('')).replaceAll(' ', '');
  const isShown = (quote: string) => {
    const words = wordsOnly(quote);
    return (
      screen.includes(normalizeNegativeStateText(quote)) ||
      (words !== '' && (spaced.includes(words) || stream.includes(words.replaceAll(' ', ''))))
    );
  };
  const missing = [...quotes.values()].filter(
    // A shortened quote ("Your session has…") counts by its parts.
    quote => !quote.split(/…|\.{3}/).every(part => part.trim() === '' || isShown(part)),
  );
  return missing.length > 0 ? { missing } : null;
}

function quotesSaidToBeVisible(text: string): string[] {
  return quotesIn(text).flatMap(({ quote, start, end }) => {
    if (quote.length < 2 || FILE_OR_ADDRESS.test(quote)) return [];
    const { clause, before } = clauseAround(text, start, end);
    // What the quote itself says is no statement about it: 'Page shows "No results"'.
    const about = clause.replace(text.slice(start, end), ' ');
    const isClaim =
      SAYS_VISIBLE.test(about) &&
      !SAYS_GONE.test(about) &&
      !PASSING_SURFACE.test(about) &&
      !SAYS_EXPECTED.test(before);
    return isClaim ? [quote] : [];
  });
}

/** The texts of an outline's lines, without roles, states and references. */
export function flattenAriaSnapshot(snapshot: string): string[] {
  return snapshot
    .split(/\r?\n/)
    .map(line =>
      line
        .replace(/^\s*-\s/, '')
        .replace(/\[[^[\]]*\]/g, ' ')
        .replace(/^\s*[a-z]+\s*/i, '')
        .replace(/^:\s*/, '')
        .replaceAll('"', ' ')
        .trim()
        .replace(/:$/, '')
        .trim(),
    )
    .filter(Boolean);
}

export function visibleQuoteGroundingInstruction(missing: readonly string[]): string {
  const quotes = missing.map(quote => `"${quote}"`).join(', ');
  return `The issue claims the text ${quotes} is visible on screen, but the current page snapshot does not contain it. Re-observe the screen and either quote the EXACT text that is actually rendered, or drop the visibility claim and describe what you truly see. Only report the issue once a quoted literal matches what is on the page.`;
}
