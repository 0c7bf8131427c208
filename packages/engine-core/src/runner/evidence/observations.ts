// Which page speaks for which step.
import { pageTextOf } from '../../actions/actionResponse.ts';
import { actionsOf } from '../../contracts/actionKinds.ts';
import type { EnvState } from '../../contracts/browserService.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { APP_IS_GONE } from '../../errors/lostPage.ts';
import { isVerificationFailureResult } from '../../evidence/verificationEvidence.ts';
import { stepMarkerFoldEnabled } from '../../ground/featureFlags.ts';
import { lookAtPage } from '../../issues/issueCapture.ts';
import { readsPictures } from '../../llm/pictures.ts';
import { isStaticVerifyStep, pageSnapshotMatchesVerifyStep } from '../../plans/verifySteps.ts';
import { textOf } from '../../reading/words.ts';
import type { Look, PlanRun, StepFacts } from '../planRun.ts';
import { forgetShownTexts } from './missingTexts.ts';
import { isPageChanged, noteOwnChange } from './ownChanges.ts';
import { noteTold } from './toldTexts.ts';

/** Their answers show the app to a model that wants to judge it. */
const LOOKING = actionsOf('look', 'check', 'script');
export const isLooking = (name: string): boolean => LOOKING.has(name);

const IDLE = actionsOf('open', 'wait');
const WAITING = actionsOf('wait');
/** A browser's outline holds all of a page, but a phone tells only what is in view. */
const READING_ON = actionsOf('wait', 'swipe');
/** Leaves the app as it is. Only of scripts nobody knows before their changes are seen. */
export const isWaiting = (name: string): boolean => WAITING.has(name);
export const isPassive = (name: string): boolean => isLooking(name) || IDLE.has(name);

/** Books what an action showed, for the active step and those that it speaks for as well. */
export function recordLook(
  run: PlanRun,
  call: ToolCall,
  _context: ToolCallContext,
  result: ToolCallResult,
): void {
  if (hasTouchedApp(call, result)) run.epoch += 1;
  noteOwnChange(run, call, result);
  noteTold(run, call, result);
  const look = lookOf(run, call, result);
  if (!look) return;
  bookLook(run, look);
  if (!wasSeen(run, look)) return;
  const { currentStep: current } = run;
  const { response } = result;
  if (current?.isVerify && isLooking(call.name)) {
    if (response.status !== 'error' && !isVerificationFailureResult(response)) current.isObserved = true;
  }
  markAhead(run, look, result);
}

/** Whether the run's model reads pictures. */
export const canSee = ({ session, runtime }: PlanRun): boolean =>
  !session.config.snapshotOnly && readsPictures(runtime.model);

/** Whether the model has got to see anything of the page. */
export const wasSeen = (run: PlanRun, { unread, picture }: Look): boolean =>
  unread !== 'late' || (Boolean(picture) && canSee(run));

/** Nothing when the answer shows nothing. */
export function lookOf(run: PlanRun, { name, args }: ToolCall, result: ToolCallResult): Look | undefined {
  const { observation, message, response } = result;
  if (!observation || (isLooking(name) && isAppGone(response))) return undefined;
  const look = newLook(run, name, observation);
  if (!look.outline && !look.picture && !look.unread) return undefined;
  return {
    ...look,
    intent: textOf(args.intent) || undefined,
    messageId: message?.hasScreenshot ? message.id : undefined,
  };
}

/** What a phone shows after it was lost says nothing of the app. Of an action that closes the app, it does. */
const isAppGone = ({ note }: ToolCallResult['response']): boolean => textOf(note).includes(APP_IS_GONE);

const newLook = (run: PlanRun, actionName: string, observation: EnvState): Look => ({
  step: run.currentStep?.index,
  actionName,
  at: Date.now(),
  epoch: run.epoch,
  ...(isPageChanged(run) && { isChangedByAgent: true }),
  outline: pageTextOf(observation),
  outlineKind: observation.snapshotKind,
  unread: observation.unread,
  canvasDominant: observation.canvasDominant === true,
  goesOn: observation.goesOn,
  url: observation.url,
  picture: observation.screenshot || undefined,
  captureMode: observation.captureMode,
});

function hasTouchedApp({ name }: ToolCall, { response, observation }: ToolCallResult): boolean {
  // The page that could not be reached stands in place of the old one.
  if (name === 'navigate' && !observation?.url) return true;
  // Scripts and failed actions may have done something all the same.
  const isDoubtful = name === 'run_js' || response.status === 'error';
  return isDoubtful ? Boolean(observation?.changes?.length) : !isPassive(name);
}

