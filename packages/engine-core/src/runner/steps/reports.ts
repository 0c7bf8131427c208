// What the model reports in the middle of its work.
import type { EnvironmentRetry, MeasuredElapsed } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { rawNegativeStateClaimText } from '../../evidence/claims/claimText.ts';
import {
  createTransientEnvRetryState,
  decideTransientEnvRetry,
  transientEnvRetryInstruction,
} from '../../evidence/transientFailure.ts';
import { killSwitchEnabled } from '../../ground/featureFlags.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { maybeRejectBlockedNegativeState } from '../../issues/issueRejection.ts';
import { handleReportIssue as reportIssue, storedPart } from '../../issues/reportIssue.ts';
import { inSentences, normalizeNegativeStateText, textOf } from '../../reading/words.ts';
import { answer, endTurnWith, textArgument } from '../../runtime/toolAnswer.ts';
import { formatMeasuredDuration } from '../measuredDuration.ts';
import { ownNotes, type PlanRun, type Runner } from '../planRun.ts';
import { book, type RunOutcome } from '../runRecord.ts';
import { refuseUntriedAccount } from './credentials.ts';
import { measuredElapsed } from './currentStep.ts';
import { noteDeed } from './deeds.ts';

// ---- Failures that may only be the network's

const retries = ownNotes(createTransientEnvRetryState);

interface SecondTry {
  /** Nothing when nobody had to try again. */
  retry?: EnvironmentRetry;
  /** What the report says of it. */
  sentence?: string;
}

/** Sends the report back once, with the request to try the same again. */
function askForSecondTry(
  run: PlanRun,
  { args }: ToolCall,
  rejection: 'issue_rejected' | 'block_rejected',
): SecondTry | ToolCallResult {
  const decision = decideTransientEnvRetry(retries(run), {
    enabled: killSwitchEnabled('TRANSIENT_ENV_RETRY'),
    // The model's own number could give one step two tries.
    stepIndex: run.currentStep?.index ?? 1,
    claimText: normalizeNegativeStateText(rawNegativeStateClaimText(args)),
    evidenceActions: run.runtime.loopEvidence.recentActionsSnapshot(),
    now: Date.now(),
    modelCategory: textOf(args.category) || undefined,
  });
  if (decision.kind === 'inactive') return {};
  const details = { surface: rejection, stepIndex: run.currentStep?.index };
  run.runtime.log('info', 'RunnerRuntime', `transient_env_retry:${decision.kind}`, details);
  if (decision.kind === 'passthrough') {
    const { accounting, appendSentence: sentence } = decision;
    const attemptDigests = accounting.attemptDigests.map(actions => actions.map(storedPart));
    return { retry: run.runtime.secrets.hideIn({ ...accounting, attemptDigests }), sentence };
  }
  const instruction = transientEnvRetryInstruction();
  return answer({ status: rejection, reason: 'transient_environment_retry', instruction });
}

// ---- Defects

const refusals = ownNotes(() => ({ inAnswer: -1, hasHeldBack: false }));

export async function handleReportIssue(
  runtime: Runner,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  const result = await fileIssue(runtime, call, context);
  if (runtime.run && result.response.status !== 'reported') {
    refusals(runtime.run).inAnswer = context.iteration;
  }
  return result;
}

/** The end of a run, in the same answer as a refused issue: nobody has read why, and the defect would be lost. */
export function readRefusalFirst(run: PlanRun, { iteration }: ToolCallContext): ToolCallResult | undefined {
  const refusal = refusals(run);
  if (refusal.hasHeldBack || refusal.inAnswer !== iteration) return undefined;
  refusal.hasHeldBack = true;
  return answer({
    status: 'issue_refused',
    instruction:
      'The run goes on, because a report_issue of this answer was refused. Read why, report the defect again if it holds, and then end the run.',
  });
}

const failures = ownNotes(() => ({ steps: [] as readonly number[] }));

/** Of a report that came back. The next one takes their place. */
export function noteFailures(run: PlanRun, steps: readonly number[]): void {
  failures(run).steps = steps;
}

/** Who has failed a step and then ends the run by a question may have forgotten it, or has learned better. */
function recallFailures(run: PlanRun): ToolCallResult | undefined {
  const { steps } = failures(run);
  if (steps.length === 0) return undefined;
  failures(run).steps = [];
  return answer({
    status: 'failures_untold',
    instruction: `This would end the run without a verdict, but your run_complete has failed step(s) ${steps.join(', ')}. If the app did something wrong there, end the run by \`exploration_blocked\` and name them in \`failedSteps\`, or by \`run_complete\`. If it did not, make this call again.`,
  });
}

