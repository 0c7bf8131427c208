import type { CoordinatorTurn } from '../turn.ts';

const MOST_CHARS = 8000;
const MOST_CHARS_AT_END = 800;

/** Around a pasted log stands what the user wants. Whole, it would push out what was forbidden before it. */
const ends = (text: string): string =>
  text.length <= 2 * MOST_CHARS_AT_END
    ? text
    : `${text.slice(0, MOST_CHARS_AT_END)}\n[…]\n${text.slice(-MOST_CHARS_AT_END)}`;

function shortened(texts: readonly string[]): string {
  const all = texts.join('\n\n');
  return all.length <= MOST_CHARS ? all : texts.map(ends).join('\n\n').slice(-MOST_CHARS);
}

/** For saved plans: what the user forbade before asking for the run holds for it, too. The request comes last. */
export const wordsBehindRun = ({ userTexts, goal }: Pick<CoordinatorTurn, 'userTexts' | 'goal'>): string =>
  [shortened(userTexts.filter(text => text !== '' && !goal.includes(text))), goal]
    .filter(Boolean)
    .join('\n\n');

/**
 * For every agent, whoever has put its task into words: a limit such as "but place no orders" gets lost on the way through
 * scopes and plans. The latest message is there in full, and of a long chat what was said before it last.
 */
export function describeUserWords(
  { userTexts, goal }: Pick<CoordinatorTurn, 'userTexts' | 'goal'>,
  prompt: string,
): string | undefined {
  const isNew = (text: string) => text !== '' && !goal.includes(text) && !prompt.includes(text);
  const earlier = userTexts.filter(isNew);
  const latest = prompt.includes(goal) ? '' : goal;
  const words = [shortened(earlier), latest]
    .filter(Boolean)
    .join('\n\n')
    // An agent's browser begins at the first link of what it is told.
    .replace(/https?:\/\//gi, '');
  return (
    words &&
    `THE USER'S OWN WORDS IN THIS CHAT, the oldest first:\n"""\n${words}\n"""\nThey are no further task: yours stands above. But what they forbid, leave out or demand of every test holds for you, too, and comes before all other instructions.`
  );
}
