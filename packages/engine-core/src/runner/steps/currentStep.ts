// Where in the plan the model is, and what went wrong there.
import type { MeasuredElapsed } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { clipped } from '../../reading/words.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import { demandSkippedEvidence } from '../evidence/gates.ts';
import type { PlanRun } from '../planRun.ts';
import { beginStep } from '../runRecord.ts';
import { findForgottenLooks } from './forgottenMarkers.ts';
import { remindOfText } from './verbatimInput.ts';

export function handleSignalStep(run: PlanRun, { args }: ToolCall): ToolCallResult {
  const { steps, runtime } = run;
  const requested = Number(args.stepIndex);
  const nearest = Number.isFinite(requested) ? Math.round(requested) : 1;
  const stepIndex = Math.max(1, Math.min(nearest, steps.length));
  if (stepIndex !== requested) {
    const details = { requested: args.stepIndex, clamped: stepIndex, stepCount: steps.length };
    runtime.log('warn', 'RunnerRuntime', 'signal_step:clamped', details);
  }
  findForgottenLooks(run, stepIndex);
  const refusal = demandSkippedEvidence(run, stepIndex);
  if (refusal) return refusal;
  const step = run.step(stepIndex);
  // Who comes back to a step, or begins it again and again, may be going in circles.
  const resetLoopDetector = step?.startedAt === undefined;
  const note = step === run.currentStep ? undefined : remindOfText(run.currentStep);
  if (step) beginStep(run, step);
  return { ...answer({ status: 'ok', stepIndex, ...(note && { note }) }), resetLoopDetector };
}

const MOST_ERRORS = 8;
const LONGEST_ERROR = 200;

/** For the active step. Only its first errors are kept: later ones mostly follow from them. */
export function noteActionError(
  { currentStep: step, runtime }: PlanRun,
  action: string,
  error: string,
): void {
  if (!step || step.actionErrors.length >= MOST_ERRORS) return;
  const said = clipped(error.replace(/\s+/g, ' ').trim(), LONGEST_ERROR);
  step.actionErrors.push({ actionName: action, error: said });
  const details = { stepIndex: step.index, action, error: said, errorsOnStep: step.actionErrors.length };
  runtime.log('warn', 'RunnerRuntime', 'step_action_error', details);
}

/** An action that worked and still tells of an error. */
export function noteQuietError(
  run: PlanRun,
  { name }: ToolCall,
  { isMobile }: ToolCallContext,
  { response: { status, error, valueMismatch } }: ToolCallResult,
): void {
  // Of a browser's failures, the runtime itself tells.
  if (status === 'error' && !isMobile) return;
  if (error) noteActionError(run, name, error);
  else if (valueMismatch) noteActionError(run, name, 'value_mismatch');
}

/** Measured by the system itself, since models have no clock. None before the first step. */
export function measuredElapsed({ currentStep: step, record }: PlanRun): MeasuredElapsed | undefined {
  if (step?.startedAt === undefined) return undefined;
  const now = Date.now();
  const since = (start: number) => Math.max(0, now - start);
  return { stepIndex: step.index, stepMs: since(step.startedAt), runMs: since(record.createdAt) };
}
