// Shows in which words a long expected text and a long actual one differ.
import { matchInOrder } from '@zorvanta/shared-types';

export interface DiffToken {
  /** One word or several. */
  text: string;
  changed: boolean;
}

export interface WordDiffResult {
  expected: DiffToken[];
  actual: DiffToken[];
  /** From 0 to 1. */
  similarity: number;
}

/** Beyond this many pairs of words the texts are too long to compare while the page waits. */
export const WORD_DIFF_MAX_CELLS = 250_000;

export function wordDiff(expectedText: string, actualText: string): WordDiffResult {
  const [expected, actual] = [wordsOf(expectedText), wordsOf(actualText)];
  const cells = expected.length * actual.length;
  if (cells === 0 || cells > WORD_DIFF_MAX_CELLS) {
    const isChanged = () => true;
    return { expected: tokensOf(expected, isChanged), actual: tokensOf(actual, isChanged), similarity: 0 };
  }
  const pairs = matchInOrder(expected.map(withPlainQuotes), actual.map(withPlainQuotes));
  const seen = new Set(pairs.values());
  return {
    expected: tokensOf(expected, place => !pairs.has(place)),
    actual: tokensOf(actual, place => !seen.has(place)),
    similarity: (2 * pairs.size) / (expected.length + actual.length),
  };
}

const LONG_TEXT = 60;

/** Marked words help where they are few among many. */
export function shouldHighlightWordDiff(expected: string, actual: string, diff: WordDiffResult): boolean {
  return expected.length >= LONG_TEXT && actual.length >= LONG_TEXT && diff.similarity >= 0.5;
}

const wordsOf = (text: string): string[] => text.match(/\S+/g) ?? [];
const withPlainQuotes = (word: string): string => word.replace(/['"„“”‚’‘]/g, '"');

/** Neighbours of one kind are one token. */
function tokensOf(words: readonly string[], isChanged: (place: number) => boolean): DiffToken[] {
  const tokens: DiffToken[] = [];
  words.forEach((word, place) => {
    const last = tokens.at(-1);
    if (last?.changed === isChanged(place)) last.text += ` ${word}`;
    else tokens.push({ text: word, changed: isChanged(place) });
  });
  return tokens;
}
