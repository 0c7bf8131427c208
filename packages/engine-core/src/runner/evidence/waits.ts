// Waiting for a text, which is how most steps are checked.
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import {
  isVerificationFailureResult,
  isVerificationOracleAction,
} from '../../evidence/verificationEvidence.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { waitLiteralAuthoredOnStep } from '../../plans/planLiterals.ts';
import { verifyWaitTargetMatchesOracle } from '../../plans/verifySteps.ts';
import { textArgument } from '../../runtime/toolAnswer.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { beginStep } from '../runRecord.ts';
import { forgetFoundText, noteMissingText } from './missingTexts.ts';
import { isLooking } from './observations.ts';

/** A page may take long, and a wait that ends too early fails a sound app. */
const LEAST_PATIENCE_S = 20;

const isWait = ({ name }: ToolCall): boolean => isVerificationOracleAction(name);

/** The step that a wait has left, until its outcome tells to which one it belongs. */
const notes = ownNotes(
  (): { left?: { step: StepFacts; next: StepFacts; since: number | undefined } } => ({}),
);

/** Who waits for what the next verify step expects has begun that step. It never answers itself. */
export function followWaitToItsStep(run: PlanRun, call: ToolCall): undefined {
  takeBack(run);
  const { currentStep: current } = run;
  const next = run.step((current?.index ?? 0) + 1);
  if (!next?.isVerify || !isLooking(call.name)) return;
  // There is nothing else that a first look can be for.
  if (!current) {
    beginStep(run, next);
    return;
  }
  const target = isWait(call) ? textArgument(call.args.textContent) : '';
  if (current.isVerify || !verifyWaitTargetMatchesOracle(target, next.step)) return;
  notes(run).left = { step: current, next, since: next.startedAt };
  run.currentStep = next;
  const details = { from: current.index, to: next.index, target };
  run.runtime.log('info', 'RunnerRuntime', 'verify_wait_autoadvance', details);
}

/** Unless the model has begun the step itself meanwhile. */
function takeBack(run: PlanRun): void {
  const { left } = notes(run);
  notes(run).left = undefined;
  if (left && run.currentStep === left.next && left.next.startedAt === left.since)
    run.currentStep = left.step;
}

export function allowLongerWait({ currentStep }: PlanRun, call: ToolCall): ToolCall {
  if (!isWait(call) || !currentStep?.isVerify || killSwitchDisabled('VERIFY_PRESENCE_WAIT_FLOOR'))
    return call;
  const asked = Number(call.args.timeoutSeconds);
  const isAsked = Number.isFinite(asked) && asked > 0;
  const isOfPlan = waitLiteralAuthoredOnStep(currentStep.step, textArgument(call.args.textContent));
  // What the plan does not say may never come, and fails nothing.
  if (isAsked && (asked >= LEAST_PATIENCE_S || !isOfPlan)) return call;
  return { ...call, args: { ...call.args, timeoutSeconds: LEAST_PATIENCE_S } };
}

/** Notes a text that was not found, and takes back the step that a failed wait has begun. */
export function recordWait(
  run: PlanRun,
  call: ToolCall,
  _context: ToolCallContext,
  result: ToolCallResult,
): void {
  const { currentStep: step } = run;
  if (!isWait(call) || !step?.isVerify) return;
  const { response } = result;
  const isProvisional = notes(run).left !== undefined;
  const text = result.awaitedText ?? textArgument(call.args.textContent);
  if (!isVerificationFailureResult(response)) {
    takeBack(run);
    beginStep(run, step);
    forgetFoundText(step, text);
    return;
  }
  // Whoever could not look at all has not found it missing.
  if (text !== '' && response.status !== 'error' && !isProvisional) noteMissingText(step, text, result);
  takeBack(run);
}
