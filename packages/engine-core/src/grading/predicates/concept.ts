// What a comparison is about, in words: for a judge that is asked where no rule can decide.
import type { ConceptClassification, DecidedVerdict, PredicateForm } from '../../contracts/grading.ts';

/** Nothing for a form that has no words, or that asks for more than whether something is so. */
export function deriveConcept(form: PredicateForm): string | undefined {
  if (form.op !== 'comparison' || (form.cmp !== '==' && form.cmp !== '!=')) return undefined;
  const { left, right } = form;
  const isText = right.kind === 'literal-string' || right.kind === 'observed-string';
  const candidates = [
    isText ? right.value : undefined,
    right.kind === 'value-at' ? right.ref : undefined,
    left.kind === 'value-at' ? left.ref : undefined,
  ];
  return candidates.find(candidate => candidate?.trim())?.trim();
}

const OPPOSITE = { match: 'contradiction', contradiction: 'match' } as const;
const OPPOSITE_LEAN: Record<DecidedVerdict, DecidedVerdict> = {
  would_pass: 'would_fail',
  would_fail: 'would_pass',
};

/** The judge is asked about the concept alone. Where a check wants anything else, a match speaks against it. */
export function classificationFor(form: PredicateForm, judged: ConceptClassification): ConceptClassification {
  if (form.op !== 'comparison' || form.cmp !== '!=') return judged;
  const { classification, lean } = judged;
  return {
    ...judged,
    classification:
      classification === 'match' || classification === 'contradiction'
        ? OPPOSITE[classification]
        : classification,
    ...(lean && { lean: OPPOSITE_LEAN[lean] }),
  };
}
