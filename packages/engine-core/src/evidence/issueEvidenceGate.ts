import type { ClickRecord, EvidenceAction } from '../contracts/loop.ts';
import { reproStepsOf } from './claims/claimText.ts';
import {
  describesUnresponsiveControl,
  hasHardFailureEvidence,
  hasUnresponsiveControlEvidence,
} from './negativeStateEvidence.ts';

/** Whether an issue rests on nothing: no steps to repeat, no error, no clicks on a control that is dead. */
export function shouldRejectEmptyEvidenceIssueReport(issue: {
  category: unknown;
  reproSteps: unknown;
  evidenceActions: readonly EvidenceAction[];
  clickTargets?: readonly ClickRecord[];
  text?: string;
}): boolean {
  const { category, evidenceActions, clickTargets = [], text = '' } = issue;
  return (
    (category === 'logical' || category === 'visual') &&
    !reproStepsOf(issue).some(step => step.trim()) &&
    !hasHardFailureEvidence(evidenceActions) &&
    !(describesUnresponsiveControl(text) && hasUnresponsiveControlEvidence(clickTargets, evidenceActions))
  );
}

export function emptyEvidenceRejectionInstruction(): string {
  return 'This claim has no supporting failure evidence (no page errors, console errors, failed requests, or failing writes were captured) and no reproSteps. Do not report it as an application bug. Either (a) supply concrete reproSteps plus the observed-vs-expected values you actually saw, or (b) capture hard failure evidence first (a failed request, page error, or console error), then re-report. If you are simply not making progress, change approach instead: navigate to a different page or workflow entry point.';
}
