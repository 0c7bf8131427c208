// Numbers that only say which thing is meant: "row 3", "order #1042". No such number is what a check is about.
import { AND, CONJUNCTION, OR, PREPOSITION, VERB } from '../../reading/negators.ts';
import { type NumberInText, numbersIn } from '../../reading/numbers.ts';

const NUMBER = '\\d(?:[\\d.,]*\\d)?';
const ORDINAL = '(?:st|nd|rd|th)?';
const KIND = '(?:(?:order|offer|invoice|request) )?';
const PLACE = '(?:line(?: item)?|row|item|step|column|index|entry|record|position|slot)';
const THING =
  '(?:request|requisition|req|order|invoice|ticket|case|issue|reference|transaction|shipment|pr|po|id|document|draft|quote|offer|contract|article|item)';
const UNIT = '(?:day|hour|minute|second|week|month|year|page|star|percent|file|item|row|line|step)s?';

/** For text whose white space is collapsed. */
const SELECTORS = new RegExp(
  `\\b${KIND}${PLACE} ?(?:(?:no|number)\\b\\.? ?)?#? ?${NUMBER}${ORDINAL}\\b|\\b\\d+(?:st|nd|rd|th) ${KIND}${PLACE}\\b`,
  'gi',
);
const IDENTIFIERS = new RegExp(
  [
    `\\b${THING}\\.? ?(?:(?:no|nr|number|id)\\b\\.? ?)?[:–—-]? ?#? ?${NUMBER}${ORDINAL}\\b(?! ?${UNIT}\\b)`,
    `# ?${NUMBER}\\b`,
    '(?<![\\d.,])\\d{6,}(?![.,]?\\d)',
  ].join('|'),
  'gi',
);

const collapse = (text: string): string => text.replace(/\s+/g, ' ');

/** "Showing 1-10 of 45", where only the reader knows which number counts. */
const PARTS_OF_WHOLE =
  /(?<![\d.,])(?:\d[\d.,]{0,12} ?[-–] ?)?\d[\d.,]{0,12} ?(?:(?:out )?of|von|sur|de) ?\d[\d.,]*/gi;

export interface TellingNumber extends NumberInText {
  /** What is counted: "items" in "3 items". */
  kind?: string;
}

/** The numbers that tell something, whichever way they are written there. */
export function tellingNumbersIn(text: string): TellingNumber[] {
  const rest = collapse(text)
    .replace(PARTS_OF_WHOLE, ' ; ')
    .replace(SELECTORS, ' ; ')
    .replace(IDENTIFIERS, ' ; ');
  return distinct(numbersIn(rest)).map(number => ({ ...number, kind: kindBehind(rest, number) }));
}

const NO_KIND = [PREPOSITION, VERB, AND, OR, CONJUNCTION];

export function kindBehind(text: string, { end, currency }: NumberInText): string | undefined {
  const word = /^ (\p{L}{3,30})(?!\p{L})/u.exec(text.slice(end, end + 32))?.[1];
  if (!word || currency) return undefined;
  return NO_KIND.some(pattern => pattern.test(word.toLowerCase())) ? undefined : word;
}

function distinct(numbers: readonly NumberInText[]): NumberInText[] {
  return [...new Map(numbers.map(number => [number.text, number])).values()];
}

/** The distinct numbers of a text, as written. */
export const distinctNumberRuns = (text: string): string[] =>
  distinct(numbersIn(text)).map(({ text }) => text);
