// Runs whose loop has ended without a verdict.
import type { RunLoopResult } from '../../contracts/loop.ts';
import { buildBlockedSummary, DEFAULT_BLOCKED_SUMMARY } from '../../plans/unfinishedRuns.ts';
import type { PlanRun } from '../planRun.ts';
import type { RunOutcome } from '../runRecord.ts';
import { unjudgedSteps } from '../unjudgedSteps.ts';
import { hasControlUnresponsiveEvidence } from './concludingTurn.ts';

/**
 * Both branches give status blocked; what differs is the reason and the summary. Called without a
 * loop result, it takes the first branch, since blocked is then undefined.
 */
export function outcomeOfLoop(
  run: PlanRun,
  { blocked, blockedReason, blockKind }: Partial<RunLoopResult> = {},
): RunOutcome {
  if (!blocked) return { status: 'blocked', terminationReason: 'error', summary: DEFAULT_BLOCKED_SUMMARY };
  const isUnresponsive = hasControlUnresponsiveEvidence(run);
  const summary = isUnresponsive
    ? buildBlockedSummary({ reason: 'control_unresponsive', detail: blockedReason, ...progressOf(run) })
    : blockedReason || 'Agent was blocked';
  // The summary goes by the evidence alone, the reason also by blockKind: with such evidence and
  // blockKind 'agent', the summary tells of the unresponsive control while the reason stays
  // supervisor_halted.
  return {
    status: 'blocked',
    terminationReason: isUnresponsive && blockKind !== 'agent' ? 'control_unresponsive' : 'supervisor_halted',
    summary,
  };
}

export function outcomeOfExhaustion(run: PlanRun, maxIterations: number): RunOutcome {
  const reason = 'max_iterations';
  return withoutVerdict({
    status: 'blocked',
    terminationReason: 'supervisor_halted',
    summary: buildBlockedSummary({ reason, maxIterations, ...progressOf(run) }),
    // Not the step at which it happened to be is to blame.
    stepResults: unjudgedSteps(run),
    text: `Test run stopped: hit the maximum of ${maxIterations} iterations before completing all steps. Reported as blocked (not a pass) with a partial result.`,
  });
}

/** The chat shows how far the run came, as it does for one that was judged. */
export function withoutVerdict({ text, ...outcome }: RunOutcome & { text: string }): RunOutcome {
  const { status, stepResults } = outcome;
  // Taken from the outcome itself, so that the message and the record agree on status and steps.
  // The text goes into the message and is left out of the outcome.
  const actionArgs = { status, stepResults, synthesized: true };
  return { ...outcome, message: { text, actionName: 'run_complete', actionArgs } };
}

/**
 * Made to be spread into the input of buildBlockedSummary. The index is undefined when no step is
 * current.
 */
export const progressOf = ({ plan, currentStep }: PlanRun) => ({
  steps: plan.steps,
  currentStep: currentStep?.index,
});
