// What a check, compiled into a logical form, comes to on a page. No model is asked here, and whatever cannot be read for
// certain decides nothing. Only `verify.ts` calls it, which tells for whom.
import type {
  Denotation,
  ElementDimension,
  ElementStateFact,
  Frame,
  FrameName,
  Frames,
  PredicateForm,
  PredicateTerm,
  ShadowVerdict,
  TypedComparator,
} from '../../contracts/grading.ts';
import { mentions, wordsOnly } from '../../reading/words.ts';
import { findCount } from '../screens/changes.ts';
import { comparePresence, holdsTarget, significantTargetTokens } from '../screens/presence.ts';

/**
 * Narrows the union of forms to those with one `op`, so that each evaluator can read the fields
 * that belong to its own case.
 */
type Form<Op extends PredicateForm['op']> = Extract<PredicateForm, { op: Op }>;

export interface EvaluateOptions {
  typedComparator?: TypedComparator;
}

/**
 * A form can carry an `op` that has no evaluator, and the default branch makes that an undecided
 * result, not an exception. An undecided result is also what lets `verify.ts` turn to a
 * classifier, while a pass or a fail is final there.
 */
export function evaluate(
  form: PredicateForm,
  frames: Frames,
  { typedComparator }: EvaluateOptions = {},
): Denotation {
  switch (form.op) {
    case 'abstain':
      return undecided('abstain', { abstainReason: form.reason });
    case 'comparison':
      return evaluateComparison(form, frames, typedComparator);
    case 'transition':
      return evaluateTransition(form, frames);
    case 'presence':
      return evaluatePresence(form, frames);
    case 'element-state':
      return evaluateElementState(form, frames);
    default:
      return undecided('operator_not_supported');
  }
}

type Detail = Record<string, unknown>;

const undecided = (reason: string, detail?: Detail): Denotation => denote('inconclusive', reason, detail);
const denote = (verdict: ShadowVerdict, reason: string, detail?: Detail): Denotation => ({
  verdict,
  reason,
  ...(detail && { detail }),
});

/**
 * Stands in for a missing page before. It holds no counts, so a count read from it is unknown and
 * not zero: with 5 rows after, "3 rows added" stays undecided, where 5 - 0 would have failed it.
 * All calls share this object, so it must not be written to.
 */
const EMPTY_FRAME: Frame = { objects: [], text: [], labels: [], counts: {} };

const frameOf = ({ before = EMPTY_FRAME, after }: Frames, when: FrameName): Frame =>
  when === 'before' ? before : after;

// ---- Operands

function resolveNumeric(term: PredicateTerm, frames: Frames): number | undefined {
  if (term.kind === 'count-of') return findCount(frameOf(frames, term.when), term.kindTokens);
  if (term.kind === 'literal-number') return term.value;
  if (term.kind !== 'arith') return undefined;
  // The operands may be sums or differences themselves, hence the recursion. With 2 rows before
  // and 5 after, the difference is 3. One unknown side makes the whole term unknown, while 0 is a
  // proper value.
  const [left, right] = [resolveNumeric(term.left, frames), resolveNumeric(term.right, frames)];
  if (left === undefined || right === undefined) return undefined;
  return term.op === '-' ? left - right : left + right;
}

/** All texts that the term may mean; nothing when there is none. */
function resolveStringCandidates(term: PredicateTerm, frames: Frames): string[] | undefined {
  if (term.kind === 'observed-string' || term.kind === 'literal-string') return [term.value];
  // A blank ref is refused: every text includes the empty string, so the whole page would become a
  // candidate.
  const ref = term.kind === 'value-at' ? term.ref.trim().toLowerCase() : '';
  if (term.kind !== 'value-at' || !ref) return undefined;
  const { text, labels } = frameOf(frames, term.when);
  // Parts of words are found as well: "total" brings in "Total: 54", "Subtotal: 50" and "Old
  // total". At least one text must then pass `mentions`, or the ref counts as not found, as "otal"
  // does.
  const found = [...text, ...labels].filter(entry => entry.toLowerCase().includes(ref));
  // A "Subtotal" makes the total doubtful, and alone it says nothing about it.
  return found.some(entry => mentions(entry.toLowerCase(), ref)) ? [...new Set(found)] : undefined;
}

// ---- Comparisons

