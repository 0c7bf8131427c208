// How much of a run's record the model may build on: rows that nobody graded are no verdicts.
import type { TestPlanV2StepResult } from '@zorvanta/shared-types';
import { isSlimSynthesizedRecord, synthesizedStopBoundary } from '../../../plans/unfinishedRuns.ts';

/**
 * Rows as the run's record holds them; this file only reads them and changes none.
 */
type StepResults = readonly TestPlanV2StepResult[];

export function childRunStepPayload(stepResults: StepResults | undefined): Record<string, unknown> {
  // One row with a verdict is enough for all rows to be handed over, the ungraded ones among them.
  // An empty list goes this way too and stays an empty list, and a missing one leaves
  // `step_results` undefined.
  if (!stepResults?.length || !stepResults.every(isUngraded)) {
    return {
      step_results: stepResults?.map(({ stepIndex, status, note }) => ({ stepIndex, status, note })),
    };
  }
  // Undefined when the record names no stop; the payload then carries null, and describeStop words
  // the note without a step number.
  const stoppedAt = synthesizedStopBoundary(stepResults);
  return {
    steps_graded: false,
    steps_total: stepResults.length,
    stopped_at_step: stoppedAt ?? null,
    step_results_note: `No per-step verdict was graded for this run — ${describeStop(stepResults, stoppedAt)}`,
  };
}

/**
 * A synthesized row that says passed or failed still counts as graded.
 */
const isUngraded = ({ synthesized, status }: TestPlanV2StepResult): boolean =>
  synthesized === true && status !== 'passed' && status !== 'failed';

function describeStop(stepResults: StepResults, stoppedAt: number | undefined): string {
  // With a stop at 3 among 8 rows the note reads "step 3 of 8" and "steps 1..3 were reached".
  if (stoppedAt !== undefined) {
    return `it stopped at step ${stoppedAt} of ${stepResults.length} before grading; steps 1..${stoppedAt} were reached but not graded. Do not describe any step as passed or failed, and do not say the test skipped a step — report only how far the run got and that it stopped before grading.`;
  }
  return isSlimSynthesizedRecord(stepResults)
    ? 'it stopped before it executed any step. Do not describe any step as passed, failed, or skipped by the test.'
    : 'it stopped before grading. Do not describe any step as passed, failed, or skipped by the test, and do not state how far it got — this record does not say.';
}
