// Some timers bring the rest of an answer, and others only take a message back or report a visit. Nothing tells them apart
// before their turn, so each kind is waited for until one of its turns has brought nothing.
import { effectWatch } from './effectWatch.ts';
import { readText, withoutNumbers } from './silentState.ts';
import { now } from './time.ts';
import { isRequestToWait } from './waitingSigns.ts';

interface Turn {
  kind: string;
  /** When its timer was started. */
  start: number;
  time: number;
  /** What people could read right before. */
  text: string;
}

/** Words that people could read for a moment. The times are those of the document. */
export interface PassingWords {
  text: string;
  from: number;
  to: number;
}

/** A page that goes on for ever is no answer. */
const MOST_TURNS = 20;
/** More than these are no message but a part of the page that was drawn anew. */
const MOST_WORDS = 3;
const LONGEST_WORDS = 200;

const vain = new Set<string>();
/** Since the last weighing. */
let turns: Turn[] = [];
/** Kinds that have had their turn since the last input. */
let hadTurn = { watch: effectWatch, kinds: new Set<string>() };

/** Call it right before the turn. */
export function noteTurn(kind: string, start: number): void {
  if (hadTurn.watch !== effectWatch) hadTurn = { watch: effectWatch, kinds: new Set() };
  hadTurn.kinds.add(kind);
  if (effectWatch.isArmed && turns.length < MOST_TURNS)
    turns.push({ kind, start, time: now(), text: readText() });
}

/** Also what goes round and round: slides, or a server that is asked again and again. */
export const isInVain = (kind: string): boolean =>
  vain.has(kind) || (hadTurn.watch === effectWatch && hadTurn.kinds.has(kind));

/** Learns from the turns since the last call, and returns what they have taken away before anybody saw it. */
export function weighTurns(): PassingWords[] {
  if (turns.length === 0) return [];
  const first = linesOf(effectWatch.text);
  const last = readText();
  turns.forEach(({ kind, text }, index) => {
    const before = linesOf(text);
    const after = linesOf(turns[index + 1]?.text ?? last);
    const brings = [...after].some(line => !before.has(line) && !first.has(line));
    const removes = [...before].some(line => first.has(line) && !after.has(line));
    if (brings || removes) vain.delete(kind);
    else vain.add(kind);
  });
  // What counts on is the same line with another number. One that is nothing but a number would be gone without it.
  const stays = `${effectWatch.text}\n${last}`;
  const known = linesOf(`${stays}\n${withoutNumbers(stays)}`);
  const passed = new Map<string, PassingWords>();
  for (const { text, start, time } of turns)
    for (const line of linesOf(text))
      if (!known.has(line) && !known.has(withoutNumbers(line).trim()))
        passed.set(line, { text: line, from: start, to: time });
  turns = [];
  const words = [...passed.values()].filter(
    ({ text }) => text.length <= LONGEST_WORDS && !isRequestToWait(text),
  );
  return words.length <= MOST_WORDS ? words : [];
}

const linesOf = (text: string): Set<string> => new Set(text.split('\n').flatMap(line => line.trim() || []));