/** For all steps that the page speaks for. */
export function bookLook(run: PlanRun, look: Look): void {
  run.looks.push(look);
  const { currentStep: current } = run;
  const steps = stepsAhead(run);
  if (current && !current.isVerify) forgetEarlyLooks(run, current);
  // Who waits or scrolls after a look has read how the page is by then.
  const isRead = isLooking(look.actionName) || (READING_ON.has(look.actionName) && current?.isObserved);
  if (current?.isVerify && isRead) {
    // Who has gone past a step and comes back finds another page than its own.
    current.wasReopened ||= hasGonePast(run, current);
    if (!current.wasReopened) dropOutdated(run, current);
    steps.unshift(current);
  }
  for (const step of steps) {
    step.looks.push(look);
    forgetShownTexts(step, look);
  }
}

const hasGonePast = ({ steps }: PlanRun, { index }: StepFacts): boolean =>
  steps.slice(index).some(({ startedAt }) => startedAt !== undefined);

/** No proof is older than the action before it: who has looked earlier has to look again. */
function forgetEarlyLooks(run: PlanRun, { index: done }: StepFacts): void {
  const isEarly = ({ step = 0, epoch }: Look) => step > done && epoch < run.epoch;
  for (const step of run.steps.slice(done)) {
    if (!step.isVerify) return;
    if (!step.looks.some(isEarly)) continue;
    step.looks.splice(0, step.looks.length, ...step.looks.filter(look => !isEarly(look)));
    step.isObserved = false;
  }
}

/** What was there before the step, or before the same page was loaded again, says nothing about now. */
function dropOutdated(run: PlanRun, { isObserved, looks }: StepFacts): void {
  const load = run.looks.findLast(({ actionName }) => actionName === 'navigate');
  const isOutdated = ({ epoch, url }: Look) =>
    isObserved ? load && epoch < load.epoch && url === load.url : epoch < run.epoch;
  looks.splice(0, looks.length, ...looks.filter(look => !isOutdated(look)));
}

/** The verify steps behind the active one that will find the page as it is now. */
export function stepsAhead({ currentStep: current, steps }: PlanRun): StepFacts[] {
  const following = steps.slice(current?.index ?? 0);
  const [next] = following;
  if (!next?.isVerify) return [];
  if (!current?.isVerify || !isStaticVerifyStep(next.step)) return [next];
  const end = following.findIndex(({ step }) => !isStaticVerifyStep(step));
  return end < 0 ? following : following.slice(0, end);
}

/** Who has looked at a page for one check has seen it for the next ones, too. */
function markAhead(run: PlanRun, look: Look, result: ToolCallResult): void {
  // A web page without an outline is the same as before, but a phone without one shows a part of the app.
  const steps = look.outline || look.url ? stepsAhead(run) : [];
  for (const step of steps) {
    if (isStaticVerifyStep(step.step)) {
      if (run.currentStep?.isVerify) step.isObserved = true;
    } else if (pageSnapshotMatchesVerifyStep(look.outline, step.step)) {
      if (stepMarkerFoldEnabled()) continue;
      step.isObserved = true;
      const verifyEvidence = `Captured matching evidence for upcoming verify step ${step.index}: ${step.step.text}. Use this evidence for the verify step before changing the form state, and judge for yourself whether it bears the step out.`;
      result.response = { ...result.response, verifyEvidence };
    }
  }
}

/**
 * The Runner itself looks at the app, past all gates, and books what it sees for the active step. It opens no gate,
 * because the model has not seen it. None when it fails.
 */
export async function lookAtApp(run: PlanRun, context: ToolCallContext): Promise<Look | undefined> {
  const seen = await seeApp(run, context);
  if (seen) bookLook(run, seen);
  return seen;
}

export const seeApp = (run: PlanRun, context: ToolCallContext): Promise<Look | undefined> =>
  context.isMobile ? lookAtPhone(run, context) : lookAtWeb(run);

async function lookAtWeb(run: PlanRun): Promise<Look | undefined> {
  const page = await lookAtPage(run.runtime, run.session, { fullSnapshot: true, afterLoading: true });
  return page?.screenshot || page?.aiSnapshot ? newLook(run, 'screenshot', page) : undefined;
}

async function lookAtPhone(run: PlanRun, context: ToolCallContext): Promise<Look | undefined> {
  const call = { name: 'mobile_screenshot', args: {} };
  const { observation, response } = await run.runtime.actionPaths.executeMobileAction(call, context);
  return observation?.screenshot && !isAppGone(response) ? newLook(run, call.name, observation) : undefined;
}