/** What has to be read before a run may end without a verdict. */
export const readBeforeEnd = (run: PlanRun, context: ToolCallContext): ToolCallResult | undefined =>
  readRefusalFirst(run, context) ?? recallFailures(run);

async function fileIssue(runtime: Runner, call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
  const { run } = runtime;
  const { plan } = runtime.turn;
  if (!run) return reportIssue(runtime, call, context, { place: { relatedTestPlanId: plan.id } });
  const refusal = refuseUntriedAccount(run);
  if (refusal) return refusal;
  const second = askForSecondTry(run, call, 'issue_rejected');
  if ('response' in second) return second;

  const { retry, sentence } = second;
  const stepIndex = run.currentStep?.index;
  const elapsed = measuredElapsed(run);
  const result = await reportIssue(runtime, call, context, {
    place: { detectedInRunId: run.record.id, relatedTestPlanId: plan.id, relatedStepIndex: stepIndex },
    ...((retry || elapsed) && { evidence: { retry, measuredElapsed: elapsed } }),
    ...(retry && {
      corrected: { category: 'environment', description: `${textOf(call.args.description)}\n\n${sentence}` },
    }),
  });
  if (result.response.status !== 'reported') return result;
  Object.assign(run.reportedIssues.at(-1)!, { stepIndex });
  return result;
}

// ---- No way on

export async function handleBlocked(
  runtime: Runner,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  const { run } = runtime;
  const refusal =
    (run && (readBeforeEnd(run, context) ?? refuseUntriedAccount(run))) ??
    (await maybeRejectBlockedNegativeState(runtime, call, context));
  if (refusal) return refusal;
  const second = run ? askForSecondTry(run, call, 'block_rejected') : {};
  if ('response' in second) return second;

  const { args } = call;
  const [attempted, question] = [textArgument(args.attempted), textArgument(args.question)];
  const obstacle = inSentences([textArgument(args.obstacle), second.sentence]);
  const stepIndex = Number(args.stepIndex) || run?.currentStep?.index || 1;
  const block = { stepIndex, attempted, obstacle, question, ...(second.retry && { retry: second.retry }) };
  if (run) await bookBlock(run, block);
  else await postModelMessage(runtime.turn.messageHost, tellBlock(block));
  return endTurnWith({ status: 'awaiting_user_guidance' });
}

interface Block {
  stepIndex: number;
  attempted: string;
  obstacle: string;
  /** What the user should decide or provide. */
  question: string;
  retry?: EnvironmentRetry;
}

const tellBlock = (block: Block & { measuredElapsed?: MeasuredElapsed }) => ({
  text: block.question || block.obstacle,
  actionName: 'exploration_blocked',
  actionArgs: { ...block },
});

/** The run ends without a verdict, and the user reads what to do for the next one. */
export async function bookBlock(
  run: PlanRun,
  block: Block,
  more: Pick<RunOutcome, 'stepResults'> = {},
): Promise<void> {
  const { obstacle, question } = block;
  const elapsed = measuredElapsed(run);
  await book(run, {
    status: 'blocked',
    terminationReason: 'supervisor_halted',
    // Whoever reads the results of a night has to learn there what to do for the next one.
    summary: inSentences([obstacle || 'Agent blocked', question, describeElapsed(elapsed)]),
    message: tellBlock({ ...block, ...(elapsed && { measuredElapsed: elapsed }) }),
    ...more,
  });
}

/** Where nobody has waited for the app, the time says nothing of it. */
const LEAST_WAIT_MS = 10_000;

function describeElapsed(elapsed: MeasuredElapsed | undefined): string {
  if (!elapsed || elapsed.stepMs < LEAST_WAIT_MS) return '';
  const { stepIndex, stepMs, runMs } = elapsed;
  const ofRun = runMs ? `, ${formatMeasuredDuration(runMs)} into the run` : '';
  return `Measured on this attempt: ${formatMeasuredDuration(stepMs)} on step ${stepIndex}${ofRun}.`;
}

// ---- Values for later steps and plans

export function handleSaveToMemory(run: PlanRun, call: ToolCall): ToolCallResult {
  const { memory, options } = run;
  const { args } = call;
  const key = textArgument(args.key);
  if (!key) return answer({ status: 'error', error: 'key is required' });
  const value = typeof args.value === 'number' ? `${args.value}` : args.value;
  // A later step would go on with an empty one.
  if (typeof value !== 'string') return answer({ status: 'error', error: 'value is required, as a text' });
  memory.set(key, value);
  options.onMemoryUpdate?.(Object.fromEntries(memory));
  const result = answer({ status: 'ok', saved: key });
  // To remember something may be all that a step asks for.
  noteDeed(run, call, result);
  return result;
}
