// Checks about a change or a number of things, decided by the inventories of the screens before and after.
import type { PlanStep } from '@zorvanta/shared-types';
import type {
  AssertionKind,
  GroundedStateFacts,
  GroundedStateVerdict,
  ShadowVerdict,
} from '../../contracts/grading.ts';
import { amountOf } from '../../reading/money.ts';
import { matcherOf } from '../../reading/negation.ts';
import { AND, CONJUNCTION, OR, PREPOSITION, VERB } from '../../reading/negators.ts';
import { numbersIn } from '../../reading/numbers.ts';
import { recognizeTypedAtom } from '../values/typedAtoms.ts';
import { comparePresence, deriveTargetDescriptor, significantTargetTokens } from './presence.ts';

// ---- What a check is about

const CHANGES =
  '(?:chang|updat|renam|replac|increas|decreas)(?:es?|ed|ing)|modif(?:y|ies|ied|ying)|(?:in|de)crement(?:s|ed)?|edit(?:s|ed|ing)?|became|becomes';
const MODIFICATION = matcherOf(`${CHANGES}|set to|turned into|now (?:shows?|reads?|displays?|has|contains?)`);

export const checkTextAssertsModification = (text: string | undefined): boolean =>
  MODIFICATION.test(text ?? '');

const COUNTING = matcherOf(
  'exactly|precisely|count(?:s|ed)?|total(?:s|ing|led)?|number\\s+of|how\\s+many|there\\s+(?:are|is)',
);
/**
 * Up to three digits, so that a year such as 2025 does not pass for a number of things.
 */
const SMALL_NUMBER = /^\d{1,3}$/;

/**
 * Needs both a counting word and a small number. A number with a hyphen right behind it, as in
 * "3-day trial", describes a thing and does not count.
 */
export const checkTextAssertsCount = (text: string | undefined): boolean =>
  COUNTING.test(text ?? '') &&
  numbersIn(text!).some(number => SMALL_NUMBER.test(number.text) && text![number.end] !== '-');

/** The words that tell of the change or the number. Pinned values say too little about either. */
export function deriveDifferentialTarget(
  step: Pick<PlanStep, 'text' | 'criteria'>,
  kind: AssertionKind,
): string {
  // For these two kinds the first text with a digit wins, the checks before the step's own text.
  // Other kinds, and texts without digits, fall back to the general descriptor, which prefers a
  // pinned value.
  const isNumeric = kind === 'modification' || kind === 'count';
  const texts = isNumeric ? [...(step.criteria ?? []).map(({ check }) => check), step.text] : [];
  return texts.find(text => /\d/.test(text)) ?? deriveTargetDescriptor(step);
}

// ---- Counting

export interface CountTarget {
  count: number;
  /** Names what is counted. */
  kindTokens: string[];
}

/** "Changes to 4" wants 4, while a limit such as "up to 4" wants no number of its own. */
const BECOMES = new RegExp(matcherOf(`(?:${CHANGES}|set|turned) (?:in)?to`).source, 'giu');

/** Nothing when the text names no number of things, or several. */
export function parseCountTarget(descriptor: string): CountTarget | undefined {
  // Single blanks are what the patterns in `kindBeside` expect. "Number of buttons changed to 4"
  // becomes "Number of buttons is 4" here.
  const text = descriptor.replace(/\s+/g, ' ').replace(BECOMES, 'is');
  const atom = recognizeTypedAtom(text);
  const number = atom?.matchType === 'number' ? amountOf(atom.value) : undefined;
  // The first reading is taken, and -1 stands in for a missing one so that the next check rejects
  // it along with fractions and amounts of money.
  const [count = -1] = number?.readings ?? [];
  if (!number || number.currency || !Number.isInteger(count) || count < 0) return undefined;
  const start = text.indexOf(number.text);
  const kindTokens = kindBeside(text.slice(0, start), text.slice(start + number.text.length));
  return kindTokens.length > 0 ? { count, kindTokens } : undefined;
}

const ENDS_KIND = [PREPOSITION, VERB, AND, OR, CONJUNCTION];
/**
 * Bounds the text on either side of the number that the patterns below have to search.
 */
const LONGEST_KIND = 100;

/** "2 buttons in the dialog", "the number of buttons is 2", "Buttons: 2" */
function kindBeside(before: string, behind: string): string[] {
  // The words right behind the number are tried first, then the two forms in front of it. For "the
  // number of buttons is 2" the second form captures "buttons is", and "is" is dropped afterwards.
  const phrase =
    /^(?: [\p{L}-]+)+/u.exec(behind.slice(0, LONGEST_KIND))?.[0] ??
    /\bnumber of ([\p{L} -]+)$/iu.exec(before.slice(-LONGEST_KIND))?.[1] ??
    /([\p{L} -]+): ?$/u.exec(before.slice(-LONGEST_KIND))?.[1] ??
    '';
  const words = phrase.trim().toLowerCase().split(' ');
  // The phrase is cut at the first word that cannot belong to the name. If that is its very first
  // word, no tokens remain and the caller finds no count target.
  const end = words.findIndex(word => ENDS_KIND.some(ending => ending.test(word)));
  return significantTargetTokens(words.slice(0, end < 0 ? undefined : end).join(' '));
}

/** The same for "row" and "rows", "checkbox" and "checkboxes". */
function stem(token: string): string {
  // The result need not be a word: "table" and "tables" both become "tabl". So both sides of a
  // comparison have to go through here. Words of up to three letters, such as "bus", keep their
  // ending.
  const word = token.toLowerCase();
  return word.length > 3 ? word.replace(/(?:es?|s)$/, '') : word;
}

/**
 * Nothing when the inventory has no such kind, or several that disagree. All of the words have to fit: how many buttons
 * there are says nothing about the red ones.
 */
