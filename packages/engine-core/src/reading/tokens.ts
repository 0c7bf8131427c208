// A text as its words and whole numbers, and where others stand among them.
import { compareAmounts } from './money.ts';
import { type NumberInText, numbersIn, UNSPACED } from './numbers.ts';

export interface Token {
  /** In lower case; a date consists of several. */
  word?: string;
  number?: NumberInText;
  start: number;
  end: number;
}

/**
 * Scripts without blanks have a word in each character, and "v2.5" holds the version 2.5. The marks of "C++", "C#" and
 * "A-" are a part of the name.
 */
const WORD = new RegExp(
  `v(?=\\d)|(?<![\\p{L}\\p{N}])\\p{L}[-−](?![\\p{L}\\p{N}])|${UNSPACED}|(?:(?!${UNSPACED})[\\p{L}\\p{N}])+(?:(?:\\+{1,2}|#)(?![\\p{L}\\p{N}+#]))?`,
  'gu',
);

export function tokensOf(text: string): Token[] {
  const tokens: Token[] = [];
  let end = 0;
  for (const number of [...numbersIn(text), undefined]) {
    for (const { 0: word, index } of text.slice(end, number?.start).matchAll(WORD)) {
      tokens.push({ word: word.toLowerCase(), start: end + index, end: end + index + word.length });
    }
    if (number) tokens.push({ number, start: number.start, end: number.end });
    end = number?.end ?? end;
  }
  return tokens;
}

/** Where all wanted tokens stand one after the other. Whoever looks for several reads the text's own tokens once. */
export const runsIn = (
  text: string,
  wanted: readonly Token[],
  tokens: readonly Token[] = tokensOf(text),
): { start: number; end: number }[] =>
  wanted.length === 0
    ? []
    : tokens.flatMap(({ start }, index) => {
        if (!wanted.every((token, offset) => isCitedBy(tokens[index + offset], token))) return [];
        const { end } = tokens[index + wanted.length - 1]!;
        return isInLongerName(text, start, end) ? [] : [{ start, end }];
      });

const NAME_BEFORE = /[\p{L}\p{N}][-.+]$/u;
const NAME_BEHIND = /^[-.][\p{L}\p{N}]/u;

/** "ORD-1042", of which "ORD-1042-B" is another one. */
const CODE = /^(?=[^\s]*\p{L})(?=[^\s]*\d)[^\s]{4,}$/u;
/** "未完了" is not "完了". */
const DENIED_BEFORE = /[未不非没沒]$/u;

/** "test_user" and "pre-approved" are others than "user" and "approved", and so is "old-report.pdf". */
function isInLongerName(text: string, start: number, end: number): boolean {
  const [before, behind] = [text.slice(Math.max(0, start - 5), start), text.slice(end, end + 2)];
  const run = text.slice(start, end);
  if (DENIED_BEFORE.test(before) && /^\p{Script=Han}/u.test(run)) return true;
  if (CODE.test(run) && (/^-[\p{L}\p{N}]/u.test(behind) || /[\p{L}\p{N}]-$/u.test(before))) return true;
  if (/[\p{L}\p{N}]_$/u.test(before) || /^_[\p{L}\p{N}]/u.test(behind)) return true;
  if (/(?<!\p{L})(?:pre|semi|half|un)-$/iu.test(before)) return true;
  // File names and addresses
  if (!/\p{L}\.\p{L}/u.test(run)) return false;
  return (NAME_BEFORE.test(before) && !before.endsWith('www.')) || NAME_BEHIND.test(behind);
}

function isCitedBy(shown: Token | undefined, wanted: Token): boolean {
  if (!shown) return false;
  if (wanted.word) return shown.word === wanted.word || isCurrencyOf(shown, wanted.word);
  if (!shown.number || !wanted.number) return false;
  // "1.234" cites both of its meanings, "from $1.5M" nothing but itself.
  return shown.number.readings.length > 0
    ? compareAmounts(shown.number, wanted.number) !== 'other'
    : shown.number.text === wanted.number.text && wanted.number.readings.length === 0;
}

/** "Price in EUR" is cited by "Price in EUR 40". */
const isCurrencyOf = ({ number }: Token, word: string): boolean =>
  !!number?.currency && !!number.text.toLowerCase().match(WORD)?.includes(word);
