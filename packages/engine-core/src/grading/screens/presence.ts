// Whether the inventory of a screen holds what a step names. Who takes the inventory does not know what is looked for.
import type { PlanStep } from '@zorvanta/shared-types';
import type { GroundedStateFacts, GroundedStateVerdict } from '../../contracts/grading.ts';
import { tellsRemoval } from '../../reading/absence.ts';
import { snapshotShowsLoadFailure } from '../../reading/loadFailure.ts';
import { denialsIn, isDeniedAt } from '../../reading/negation.ts';
import { ARTICLE, PREPOSITION } from '../../reading/negators.ts';
import { UNSPACED } from '../../reading/numbers.ts';
import { runsIn, type Token, tokensOf } from '../../reading/tokens.ts';

/** What a step wants to see: the value that its author pinned, else the words of its first check. */
export function deriveTargetDescriptor({ text, criteria = [] }: Pick<PlanStep, 'text' | 'criteria'>): string {
  const candidates = [
    ...criteria.map(({ expectedValue }) => expectedValue),
    ...criteria.map(({ check }) => check),
    text,
  ];
  return candidates.find(candidate => candidate?.trim())?.trim() ?? '';
}

// ---- What a target consists of

/** They only say that something is there. */
const STOP_WORDS: ReadonlySet<string> = new Set(
  'the a an of to in on and or with at by for is are be present visible displayed shown appears appear shows show exists exist displays display contains contain see seen'.split(
    ' ',
  ),
);

const HAS_DIGIT = /\d/;
const IS_UNSPACED = new RegExp(`^${UNSPACED}`, 'u');

/** A word, a number or a code of a target. */
interface Piece {
  text: string;
  tokens: Token[];
}

/** Its telling words and whole numbers, in lower case. */
export const significantTargetTokens = (descriptor: string): string[] =>
  piecesOf(descriptor).map(({ text }) => text);

/** Nothing that a step names is longer, and each of its words is looked for in each text of a page. */
const LONGEST_TARGET = 1000;

function piecesOf(target: string): Piece[] {
  const descriptor = target.slice(0, LONGEST_TARGET);
  const groups: Token[][] = [];
  for (const token of tokensOf(descriptor)) {
    const last = groups.at(-1);
    if (last && belongTogether(descriptor, last.at(-1)!, token)) last.push(token);
    else groups.push([token]);
  }
  const pieces = new Map<string, Piece>();
  for (const tokens of groups) {
    const text = descriptor.slice(tokens[0]!.start, tokens.at(-1)!.end).toLowerCase();
    if (isTelling(text) && !pieces.has(text)) pieces.set(text, { text, tokens });
  }
  return [...pieces.values()];
}

/**
 * The parts of "12/05/2025", "5 GB", "A-1042" and "shop.test/a.pdf", or of a text without blanks, only tell something
 * side by side.
 */
function belongTogether(text: string, left: Token, right: Token): boolean {
  const [gap, before, after] = [right.start - left.end, ...[left, right].map(token => tokenIn(text, token))];
  if (!right.word) return false;
  if (gap <= 1 && isUnit(before!, after!)) return true;
  if (!left.word || gap > 1) return false;
  if (gap === 0) return IS_UNSPACED.test(before!) && IS_UNSPACED.test(after!);
  const mark = text[left.end]!;
  return '._@/'.includes(mark) || (mark.trim() !== '' && (HAS_DIGIT.test(before!) || HAS_DIGIT.test(after!)));
}

const tokenIn = (text: string, { start, end }: Token): string => text.slice(start, end);

/** Behind a number, or a letter as in "Plan B". */
function isUnit(before: string, word: string): boolean {
  if (!HAS_DIGIT.test(before)) return /^\p{Lu}$/u.test(word);
  const isSmallWord = [PREPOSITION, ARTICLE].some(words => words.test(word)) || STOP_WORDS.has(word);
  return /^[ap]m$/i.test(word) || (/^\p{L}{1,2}$/u.test(word) && !isSmallWord);
}

const isTelling = (piece: string): boolean =>
  (piece.length >= 3 || HAS_DIGIT.test(piece) || IS_UNSPACED.test(piece)) && !STOP_WORDS.has(piece);

// ---- The comparison

/** Present is only what stands in one place: "3" and "items" apart say nothing about "3 items". */
export function comparePresence(facts: GroundedStateFacts, target: string): GroundedStateVerdict {
  const wanted = piecesOf(target);
  if (wanted.length === 0) return { verdict: 'inconclusive', reason: 'no_target_tokens' };
  const corpus = new Set(
    [...facts.objects, ...facts.text, ...facts.labels].map(fact =>
      fact.replace(/\s+/g, ' ').trim().toLowerCase(),
    ),
  );
  corpus.delete('');
  if (corpus.size === 0) return { verdict: 'inconclusive', reason: 'empty_extraction' };

  let isPartial = false;
  let isSaidGone = false;
  for (const fact of corpus) {
    const held = countHeld(fact, wanted);
    if (held < wanted.length) isPartial ||= held > 0;
    // "Blue shirt was removed from your cart" has every word of a shirt that is not there.
    else if (tellsRemoval(fact, target)) isSaidGone = true;
    // "Delivery not possible"
    else if (deniesTarget(fact, wanted, target)) isPartial = true;
    else return { verdict: 'present', reason: 'all_target_tokens_matched', matchedFact: fact };
  }
  if (isSaidGone) return { verdict: 'absent', reason: 'target_absent' };
  if (isPartial) return { verdict: 'inconclusive', reason: 'ambiguous_partial_match' };
  // What such a page lacks was not read at all.
  return snapshotShowsLoadFailure(facts.text.join('\n'))
    ? { verdict: 'inconclusive', reason: 'empty_extraction' }
    : { verdict: 'absent', reason: 'target_absent' };
}

function deniesTarget(fact: string, wanted: readonly Piece[], target: string): boolean {
  if (denialsIn(fact).length === 0 || denialsIn(target).length > 0) return false;
  const shown = tokensOf(fact);
  return wanted.some(({ tokens }) =>
    runsIn(fact, tokens, shown).every(({ start, end }) => isDeniedAt(fact, start, end)),
  );
}

/** Whether the text holds every telling word of the target, in any order; never for a target without any. */
export function holdsTarget(text: string, target: string): boolean {
  const wanted = piecesOf(target);
  return wanted.length > 0 && countHeld(text.toLowerCase(), wanted) === wanted.length;
}

/** Reading a text word by word takes long, and few texts of a page have any of the letters. */
function countHeld(fact: string, wanted: readonly Piece[]): number {
  const possible = wanted.filter(({ tokens: [{ word } = {}] }) =>
    word ? fact.includes(word) : HAS_DIGIT.test(fact),
  );
  if (possible.length === 0) return 0;
  const shown = tokensOf(fact);
  return possible.filter(({ tokens }) => runsIn(fact, tokens, shown).length > 0).length;
}
