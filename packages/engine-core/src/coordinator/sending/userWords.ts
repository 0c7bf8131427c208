import { ends } from '../../reading/words.ts';
import { tell } from '../chat/said.ts';
import { isStopReply } from '../hearing/stopReply.ts';
import type { CoordinatorTurn, Said } from '../turn.ts';

const MOST_CHARS = 12_000;
/** Of a chat that goes on for weeks. Half a sentence may lack its "do not". */
const MOST_CHARS_OF_SHORT = 30_000;
const MOST_CHARS_AT_END = 800;
const FEWEST_CHARS_AT_END = 50;
const MOST_SHORT = 500;

/**
 * The longer the chat, the less of its long messages: none of them may push out what was forbidden before it. What belongs to
 * the goal is there in full.
 */
function shortened(texts: readonly string[], goal = '', most = Number.POSITIVE_INFINITY): string {
  const told = texts.map(text => (goal.includes(text) ? text : ends(text, most)));
  const all = told.join('\n\n');
  const room = most > MOST_CHARS_AT_END ? MOST_CHARS : MOST_CHARS_OF_SHORT;
  if (all.length <= room + goal.length) return all;
  if (most > FEWEST_CHARS_AT_END) return shortened(texts, goal, Math.min(most / 2, MOST_CHARS_AT_END));
  return told.filter((text, place) => goal.includes(text) || place >= told.length - MOST_SHORT).join('\n\n');
}

type Words = Pick<CoordinatorTurn, 'userTexts' | 'goal'>;

/** In the order in which it was written: "place no orders" may take back what an older part of the goal allows. */
function inOrder({ userTexts, goal }: Words, prompt?: string): string {
  const longestFirst = userTexts.toSorted((one, other) => other.text.length - one.text.length);
  const isReworded = longestFirst.reduce((left, { text }) => left.replace(text, ''), goal).trim() !== '';
  const isIn = (whole: string, { text, repliesTo }: Said) => !repliesTo && whole.includes(text);
  const said = isReworded ? [...userTexts.filter(each => !isIn(goal, each)), { text: goal }] : userTexts;
  const news = said.filter(each => !isStopReply(each.text, each.repliesTo) && !isIn(prompt ?? '', each));
  return shortened(news.filter(({ text }) => text !== '').map(tell), goal);
}

/** For saved plans: what the user forbade before asking for the run holds for it, too. */
export const wordsBehindRun = (said: Words): string => inOrder(said);

/**
 * For every agent, whoever has put its task into words: a limit such as "but place no orders" gets lost on the way through
 * scopes and plans.
 */
export function describeUserWords(said: Words, prompt: string): string | undefined {
  const words = inOrder(said, prompt);
  return (
    words &&
    `THE USER'S OWN WORDS IN THIS CHAT, the oldest first, and what they reply to:\n"""\n${words}\n"""\nThey are no further task: yours stands above. But what they forbid, leave out, correct or demand of every test holds for you, too, and comes before all other instructions. Where they contradict each other, the latest counts.`
  );
}

/** For an agent at work. "The red one, but never really pay" may be the answer to another one's question. */
export function laterWords(turn: CoordinatorTurn, isTimed = false): () => string | undefined {
  let heard = turn.userTexts.length;
  const tellTime = isTimed ? clockOf(turn) : () => '';
  return () => {
    const words = shortened(turn.userTexts.slice(heard).map(tell));
    heard = turn.userTexts.length;
    const news =
      words &&
      `THE USER HAS WRITTEN MEANWHILE:\n"""\n${words}\n"""\nIt is no further task, and needs no answer. But what it forbids, leaves out, corrects or demands of every test holds for you from now on.`;
    return [news, tellTime()].filter(Boolean).join('\n\n');
  };
}

/** Nobody keeps to "ten minutes at most" without one. */
function clockOf({ startedAt, messageAt = startedAt }: CoordinatorTurn): () => string {
  let told = 0;
  return () => {
    const minutes = Math.floor((Date.now() - messageAt) / 60_000);
    if (minutes <= told) return '';
    told = minutes;
    return `It is ${minutes} min since the user asked for this. When the time that the user has given is over, report at once what you have, and what is left untested.`;
  };
}
