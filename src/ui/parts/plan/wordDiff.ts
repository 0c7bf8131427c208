// Shows in which words a long expected text and a long actual one differ.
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
    return { expected: join(expected, true), actual: join(actual, true), similarity: 0 };
  }
  const [wanted, seen] = [expected.map(withPlainQuotes), actual.map(withPlainQuotes)];
  const common = commonLengths(wanted, seen);
  const result: WordDiffResult = {
    expected: [],
    actual: [],
    similarity: (2 * common[0]![0]!) / (expected.length + actual.length),
  };
  let [i, j] = [0, 0];
  while (i < expected.length || j < actual.length) {
    if (i < expected.length && j < actual.length && wanted[i] === seen[j]) {
      add(result.expected, expected[i++]!, false);
      add(result.actual, actual[j++]!, false);
    } else if (j === actual.length || (i < expected.length && common[i + 1]![j]! >= common[i]![j + 1]!)) {
      add(result.expected, expected[i++]!, true);
    } else {
      add(result.actual, actual[j++]!, true);
    }
  }
  return result;
}

const LONG_TEXT = 60;

/** Marked words help where they are few among many. */
export function shouldHighlightWordDiff(expected: string, actual: string, diff: WordDiffResult): boolean {
  return expected.length >= LONG_TEXT && actual.length >= LONG_TEXT && diff.similarity >= 0.5;
}

const wordsOf = (text: string): string[] => text.match(/\S+/g) ?? [];
const withPlainQuotes = (word: string): string => word.replace(/['"„“”‚’‘]/g, '"');
const join = (words: string[], changed: boolean): DiffToken[] =>
  words.length > 0 ? [{ text: words.join(' '), changed }] : [];

/** For each pair of places, how many words the rests of both texts have in common in the same order. */
function commonLengths(some: readonly string[], others: readonly string[]): Uint16Array[] {
  const lengths = Array.from({ length: some.length + 1 }, () => new Uint16Array(others.length + 1));
  for (let i = some.length - 1; i >= 0; i--) {
    for (let j = others.length - 1; j >= 0; j--) {
      lengths[i]![j] =
        some[i] === others[j]
          ? lengths[i + 1]![j + 1]! + 1
          : Math.max(lengths[i + 1]![j]!, lengths[i]![j + 1]!);
    }
  }
  return lengths;
}

function add(tokens: DiffToken[], word: string, changed: boolean): void {
  const last = tokens.at(-1);
  if (last?.changed === changed) last.text += ` ${word}`;
  else tokens.push({ text: word, changed });
}