function evaluateComparison(
  form: Form<'comparison'>,
  frames: Frames,
  typedComparator?: TypedComparator,
): Denotation {
  if (form.tolerance === 'typed') return compareTypedValues(form, frames, typedComparator);
  if (form.tolerance === 'semantic') return undecided('operator_not_supported', { tolerance: 'semantic' });
  const left = resolveNumeric(form.left, frames);
  if (left === undefined) return undecided('left_operand_unresolved');
  const right = resolveNumeric(form.right, frames);
  if (right === undefined) return undecided('right_operand_unresolved', { left });
  // `Object.hasOwn` keeps out operators that the table lacks, such as "~", and names that objects
  // inherit, such as "toString". The difference is rounded for all operators alike: 0.3 - 0.1
  // against 0.2 is off by about -3e-17, which becomes 0, so "==" holds and "<" does not.
  const holds = Object.hasOwn(HOLDS, form.cmp) ? HOLDS[form.cmp](roundOff(left - right)) : undefined;
  if (holds === undefined) return undecided('operator_not_supported', { left, right });
  return holds
    ? denote('would_pass', 'comparison_satisfied', { left, right })
    : denote('would_fail', 'comparison_violated', { left, right });
}

/** By how much the left side is larger. */
const HOLDS: Record<Form<'comparison'>['cmp'], (difference: number) => boolean> = {
  '==': difference => difference === 0,
  '!=': difference => difference !== 0,
  '<': difference => difference < 0,
  '>': difference => difference > 0,
  '<=': difference => difference <= 0,
  '>=': difference => difference >= 0,
};

/** 0.3 - 0.1 is not quite 0.2. */
const roundOff = (difference: number): number => (Math.abs(difference) < 1e-9 ? 0 : difference);

/**
 * Compares each text that the left term may mean with each that the right one may mean. A single
 * pair that abstains or disagrees with the others leaves the whole comparison undecided.
 */
function compareTypedValues(
  { left, right, cmp, matchType }: Form<'comparison'>,
  frames: Frames,
  compare: TypedComparator | undefined,
): Denotation {
  // Values of a type are the same or another one; only numbers have an order.
  if (cmp !== '==' && cmp !== '!=') return undecided('operator_not_supported', { cmp });
  const observed = resolveStringCandidates(left, frames);
  const expected = resolveStringCandidates(right, frames);
  if (!observed || !expected) return undecided('typed_operand_unresolved');
  if (!compare) return undecided('typed_comparator_unavailable');

  const pairs = observed.flatMap(seen =>
    expected.map(wanted => {
      const result = compare(seen, wanted, matchType);
      // A mismatch counts only if the page's text reads like a label for the ref, since otherwise
      // the value in it may belong to something else. A match is kept as it is.
      const isDoubtful = result === 'mismatch' && left.kind === 'value-at' && !isLabelled(seen, left.ref);
      return { seen, wanted, result: isDoubtful ? 'abstain' : result };
    }),
  );
  const decisive = pairs.filter(({ result }) => result !== 'abstain');
  // Neither list of candidates can be empty here, so there is at least one pair and `pairs[0]`
  // exists.
  const { seen, wanted, result } = decisive[0] ?? pairs[0]!;
  const detail = { observed: seen, expected: wanted };
  if (decisive.length === 0) return undecided('typed_abstain', detail);
  if (decisive.length < pairs.length || decisive.some(pair => pair.result !== result)) {
    return undecided('typed_ambiguous_scope', {
      observedCandidates: observed.length,
      expectedCandidates: expected.length,
      decisivePairs: decisive.length,
      abstainedPairs: pairs.length - decisive.length,
      ...detail,
    });
  }
  // For "!=" a mismatch is what was wanted: both inner comparisons are false, so they are equal
  // and the check holds. The reason still names what the comparator found, hence `would_pass` with
  // `typed_mismatch`.
  const holds = (result === 'match') === (cmp === '==');
  return denote(holds ? 'would_pass' : 'would_fail', `typed_${result}`, detail);
}

const MOST_OTHER_WORDS = 2;

/** "Orders over $50 ship free" names the orders and a number, which is not theirs. "Open orders: 4" is a label. */
function isLabelled(text: string, ref: string): boolean {
  const own = wordsOnly(ref).split(' ');
  // Words that start with a digit and the ref's own words do not count. For "orders", "Open
  // orders: 4" leaves one other word, but "Orders over $50 ship free" leaves "over", "ship" and
  // "free", one too many.
  const others = wordsOnly(text)
    .split(' ')
    .filter(word => !/^\d/.test(word) && !own.includes(word));
  return others.length <= MOST_OTHER_WORDS;
}

// ---- Changes and presence

function evaluateTransition(form: Form<'transition'>, frames: Frames): Denotation {
  if (form.mode === 'count-changed') return evaluateCountChange(form, frames);
  const beforeP = comparePresence(frameOf(frames, 'before'), form.ref).verdict;
  const afterP = comparePresence(frames.after, form.ref).verdict;
  const detail = { beforeP, afterP };
  if (form.mode === 'disappeared') {
    // What was not seen before cannot be said to have gone, so this comes ahead of any verdict
    // from the page after.
    if (beforeP !== 'present') return undecided('disappeared_precondition_unmet', detail);
    if (afterP === 'absent') return denote('would_pass', 'disappeared_confirmed', detail);
    return afterP === 'present'
      ? denote('would_fail', 'disappeared_target_persists', detail)
      : undecided('disappeared_after_unreadable', detail);
  }
  // Absence afterwards refutes "appeared" whatever the page before showed. A pass needs both ends,
  // absent before and present after; a target present on both pages is undecided, not failed.
  if (afterP === 'absent') return denote('would_fail', 'appeared_absent', detail);
  if (afterP === 'inconclusive') return undecided('appeared_after_unreadable', detail);
  if (beforeP === 'absent') return denote('would_pass', 'appeared_confirmed', detail);
  return undecided(beforeP === 'present' ? 'appeared_no_change' : 'appeared_before_unreadable', detail);
}

