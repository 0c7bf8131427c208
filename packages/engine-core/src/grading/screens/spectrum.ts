// What the findings about a screen come to as a verdict, and how sure it is.
import type { ConceptClassification, GroundedStateFacts, VerdictSpectrum } from '../../contracts/grading.ts';

export function semanticToSpectrum({
  classification,
  confidence,
  lean,
  reason,
}: ConceptClassification): VerdictSpectrum {
  switch (classification) {
    case 'match':
      return { band: 'verified', verdict: 'would_pass', confidence, reason: reason ?? 'concept_confirmed' };
    case 'contradiction':
      return {
        band: 'verified',
        verdict: 'would_fail',
        confidence,
        reason: reason ?? 'concept_contradicted',
      };
    case 'ambiguous':
      return { band: 'assessed', verdict: lean, confidence, reason: reason ?? 'semantic_ambiguous' };
    default:
      return { band: 'inconclusive', reason: reason ?? 'semantic_abstain' };
  }
}

/** A screen in words, for a judge that is not told what is checked. */
export function renderObservation({ objects, text, labels }: GroundedStateFacts): string {
  const facts = new Set([...objects, ...text, ...labels].map(fact => fact.trim()));
  facts.delete('');
  return [...facts].join('; ');
}
