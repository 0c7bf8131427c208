// What a verify step demands before anything else may happen.
import { hasReadableInbox } from '../../accounts/testingEmailPolicy.ts';
import { actionsOf, browserActionsOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { stepMarkerFoldEnabled } from '../../ground/featureFlags.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { beginStep } from '../runRecord.ts';
import { isLooking, recordLook } from './observations.ts';
import { askForWholeOutline, takeCanonicalPicture } from './wholePages.ts';

const refuse = (error: string): ToolCallResult => ({
  response: { status: 'error', error },
  isMetaTool: true,
  resetLoopDetector: true,
});

const demands = ownNotes(() => ({ count: 0, observed: 0 }));
const MOST_DEMANDS = 3;

/** Who does not look for all that would be refused for ever. What nobody has seen does not pass in the end. */
function isInVain(run: PlanRun): boolean {
  const demand = demands(run);
  const { length } = run.steps.filter(({ isObserved }) => isObserved);
  demand.count = demand.observed === length ? demand.count + 1 : 1;
  demand.observed = length;
  return demand.count > MOST_DEMANDS;
}

/** The ways to look that the model has. */
function waysToLook({ session: { config } }: PlanRun): string {
  if (config.platform === 'mobile') return 'mobile_screenshot';
  return `${config.snapshotOnly ? 'snapshot' : 'screenshot'} or wait_for_element`;
}

// ---- Before an action

const isolations = ownNotes(() => ({ refusedAt: -1 }));

/** A step's marker and an action in one answer: the action would speak for a page that nobody has looked at. */
export async function isolateVerifyMarker(
  run: PlanRun,
  { name }: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult | undefined> {
  const { currentStep: step, runtime } = run;
  if (!step?.isVerify || !stepMarkerFoldEnabled() || !isMarkedInAnswer(step, context)) return undefined;
  const note = isolations(step);
  // Who insists would be refused for ever.
  if (note.refusedAt === step.looks.length) return lookInPlaceOfModel(run, step, context);
  note.refusedAt = step.looks.length;
  runtime.log('info', 'RunnerRuntime', 'verify_marker_isolation:blocked', { stepIndex: step.index });
  const { index } = step;
  // It leaves the loop detector alone, or the same refusal again and again would never count as a circle.
  return {
    response: {
      status: 'error',
      error: `The verify marker for step ${index} must stand alone — do not co-locate an action with it. Re-observe and capture evidence for step ${index} on a fresh turn (call ${waysToLook(run)} by itself), then evaluate the criteria.`,
    },
    isMetaTool: true,
    supervisorEntry: supervisorEntry(name, 'verify_marker_isolation'),
  };
}

const isMarkedInAnswer = ({ index }: StepFacts, { calls, callIndex }: ToolCallContext): boolean =>
  calls
    .slice(0, callIndex)
    .some(({ name, args }) => name === 'signal_step' && Number(args.stepIndex) === index);

async function lookInPlaceOfModel(
  run: PlanRun,
  { index }: StepFacts,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  const call = askForWholeOutline(run, {
    name: context.isMobile ? 'mobile_screenshot' : 'screenshot',
    args: { intent: `Auto-captured verification evidence for step ${index}` },
  });
  const result = await run.runtime.actionPaths.executeAction(call, context);
  recordLook(run, call, context, result);
  result.response.note = `The verify marker for step ${index} was emitted with a co-located action across consecutive generations; Zorvanta captured verification evidence for step ${index} directly (a standalone screenshot taken while the step is active). Evaluate the criteria for step ${index} now, then continue.`;
  await takeCanonicalPicture(run, call, context);
  return result;
}

const supervisorEntry = (action: string, skippedReason: string) => ({
  action,
  intent: 'not dispatched to the browser',
  skipped: 'meta' as const,
  skippedReason,
});

/** "Reload the page and look" is done in this order, and so is "On a phone, the menu is hidden". */
const GOING = actionsOf('navigate', 'launch', 'tab', 'resize', 'scroll');

/** On a verify step that nobody has looked at yet, only looking is allowed, and going where there is something to see. */
export function demandEvidence(run: PlanRun, { name }: ToolCall): ToolCallResult | undefined {
  const { currentStep: step } = run;
  if (!step?.isVerify || step.isObserved || isLooking(name) || GOING.has(name) || isInVain(run))
    return undefined;
  return {
    ...refuse(
      `Step ${step.index} requires explicit verification evidence before any other browser action. Call ${waysToLook(run)} for: ${step.step.text}`,
    ),
    supervisorEntry: supervisorEntry(name, 'verify_evidence_required'),
  };
}

const WRITES = browserActionsOf('write');

/** An address that the step spells out must be typed as it is. */
export function tellStepText({ currentStep }: PlanRun, call: ToolCall): ToolCall {
  const stepText = currentStep?.step.text;
  return stepText && WRITES.has(call.name) ? { ...call, args: { ...call.args, stepText } } : call;
}

// ---- Before the next step, and before the end

/** Refuses to go past a verify step without evidence, up to but not including `before`. That step becomes the active one. */
export function demandSkippedEvidence(run: PlanRun, before: number): ToolCallResult | undefined {
  const step = run.steps.find(
    ({ index, isVerify, isObserved, isSkipped }) => index < before && isVerify && !isObserved && !isSkipped,
  );
  if (!step || isInVain(run)) return undefined;
  step.wasReopened = true;
  step.lacksMarker = step.startedAt === undefined;
  beginStep(run, step);
  return refuse(
    `Step ${step.index} is a VERIFY step and requires explicit verification evidence before advancing. Call ${waysToLook(run)} for: ${step.step.text}`,
  );
}

/** What stands in the way of a report that the run has passed: unseen steps, and mail that nobody has read. */
export function refuseEarlyPass(
  run: PlanRun,
  { args }: ToolCall,
  { session }: ToolCallContext,
): ToolCallResult | undefined {
  if (args.status !== 'passed') return undefined;
  return demandSkippedEvidence(run, Number.POSITIVE_INFINITY) ?? demandMail(run, session.config);
}

type Config = PlanRun['session']['config'];

/** A new account has to be confirmed by a mail that nobody has read. */
export function lacksMail({ runtime, session }: PlanRun, config: Config = session.config): boolean {
  const { _emailVerificationExpected: isExpected, _checkEmailCallCount: checks } = runtime.emailState;
  return isExpected && checks === 0 && hasReadableInbox(config);
}

function demandMail(run: PlanRun, config: Config): ToolCallResult | undefined {
  // Where the mail service is down, the run would be refused for ever.
  if (!lacksMail(run, config) || run.runtime.emailState.isInboxUnreadable) return undefined;
  return refuse(
    'Account creation appears to require email verification but check_email was never called. Read the inbox via check_email and complete verification (click the verification link or enter the verification code) before reporting complete.',
  );
}
