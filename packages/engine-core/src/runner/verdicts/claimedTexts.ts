// Which words of a note or a check are meant letter by letter, so that a page has to show them.
import { isDifference } from '../../grading/values/wantedValues.ts';
import { checkTextAssertsAbsence } from '../../reading/absence.ts';
import { citationSubstantiates } from '../../reading/citations.ts';
import { amountOf, compareAmounts } from '../../reading/money.ts';
import { isDeniedAt, matcherOf } from '../../reading/negation.ts';
import { MONTH, numbersIn } from '../../reading/numbers.ts';
import { extractUrlLiterals } from '../../reading/urls.ts';
import { quotesIn, unifyQuotes } from '../../reading/words.ts';
import { isCount } from './seenTexts.ts';

/** Models quote outlines as they read them: "Milk [checked]" */
const STATES = / ?\[[\w-]+(?:=[^\]]*)?\]/g;

/** What a quotation leaves out or open: "Order #<number> … placed" */
const GAPS = /…|\.{3}|<[^<>]*>|\{[^{}]*\}/;

/** Without those that the text says are not there. */
function quotesOf(text = ''): string[] {
  const plain = unifyQuotes(text);
  return quotesIn(plain)
    .filter(({ start, end }) => !/\s/.test(plain[start + 1]!) && !isDeniedAt(plain, start, end))
    .flatMap(({ quote }) => quote.replace(STATES, '').split(GAPS))
    .filter(quote => /[\p{L}\p{N}]/u.test(quote) && !isCount(quote));
}

const SAYS = new RegExp(
  `${matcherOf('says?|reads?|shows?|displays?|lists?|contains?|zeigt|lautet|enthält|affiche|indique|contient|muestra|dice|contiene').source}(?: \\p{L}+){0,2} ?$`,
  'iu',
);

/** "The list shows "Quinn"": that the name once stood in a form does not make it so. */
export function isWantedBy(check: string, text: string): boolean {
  const plain = unifyQuotes(check);
  return quotesIn(plain).some(
    ({ quote, start }) => SAYS.test(plain.slice(0, start)) && citationSubstantiates(text, quote),
  );
}

/** The page looks "clean", and the balance has gone down by "€50": such words need not stand anywhere. */
export const isOwnWord = (quote: string, check: string): boolean =>
  (/^\p{Ll}+$/u.test(quote) && !citationSubstantiates(check, quote)) || isDifferenceIn(check, quote);

function isDifferenceIn(check: string, text: string): boolean {
  const amount = amountsIn(text).length > 0 && amountOf(text);
  return (
    !!amount &&
    numbersIn(check).some(
      wanted => compareAmounts(amount, wanted) !== 'other' && isDifference(check, wanted.start, wanted.end),
    )
  );
}

/** What is meant letter by letter. */
export const textsIn = (text: string | undefined): string[] => [
  ...quotesOf(text),
  ...extractUrlLiterals(text),
  ...amountsIn(text),
];

/** A text that is nothing but an amount of money. */
export function amountsIn(text = ''): string[] {
  const amount = amountOf(text);
  return amount?.currency && amount.text === text.trim() ? [amount.text] : [];
}

/** What cannot have been counted or put in other words: an identifier, a mail address, an exact figure. */
const EXACT = /^(?=\S*(?:@|\d{4}|\d[.,:/-]\d|[\p{L}#]-?\d|\d\p{L}))[^\s"'=]{3,80}$/u;

/** A value that the agent gives as observed, where it has to stand somewhere as it is. */
export const exactValueIn = (observed = ''): string[] =>
  EXACT.test(observed.trim()) ? [observed.trim()] : [];

const ENDS_IN_PATH = new RegExp(
  `${matcherOf('urls?|address|adresse|dirección|(?:redirect|navigat|weitergeleitet|redirig)\\p{L}*').source}.*\\s(/[\\p{L}\\p{N}][\\w./-]*?)[.]?$`,
  'iu',
);

/** "The address contains /thank-you": such a path is in the browser's address, or the check does not hold. */
export function pathsIn(check: string): string[] {
  const [, path] = ENDS_IN_PATH.exec(check.trim()) ?? [];
  return path && !checkTextAssertsAbsence(check, path) ? [path] : [];
}

const TIME = `\\d{1,2}[:.]\\d{2}(?: ?[ap]\\.?m\\.?)?(?![\\d:.]*\\d)`;
const DAY = `\\d{1,2}(?:st|nd|rd|th|\\.)? (?:of |de )?${MONTH}|${MONTH} \\d{1,2}(?!\\d)`;
/** "At 9:00" and "on 14 March", but not "before 9:00". */
const WHEN = new RegExp(
  `(?<=(?<!\\p{L})(?:at|on|um|am|à|le|el|a las) (?:\\p{L}+day,? |\\p{L}+tag,? (?:dem )?|the )?)(?:(?<=at |um |à |las )${TIME}|${DAY})`,
  'giu',
);

/** Days and times that the check names. */
export const timesIn = (check: string): string[] =>
  [...check.matchAll(WHEN)].map(([text]) => text).filter(text => !checkTextAssertsAbsence(check, text));
