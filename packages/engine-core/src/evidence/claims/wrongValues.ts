// What a claim says that the page shows has to have been on a page of this session.
import { compareAmounts } from '../../reading/money.ts';
import { type NumberInText, numbersIn } from '../../reading/numbers.ts';
import type { OutlineNode } from '../../reading/outline.ts';
import { remembering } from '../../reading/remembering.ts';
import { mentions, normalizeNegativeStateText, quotesIn, wordsOnly } from '../../reading/words.ts';
import { isAsserted } from './asserted.ts';
import type { Refutation } from './rule.ts';

type Page = readonly OutlineNode[];

interface Value {
  text: string;
  start: number;
  end: number;
  number?: NumberInText;
}

/** Quotes and numbers, in the order in which they stand. */
function valuesIn(claim: string): Value[] {
  const quotes = quotesIn(claim).map(({ quote, start, end }): Value => {
    const numbers = numbersIn(quote);
    const isNumber = numbers.length === 1 && !/\p{L}{2}/u.test(quote.replace(numbers[0]!.currency ?? '', ''));
    return { text: quote, start, end, ...(isNumber && { number: numbers[0]! }) };
  });
  const numbers = numbersIn(claim).filter(
    ({ start }) => !quotes.some(quote => start >= quote.start && start < quote.end),
  );
  return [
    ...quotes,
    ...numbers.map(number => ({ text: number.text, start: number.start, end: number.end, number })),
  ].toSorted((one, other) => one.start - other.start);
}

const SHOWS = [
  'messages?|errors?|text|headings?|meldung|fehler|überschrift|texte|titre|mensaje|texto|título',
  'calculates?|computes?|berechnet|calcule|calcula',
  'leads? to|results? in|ends? (?:in|with)|führt zu|mène à|lleva a',
  'shows?|showing|displays?|displaying|reads?|reading|says?|saying|states?|labell?ed|titled|appears? as|(?:is|are|still) (?:shown|displayed)(?: as)?',
  'zeigt|zeigen|steht|lautet|anzeigt|heißt|meldet',
  'affiche(?:nt)?|indique(?:nt)?|dit|montre(?:nt)?',
  'muestran?|dicen?|pone|indican?|aparecen?',
].join('|');
const SHOWN_BEFORE = new RegExp(
  `(?<![\\p{L}])(?:${SHOWS})(?:\\s+(?!of\\s)[\\p{L}]+){0,3}?[\\s:("']*[$€£¥₹]?$`,
  'iu',
);
const SHOWN_BEHIND =
  /^["')\s]*(?:is|are|wird|werden|est|se)\s+(?:shown|displayed|visible|angezeigt|affichée?|muestra)(?!\p{L})/iu;
const INSTEAD_BEHIND =
  /^["')\s]*(?:[$€£¥₹]|\p{Lu}{3}\b)?["',\s]*(?:\p{L}+\s+){0,5}?(?:instead of|rather than|statt|anstatt|anstelle|au lieu|en lugar|en vez)(?!\p{L})/iu;

// ---- Whether a page shows it ----

/** Nobody reads the amounts of a longer text one by one. */
const LONGEST_TEXT = 5000;
const REMEMBERED_CHARS = 500_000;

/** The pages of a session repeat the same texts. */
const readNumbers = remembering(REMEMBERED_CHARS, text => numbersIn(text));
const numbersShownIn = (text: string): NumberInText[] => readNumbers(text.slice(0, LONGEST_TEXT));

function isShownBy(shownText: string, { text, number }: Value): boolean {
  // Part of a date is a number only to those who quote it.
  if (mentions(normalizeNegativeStateText(shownText), normalizeNegativeStateText(text))) return true;
  if (!number) return false;
  return numbersShownIn(shownText).some(
    // Nobody writes the currency into every cell, so its absence is no difference.
    shown =>
      compareAmounts(
        { ...shown, currency: shown.currency ?? number.currency },
        { ...number, currency: number.currency ?? shown.currency },
      ) !== 'other',
  );
}

function isMadeUp(value: Value, pages: readonly Page[]): boolean {
  // The pages of a session repeat most of their texts.
  const texts = new Set(pages.flatMap(page => page.map(({ text }) => text)));
  const isShown =
    [...texts].some(text => isShownBy(text, value)) ||
    (!value.number && pages.some(page => isSpread(page, value.text)));
  return !isShown;
}

/** One text may be spread over several elements, even in the middle of a word. A shortened quote counts by its parts. */
function isSpread(nodes: Page, quote: string): boolean {
  const stream = nodes.map(({ text }) => wordsOnly(text).replaceAll(' ', '')).join('');
  const parts = quote.split(/…|\.{3}/).map(part => wordsOnly(part).replaceAll(' ', ''));
  return parts.every(part => stream.includes(part));
}

// ---- What the claim says of a value

const isShownBehind = (claim: string, { end }: Value): boolean =>
  SHOWN_BEHIND.test(claim.slice(end, end + 40));

/** "The page shows 235", "235 is displayed" */
const isCalledShown = (claim: string, value: Value): boolean =>
  isShownBehind(claim, value) || SHOWN_BEFORE.test(claim.slice(Math.max(0, value.start - 80), value.start));

/** "235 instead of 165" as well */
const isSaidToBeThere = (claim: string, value: Value): boolean =>
  isCalledShown(claim, value) || INSTEAD_BEHIND.test(claim.slice(value.end, value.end + 40));

const isClaimed = (claim: string, value: Value): boolean =>
  isShownBehind(claim, value) || isAsserted(claim, value.number ? value.start : value.start + 1, value.end);

// ---- Values that no page has shown

/** Values that no page of the session has shown, though the claim says so. */
export function findMadeUp(claim: string, pages: readonly Page[]): { quotes: string[]; numbers: string[] } {
  const said = valuesIn(claim).filter(
    // Outlines do not show addresses as people see them.
    value =>
      !value.text.includes('/') &&
      // "It costs 2.50 instead of 2.00" may tell a difference that nobody has to show.
      (value.number ? isCalledShown(claim, value) : isSaidToBeThere(claim, value)) &&
      isClaimed(claim, value),
  );
  const madeUp = said.filter(value => isMadeUp(value, pages));
  const textsOf = (values: Value[]) => [...new Set(values.map(({ text }) => text))];
  return {
    quotes: textsOf(madeUp.filter(({ number }) => !number)),
    numbers: textsOf(madeUp.filter(({ number }) => number)),
  };
}

/** "206.66" for a page that shows 206.6667652130127 */
const beginsLonger = (page: Page, number: string): boolean =>
  /\d[.,]\d{2}/.test(number) && page.some(({ text, value }) => `${text} ${value}`.includes(number));

/** "The server answers with an error 500": what the browser has `recorded`, no page has to show. */
export function findMadeUpNumbers(
  claim: string,
  pages: readonly Page[],
  recorded: string,
): Refutation | undefined {
  const isSeen = (number: string) =>
    mentions(recorded, number) || pages.some(each => beginsLonger(each, number));
  const numbers = findMadeUp(claim, pages).numbers.filter(number => !isSeen(number));
  if (numbers.length === 0) return undefined;
  return {
    reason: 'amount_never_shown',
    isAbsence: true,
    instruction: `The issue says that the page shows ${numbers.join(' and ')}, but no page of this session has shown that. Read the page, and report only what it shows, exactly as it stands there.`,
    isAnsweredBy: text => !numbers.some(number => mentions(text, number)),
  };
}
