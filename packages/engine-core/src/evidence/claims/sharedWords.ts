// Whether two texts speak of the same thing, in whatever forms of its words.
import { wordsOnly } from '../../reading/words.ts';

/** They are in every sentence. */
const COMMON: ReadonlySet<string> = new Set(
  [
    'kein keine keinen keiner ohne sin sans without none',
    'the and for with your this that are was were not has have but from all any can will does did new now page',
    'wird wurde wurden werden been being der die das und ein eine den dem des ist mit auf von nach nicht wird les des est une dans pour sur pas los las una del con por para que',
  ]
    .join(' ')
    .split(' '),
);

/** The words of a text that say what it is about. Scripts without letter cases need fewer signs for a word. */
export const contentWords = (text: string): string[] =>
  wordsOnly(text)
    .split(' ')
    .filter(word => /\p{L}{3}|\p{Lo}{2}/u.test(word) && !COMMON.has(word));

const SHORTEST_STEM = 4;
const LEAST_SHARE = 0.6;

/** "Member" and "members", "Lieferzeit" and "Lieferung" */
function isSameWord(one: string, other: string): boolean {
  if (one === other) return true;
  let stem = 0;
  while (stem < one.length && one[stem] === other[stem]) stem += 1;
  return stem >= SHORTEST_STEM && stem >= Math.max(one.length, other.length) * LEAST_SHARE;
}

export const holdsWord = (words: readonly string[], wanted: string): boolean =>
  words.some(word => isSameWord(word, wanted));
