// What a text says that ought to be there. Who reports a fault names the right value beside the wrong one.
import { matcherOf } from './negators.ts';
import { wordsFor } from './vocabulary.ts';

const INSTEAD = 'instead of|rather than|statt|anstatt|anstelle|au lieu|plutôt que|en lugar|en vez';
/** Behind them a text tells how things are. */
const BUT = matcherOf(wordsFor('but'));

const WISHED_BEFORE = matcherOf(wordsFor('expected'));
/** It reaches to the next value: "Instead of €54 the page shows €18". */
const INSTEAD_BEFORE = new RegExp(`(?<!\\p{L})(?:${INSTEAD})(?!\\p{L})[^\\d]*$`, 'iu');
const WISHED_BEHIND =
  /^["')\s]*(?:(?:is|are|was|were|ist|war|wird|wurde) )?(?:expected|correct|right|erwartet|richtig)(?!\p{L})/iu;
const REACH = 100;

/** Whether the text wants the words from `start` to `end`, and does not say that they are there. */
export function isWishedAt(text: string, start: number, end: number): boolean {
  if (WISHED_BEHIND.test(text.slice(end, end + REACH))) return true;
  const sentence = text
    .slice(Math.max(0, start - REACH), start)
    .split(/[.!?;]\s|\n/)
    .at(-1)!;
  const before = sentence.split(BUT).at(-1)!;
  // "It should be 54 rather than 18" turns around what is wanted.
  return WISHED_BEFORE.test(before) !== INSTEAD_BEFORE.test(before);
}
