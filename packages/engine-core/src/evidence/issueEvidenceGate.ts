import type { IssueCategory } from '@zorvanta/shared-types';
import type { ClickRecord, EvidenceAction } from '../contracts/loop.ts';
import { reproStepsOf } from './claims/claimText.ts';
import { classifyLoopBlockTarget, targetSignature } from './loopBlockAttribution.ts';

const NEEDS_EVIDENCE: Readonly<Record<IssueCategory, boolean>> = {
  logical: true,
  visual: true,
  content: false,
  ux: false,
  environment: false,
};

/** Whether an issue rests on nothing: no steps to repeat, no error, no clicks on a control that is dead. */
export function shouldRejectEmptyEvidenceIssueReport(issue: {
  category: unknown;
  reproSteps: unknown;
  evidenceActions: readonly EvidenceAction[];
  clickTargets?: readonly ClickRecord[];
}): boolean {
  const { category, evidenceActions, clickTargets = [] } = issue;
  return (
    NEEDS_EVIDENCE[category as IssueCategory] &&
    !reproStepsOf(issue).some(step => step.trim()) &&
    !hasHardFailureEvidence(evidenceActions) &&
    !hasUnresponsiveControlEvidence(clickTargets, evidenceActions)
  );
}

/** Errors that nobody has to take the agent's word for. */
function hasHardFailureEvidence(actions: readonly EvidenceAction[]): boolean {
  return actions.some(
    ({ events }) =>
      Boolean(
        events?.consoleErrors?.length || events?.pageErrors?.length || events?.failedRequests?.length,
      ) || events?.recentWrites?.some(({ status }) => status >= 400),
  );
}

/**
 * Whether the clicks themselves show a dead control: it is meant to be clicked, and no click on it changed the page
 * or was taken by the server.
 */
export function hasUnresponsiveControlEvidence(
  clicks: readonly ClickRecord[],
  actions: readonly EvidenceAction[] = [],
  window = 12,
): boolean {
  const { attribution, target } = classifyLoopBlockTarget(clicks, window);
  if (attribution !== 'custom-control-unresponsive' || !target) return false;
  const signature = targetSignature(target);
  const isDead = clicks
    .slice(-window)
    .filter(({ clickTarget }) => targetSignature(clickTarget) === signature)
    .every(click => click.noObservedEffect && !click.canvasDominant && !click.committedWrite);
  return (
    isDead &&
    !actions.some(
      ({ clickTarget, events }) =>
        clickTarget !== undefined &&
        targetSignature(clickTarget) === signature &&
        events?.recentWrites?.some(({ status }) => status > 0 && status < 400),
    )
  );
}