function evaluateCountChange(
  { kindTokens = [], expected }: Extract<Form<'transition'>, { mode: 'count-changed' }>,
  frames: Frames,
): Denotation {
  const afterCount = findCount(frames.after, kindTokens);
  if (afterCount === undefined) return undecided('count_changed_after_unresolved', { expected });
  // A wrong count afterwards fails the check without a look at the page before, as with 5 rows
  // where 4 were expected.
  if (afterCount !== expected) {
    return denote('would_fail', 'count_changed_mismatch', { afterCount, expected });
  }
  const beforeCount = findCount(frameOf(frames, 'before'), kindTokens);
  if (beforeCount === undefined) {
    return undecided('count_changed_before_unresolved', { afterCount, expected });
  }
  const detail = { beforeCount, afterCount, expected };
  // A count that was right already shows no change: going from 2 rows to 5 with 5 expected passes,
  // but 5 rows on both pages stay undecided.
  return beforeCount === expected
    ? undecided('count_changed_no_change', detail)
    : denote('would_pass', 'count_changed_confirmed', detail);
}

function evaluatePresence({ observation }: Form<'presence'>, frames: Frames): Denotation {
  const { verdict, reason } = comparePresence(frameOf(frames, observation.when), observation.ref);
  const detail = { presenceReason: reason };
  if (verdict === 'inconclusive') return undecided('presence_inconclusive', detail);
  return denote(verdict === 'present' ? 'would_pass' : 'would_fail', verdict, detail);
}

// ---- Elements

export type DimensionReading =
  { kind: 'bool'; value: boolean } | { kind: 'value'; value: string } | { kind: 'mixed' | 'unresolvable' };

function readDimension(fact: ElementStateFact, dimension: ElementDimension): DimensionReading {
  if (dimension === 'value') {
    const value = fact.value?.trim();
    // A blank field counts as unreadable, so by itself it contradicts no expected value.
    return value ? { kind: 'value', value } : { kind: 'unresolvable' };
  }
  if (dimension === 'checked' && fact.checked === 'mixed') return { kind: 'mixed' };
  // A state that the page does not tell has to stay undefined. A bare `!fact.disabled` would turn
  // silence into "enabled".
  const state = {
    enabled: fact.disabled === undefined ? undefined : !fact.disabled,
    checked: fact.checked,
    selected: fact.selected,
    // Many elements that are open do not say so.
    expanded: fact.expanded || undefined,
  }[dimension];
  return typeof state === 'boolean' ? { kind: 'bool', value: state } : { kind: 'unresolvable' };
}

function evaluateElementState(
  { observation: { ref, dimension, when }, expected }: Form<'element-state'>,
  frames: Frames,
): Denotation {
  const detail = { dimension, expected: String(expected) };
  if (significantTargetTokens(ref).length === 0) {
    return undecided('element_state_target_absent', { ...detail, why: 'no_ref_tokens' });
  }
  const facts = (frameOf(frames, when).elementStates ?? []).filter(({ role, name }) =>
    holdsTarget(`${role} ${name}`, ref),
  );
  if (facts.length === 0) return undecided('element_state_target_absent', detail);
  const readings = facts.map(fact => readDimension(fact, dimension));
  if (readings.some(({ kind }) => kind === 'mixed')) return undecided('element_state_mixed', detail);

  const isValue = dimension === 'value';
  // Unreadable elements add nothing, and equal states merge, so several elements that agree can
  // still decide. For "Save", an enabled "Save order" and a disabled "Save draft" give both "true"
  // and "false", which is ambiguous.
  const values = new Set(readings.flatMap(reading => ('value' in reading ? normalize(reading.value) : [])));
  if (values.size === 0) {
    const reason = isValue ? 'element_state_value_unresolved' : 'element_state_dimension_unresolvable';
    return undecided(reason, detail);
  }
  const seen = { ...detail, observed: [...values].join(' | ') };
  if (values.size > 1) return undecided('element_state_target_ambiguous', seen);
  const wanted = normalize(isValue ? expected : expected === true);
  return values.has(wanted)
    ? denote('would_pass', 'element_state_confirmed', seen)
    : denote('would_fail', 'element_state_contradicted', seen);
}

const normalize = (value: string | boolean): string =>
  String(value).replace(/\s+/g, ' ').trim().toLowerCase();
