// Nothing here calls it. What a verify step claims about a change, as a form that can be decided without a model, and the
// answer in its words.
import type { CriterionMatchType } from '@zorvanta/shared-types';
import type { Denotation, PredicateForm, PredicateTerm, ShadowVerdict } from '../contracts/grading.ts';
import { parseCountTarget } from '../grading/screens/changes.ts';
import { significantTargetTokens } from '../grading/screens/presence.ts';

export type AssertionSeed =
  /** `target` names a number of things, such as "3 sticky notes". */
  | { seed: 'count'; target: string }
  /** By how many the things that `ref` names have become more. */
  | { seed: 'delta'; ref: string; delta: number }
  /** What must have gone. */
  | { seed: 'absence'; target: string }
  /** What must have changed: a number of things, or a value. */
  | { seed: 'modification'; target: string }
  | { seed: 'typed'; observed: string; expected: string; matchType?: CriterionMatchType };

export function candidateToLogicalForm(seed: AssertionSeed): PredicateForm {
  switch (seed.seed) {
    case 'count': {
      const wanted = parseCountTarget(seed.target);
      if (!wanted) return { op: 'abstain', reason: 'no_count_target' };
      return equals(countOf(seed.target, wanted.kindTokens, 'after'), wanted.count);
    }
    case 'delta': {
      const { ref, delta } = seed;
      const kindTokens = significantTargetTokens(ref).filter(token => !/^\d+$/.test(token));
      const [left, right] = [countOf(ref, kindTokens, 'after'), countOf(ref, kindTokens, 'before')];
      return equals({ kind: 'arith', op: '-', left, right }, delta);
    }
    case 'absence':
      return { op: 'transition', mode: 'disappeared', ref: seed.target };
    case 'modification': {
      const wanted = parseCountTarget(seed.target);
      return wanted
        ? { op: 'transition', mode: 'count-changed', kindTokens: wanted.kindTokens, expected: wanted.count }
        : { op: 'transition', mode: 'appeared', ref: seed.target };
    }
    case 'typed':
      return {
        op: 'comparison',
        cmp: '==',
        left: { kind: 'observed-string', value: seed.observed },
        right: { kind: 'literal-string', value: seed.expected },
        tolerance: 'typed',
        matchType: seed.matchType,
      };
  }
}

const countOf = (ref: string, kindTokens: string[], when: 'before' | 'after'): PredicateTerm => ({
  kind: 'count-of',
  ref,
  kindTokens,
  when,
});

const equals = (left: PredicateTerm, value: number): PredicateForm => ({
  op: 'comparison',
  cmp: '==',
  left,
  right: { kind: 'literal-number', value },
  tolerance: 'exact',
});

const SEED_REASONS: Record<AssertionSeed['seed'], Readonly<Record<string, string>>> = {
  count: {
    comparison_satisfied: 'confirmed_count',
    comparison_violated: 'after_count_mismatch',
    left_operand_unresolved: 'after_count_unresolved',
  },
  delta: {
    comparison_satisfied: 'confirmed_delta',
    comparison_violated: 'delta_mismatch',
    left_operand_unresolved: 'delta_operand_unresolved',
  },
  absence: {
    disappeared_confirmed: 'confirmed_absent',
    disappeared_target_persists: 'target_still_present',
    disappeared_after_unreadable: 'after_unreadable',
    disappeared_precondition_unmet: 'cannot_establish_before_presence',
  },
  modification: {
    count_changed_confirmed: 'confirmed_modification',
    count_changed_mismatch: 'after_count_mismatch',
    count_changed_after_unresolved: 'after_count_unresolved',
    count_changed_before_unresolved: 'before_count_unresolved',
    count_changed_no_change: 'no_change_detected',
    appeared_confirmed: 'confirmed_value_change',
    appeared_absent: 'new_value_absent',
    appeared_after_unreadable: 'new_value_unreadable',
    appeared_no_change: 'no_change_detected',
    appeared_before_unreadable: 'before_value_unreadable',
  },
  typed: { typed_match: 'match', typed_mismatch: 'mismatch' },
};

/** Why the form came to its verdict, in the words of the claim. */
export function projectToSeedReason({ seed }: AssertionSeed, { reason, detail }: Denotation): string {
  const known = SEED_REASONS[seed][reason];
  if (known) return known;
  if (seed === 'typed') return 'abstain';
  const { abstainReason } = detail ?? {};
  return seed === 'count' && reason === 'abstain' && typeof abstainReason === 'string'
    ? abstainReason
    : reason;
}

export function typedResultToShadow(result: string): ShadowVerdict {
  if (result === 'match') return 'would_pass';
  return result === 'mismatch' ? 'would_fail' : 'inconclusive';
}