export function findCount({ counts }: GroundedStateFacts, kindTokens: readonly string[]): number | undefined {
  // `every` holds for an empty list, so without this check no words at all would fit every kind.
  if (kindTokens.length === 0) return undefined;
  const found = Object.entries(counts).flatMap(([kind, count]) => {
    const named = significantTargetTokens(kind).map(stem);
    return kindTokens.every(token => named.includes(stem(token))) ? [count] : [];
  });
  // Several fitting kinds are fine as long as they agree: 3 and 3 give 3, while 3 and 5 give
  // nothing. Callers have to compare with undefined, since 0 would be a count too.
  return new Set(found).size === 1 ? found[0] : undefined;
}

// ---- The comparisons

export interface Differential {
  verdict: ShadowVerdict;
  reason: string;
  /**
   * The presences are filled in by the comparisons that look for a target, the counts by those
   * that count. `beforeCount` stays out when just the screen after is counted.
   */
  beforePresence?: GroundedStateVerdict['verdict'];
  afterPresence?: GroundedStateVerdict['verdict'];
  beforeCount?: number;
  afterCount?: number;
  expectedCount?: number;
}

function compareCount(after: GroundedStateFacts, target: string): Differential {
  const wanted = parseCountTarget(target);
  if (!wanted) return { verdict: 'inconclusive', reason: 'no_count_target' };
  const afterCount = findCount(after, wanted.kindTokens);
  const counts = { afterCount, expectedCount: wanted.count };
  // Has to come before the comparison of numbers, where an unknown count would differ from the
  // wanted one and turn into a failure.
  if (afterCount === undefined) {
    return { verdict: 'inconclusive', reason: 'after_count_unresolved', ...counts };
  }
  return afterCount === wanted.count
    ? { verdict: 'would_pass', reason: 'confirmed_count', ...counts }
    : { verdict: 'would_fail', reason: 'after_count_mismatch', ...counts };
}

/**
 * A target that is missing afterwards proves a removal only if it was seen before, so the earlier
 * screen is judged first. Without that sighting the result is inconclusive, whatever the later
 * screen shows.
 */
function compareAbsenceDifferential(
  before: GroundedStateFacts,
  after: GroundedStateFacts,
  target: string,
): Differential {
  const presences = presencesOf(before, after, target);
  const { beforePresence, afterPresence } = presences;
  if (beforePresence !== 'present') {
    return { verdict: 'inconclusive', reason: 'cannot_establish_before_presence', ...presences };
  }
  if (afterPresence === 'present') {
    return { verdict: 'would_fail', reason: 'target_still_present', ...presences };
  }
  return afterPresence === 'absent'
    ? { verdict: 'would_pass', reason: 'confirmed_absent', ...presences }
    : { verdict: 'inconclusive', reason: 'after_unreadable', ...presences };
}

function compareModificationDifferential(
  before: GroundedStateFacts,
  after: GroundedStateFacts,
  target: string,
): Differential {
  // A number with a kind, as in "changed to 4 rows", is decided by counting. Anything else is
  // looked for as the new value on both screens.
  const wanted = parseCountTarget(target);
  if (wanted) return compareCounts(before, after, wanted);
  const presences = presencesOf(before, after, target);
  const { beforePresence, afterPresence } = presences;
  if (afterPresence !== 'present') {
    return afterPresence === 'absent'
      ? { verdict: 'would_fail', reason: 'new_value_absent', ...presences }
      : { verdict: 'inconclusive', reason: 'new_value_unreadable', ...presences };
  }
  if (beforePresence === 'absent') {
    return { verdict: 'would_pass', reason: 'confirmed_value_change', ...presences };
  }
  // A value that was there already may be a leftover or may have been set again, so this is no
  // failure.
  const reason = beforePresence === 'present' ? 'no_change_detected' : 'before_value_unreadable';
  return { verdict: 'inconclusive', reason, ...presences };
}

/**
 * Kinds other than count and absence are compared as a modification, presence included. For a
 * count the screen before plays no part.
 */
export function compareDifferential(
  before: GroundedStateFacts,
  after: GroundedStateFacts,
  target: string,
  kind: AssertionKind,
): Differential {
  if (kind === 'count') return compareCount(after, target);
  const compare = kind === 'absence' ? compareAbsenceDifferential : compareModificationDifferential;
  return compare(before, after, target);
}

/**
 * With 3 wanted, 2 then 3 passes, 3 then 3 is inconclusive and 2 then 4 fails. A wrong count
 * afterwards fails even if the count before is unknown, which is why the later screen is checked
 * first.
 */
function compareCounts(
  before: GroundedStateFacts,
  after: GroundedStateFacts,
  { count: expectedCount, kindTokens }: CountTarget,
): Differential {
  const afterCount = findCount(after, kindTokens);
  const beforeCount = findCount(before, kindTokens);
  const counts = { beforeCount, afterCount, expectedCount };
  if (afterCount === undefined) {
    return { verdict: 'inconclusive', reason: 'after_count_unresolved', ...counts };
  }
  if (afterCount !== expectedCount) {
    return { verdict: 'would_fail', reason: 'after_count_mismatch', ...counts };
  }
  if (beforeCount === undefined) {
    return { verdict: 'inconclusive', reason: 'before_count_unresolved', ...counts };
  }
  return beforeCount === expectedCount
    ? { verdict: 'inconclusive', reason: 'no_change_detected', ...counts }
    : { verdict: 'would_pass', reason: 'confirmed_modification', ...counts };
}

const presencesOf = (before: GroundedStateFacts, after: GroundedStateFacts, target: string) => ({
  beforePresence: comparePresence(before, target).verdict,
  afterPresence: comparePresence(after, target).verdict,
});
