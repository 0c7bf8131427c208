// Steps that the text of their page could not decide, on their way to somebody who looks at the picture.
// Nothing here calls `groupCandidatesBySnapshot`: the Runner asks once for each picture.
import { type CaptureMode, FACT_KINDS, type FactKind, type SnapshotKind } from '@zorvanta/shared-types';
import type { AssertionKind, EscalationReason, GroundedStateCandidate } from '../../contracts/grading.ts';
import { captureModeGroundsAbsence } from './captureFidelity.ts';

export const isAuthoredFactKind = (value: unknown): value is FactKind =>
  FACT_KINDS.includes(value as FactKind);

export const factKindToAssertionKind = (factKind: FactKind): AssertionKind =>
  factKind === 'value' || factKind === 'relation' ? 'presence' : factKind;

export const escalationReasonForNonFull = (snapshotKind: SnapshotKind | undefined): EscalationReason =>
  snapshotKind === 'incremental' ? 'incremental' : 'non_full';

export interface VerifierEscalation {
  event: 'verifier_escalated' | 'verifier_escalation_abstained';
  stepIndex: number;
  reason: EscalationReason;
  assertionKind: AssertionKind;
  captureMode: CaptureMode | 'unknown';
  wouldNeedTier2: boolean;
  floor?: 'inconclusive';
}

/** A picture that shows a part of the page decides no more than its text did. */
export function buildVerifierEscalation(candidate: GroundedStateCandidate): VerifierEscalation {
  const { stepIndex, reason, assertionKind, captureMode } = candidate;
  const subject = { stepIndex, reason, assertionKind, captureMode: captureMode ?? 'unknown' } as const;
  return captureModeGroundsAbsence(captureMode)
    ? { event: 'verifier_escalated', ...subject, wouldNeedTier2: true }
    : { event: 'verifier_escalation_abstained', ...subject, wouldNeedTier2: false, floor: 'inconclusive' };
}

/** Steps that share a picture share its reading. */
export function groupCandidatesBySnapshot<Candidate extends { stepIndex: number }>(
  candidates: readonly Candidate[],
  resolveMessageId: (stepIndex: number) => string | undefined,
): { groups: { messageId: string; candidates: Candidate[] }[]; unresolved: Candidate[] } {
  const byMessage = Map.groupBy(candidates, ({ stepIndex }) => resolveMessageId(stepIndex));
  const unresolved = byMessage.get(undefined) ?? [];
  byMessage.delete(undefined);
  return {
    groups: [...byMessage].map(([messageId, group]) => ({ messageId: messageId!, candidates: group })),
    unresolved,
  };
}
