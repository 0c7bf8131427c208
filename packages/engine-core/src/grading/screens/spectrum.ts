// What the findings about a screen come to as a verdict, and how sure it is.
import type {
  ConceptClassification,
  GroundedStateFacts,
  GroundedStateVerdict,
  Parity,
  ShadowVerdict,
  VerdictSpectrum,
} from '../../contracts/grading.ts';
import { comparePresence } from './presence.ts';

export function presenceToShadowVerdict(verdict: GroundedStateVerdict['verdict']): ShadowVerdict {
  if (verdict === 'inconclusive') return 'inconclusive';
  return verdict === 'present' ? 'would_pass' : 'would_fail';
}

export function computeParity(verdict: ShadowVerdict, driverPassed: boolean): Parity {
  if (verdict === 'inconclusive') return 'inconclusive';
  return (verdict === 'would_pass') === driverPassed ? 'agree' : 'disagree';
}

export const shadowToSpectrum = (verdict: ShadowVerdict, reason: string): VerdictSpectrum =>
  verdict === 'inconclusive' ? { band: verdict, reason } : { band: 'verified', verdict, reason };

export function presenceToSpectrum(facts: GroundedStateFacts, target: string) {
  const { verdict, reason, matchedFact } = comparePresence(facts, target);
  return { spectrum: shadowToSpectrum(presenceToShadowVerdict(verdict), reason), reason, matchedFact };
}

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
