// The rows of a run that ended before anybody judged its steps: how far it came, and no verdict.
import type { RunTerminationReason, TestPlanV2StepResult } from '@zorvanta/shared-types';
import type { PlanRun } from './planRun.ts';

const STOPPED_BY: Readonly<Partial<Record<RunTerminationReason, string>>> = {
  browser_unobservable: 'our test browser stopped showing the page at this step',
  control_unresponsive: 'a control on this step reported success but did nothing',
  blocked_by_issue: 'the agent hit a blocking obstacle at this step',
  supervisor_halted: 'the run was halted at this step before it could finish',
  user_stopped: 'the run was stopped at this step',
  error: 'the run ended with an error at this step',
};

/** Each row carries its step, because the plan may change later. Without a reason, no step is named as the one that stopped the run. */
export function unjudgedSteps(run: PlanRun, reason?: RunTerminationReason): TestPlanV2StepResult[] {
  // Only what acted on the app has come anywhere: a model may name any step as the current one.
  const lastActed = run.steps.findLast(({ actions }) => actions > 0)?.index ?? 0;
  const stop = lastActed && Math.max(lastActed, run.currentStep?.index ?? 0);
  return run.steps.map(({ index: stepIndex, step }) => {
    const row = { stepIndex, step, synthesized: true, ...(stepIndex <= stop && { reached: true }) };
    if (stepIndex !== stop || !reason) return { ...row, status: 'skipped' };
    const clause = STOPPED_BY[reason] ?? 'the run ended at this step';
    const note = `Stopped here — ${clause}. No pass/fail verdict was graded for it.`;
    return { ...row, status: 'warning', note };
  });
}

/** Single actions may be left out of a report. Without their rows, nobody could tell them from steps that the plan got later. */
export function withUntoldSteps(
  { steps }: PlanRun,
  told: readonly TestPlanV2StepResult[],
): TestPlanV2StepResult[] {
  const rows = new Map(told.map(row => [row.stepIndex, row]));
  return steps.map(
    ({ index: stepIndex, step, actions }) =>
      rows.get(stepIndex) ?? {
        ...{ stepIndex, step, status: 'skipped', synthesized: true },
        ...(actions > 0 && { reached: true }),
      },
  );
}
