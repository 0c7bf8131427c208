// Texts that a wait did not find, until something makes it good.
import { isStrict } from '@zorvanta/shared-types';
import { actionsOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { isInteractiveClickTarget } from '../../evidence/loopBlockAttribution.ts';
import {
  isVerificationFailureResult,
  normalizeText,
  pageSnapshotSatisfiesTarget,
  verificationFailureText,
} from '../../evidence/verificationEvidence.ts';
import { interactionClearsPresenceOracleEnabled, verifyGatedDoneEnabled } from '../../ground/featureFlags.ts';
import { criteriaOf } from '../../plans/planCriteria.ts';
import {
  waitLiteralAuthoredOnStep,
  waitLiteralHasSignificantTokens,
  waitTimeoutMsFromFailureText,
} from '../../plans/planLiterals.ts';
import { contentTokens } from '../../plans/userChecks.ts';
import { checkTextAssertsAbsence } from '../../reading/absence.ts';
import { citationSubstantiates, pinPresentInPage } from '../../reading/citations.ts';
import { textOf } from '../../reading/words.ts';
import { formatMeasuredDuration } from '../measuredDuration.ts';
import { type Look, type OpenCheck, ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { flashesIn } from './outlines.ts';

/** Four waits long. What was seen earlier says nothing about now. */
const LONGEST_MEMORY_MS = 80_000;

/** Whether a message said so for a moment. That is all that messages do. */
export function hasFlashedUp(step: StepFacts, text: string, { response }: ToolCallResult): boolean {
  const outlines = [textOf(response.pageSnapshot), ...step.looks.map(({ outline }) => outline)];
  const hasCome = outlines.some(outline => pinPresentInPage(flashesIn(outline), text));
  if (!hasCome || wantsItGone(step, text)) return false;
  addNote(response, `"${text}" came up as a message after the last action and has gone since. It was shown.`);
  return true;
}

/** Nobody can call it missing: the page draws itself, or showed the text when it was last looked at. */
export function noteVanishedText(
  run: PlanRun,
  step: StepFacts,
  text: string,
  result: ToolCallResult,
): boolean {
  if (step.vanished && normalizeText(step.vanished.text) === normalizeText(text)) return true;
  const isPainted = result.groundingCanvasDominant ?? result.loopDetectorUpdate?.canvasDominant ?? false;
  const seen = isPainted || wantsItGone(step, text) ? undefined : lastSeen(step, text);
  if (!isPainted && !seen) return false;
  step.vanished = { text, ...(seen && { seen }) };
  const details = { stepIndex: step.index, literal: text.slice(0, 120), seenOnStep: seen?.step };
  run.runtime.log('warn', 'RunnerRuntime', 'verify_gate:oracle_failure_abstained', details);
  if (seen) tellModel(step, text, seen, result);
  return true;
}

function addNote(response: ToolCallResult['response'], note: string): void {
  response.note = [response.note, note].filter(Boolean).join(' ');
}

function lastSeen({ isObserved, looks }: StepFacts, text: string): Look | undefined {
  const last = looks.at(-1);
  const isRecent = isObserved && last && Date.now() - last.at <= LONGEST_MEMORY_MS;
  const wasThere = isRecent && waitLiteralHasSignificantTokens(text) && pinPresentInPage(last.outline, text);
  return wasThere ? last : undefined;
}

function tellModel({ index }: StepFacts, text: string, seen: Look, { response }: ToolCallResult): void {
  const age = formatMeasuredDuration(Date.now() - seen.at);
  const isOfOtherStep = seen.step !== undefined && seen.step !== index;
  const place = `a page frame captured ${age} earlier, ${isOfOtherStep ? `on step ${seen.step}` : 'before this step'}`;
  const note = `"${text}" was present in ${place}, and the live page does not show it now. A frame taken before this step cannot tell a state that was briefly shown apart from one that never rendered, so this step will NOT be graded pass or fail — it is recorded as not verified. Describe what you actually observed and move on with the plan; do not claim the check passed.`;
  addNote(response, note);
  response.retainedFrameAbstain = true;
}

/** Other texts of the plan that were missing before. Each has to turn up by itself. */
const missingBefore = ownNotes<OpenCheck[]>(() => []);

export function noteMissingText(
  run: PlanRun,
  step: StepFacts,
  awaited: string,
  { response }: ToolCallResult,
): void {
  if (!verifyGatedDoneEnabled()) return;
  const isOfPlan = (text: string) => waitLiteralAuthoredOnStep(step.step, text);
  const { openCheck: open } = step;
  const error = verificationFailureText(response);
  const missing = { error, awaited, timeoutMs: waitTimeoutMsFromFailureText(error), at: Date.now() };
  if (open && isOfPlan(open.awaited)) {
    // A guess that fails as well does not make good what the plan itself wants to see.
    if (!isOfPlan(awaited)) return;
    // Nor does a text without which the step may pass.
    const isLesser = isOnlyWarnedOf(step, awaited) && !isOnlyWarnedOf(step, open.awaited);
    missingBefore(step).push(isLesser ? missing : open);
    if (isLesser) return;
  }
  step.openCheck = missing;
  const details = { stepIndex: step.index, action: 'wait_for_element' };
  run.runtime.log('warn', 'RunnerRuntime', 'verify_gate:oracle_failure_recorded', details);
}

/** Of the checks that speak of the text, none has to pass. */
export function isOnlyWarnedOf({ step }: StepFacts, text: string): boolean {
  const speakOfIt = criteriaOf(step).filter(criterion =>
    waitLiteralAuthoredOnStep({ type: 'verify', text: '', criteria: [criterion] }, text),
  );
  const decisive = speakOfIt.length > 0 ? speakOfIt : criteriaOf(step);
  return !decisive.some(isStrict);
}

/** The very text was found after all. */
export function clearFoundText(step: StepFacts, text: string): void {
  const isSame = (other: string) => normalizeText(other) === normalizeText(text);
  const before = missingBefore(step);
  before.splice(0, before.length, ...before.filter(({ awaited }) => !isSame(awaited)));
  if (step.openCheck && isSame(step.openCheck.awaited)) step.openCheck = before.pop();
  if (step.vanished && isSame(step.vanished.text)) step.vanished = undefined;
}

/** A later page of the step shows the text, in whatever notation. */
export function clearShownText(step: StepFacts, { outline }: Look): void {
  const missing = [...missingBefore(step), step.openCheck].map(check => check?.awaited);
  for (const text of [...missing, step.vanished?.text]) {
    if (text && !wantsItGone(step, text) && shows(outline, text)) clearFoundText(step, text);
  }
}

const shows = (outline: string, text: string): boolean =>
  pinPresentInPage(outline, text) || pageSnapshotSatisfiesTarget(text, outline);

/** Then a wait that fails is what the step hopes for, and a page that shows the text proves nothing good. */
export function wantsItGone({ step: { text, criteria = [] } }: StepFacts, awaited: string): boolean {
  const texts = [text, ...criteria.map(({ check }) => check)];
  const words = contentTokens(awaited);
  // Of "The dialog is gone" and "The list shows Anna", only one is about Anna.
  const about = texts.filter(each => [...contentTokens(each)].some(word => words.has(word)));
  return (about.length > 0 ? about : texts).some(each => checkTextAssertsAbsence(each, awaited));
}

const USING: ReadonlySet<string> = new Set(['click_at', ...actionsOf('write')]);

/** Whoever uses the very thing that a wait did not find has found it. */
export function clearByInteraction(
  run: PlanRun,
  { name }: ToolCall,
  _context: ToolCallContext,
  { response, noObservedEffect }: ToolCallResult,
): void {
  const { currentStep: current, runtime } = run;
  const hasFailed = response.status === 'error' || isVerificationFailureResult(response);
  if (!current || !USING.has(name) || hasFailed || noObservedEffect) return;
  for (const step of [run.step(current.index - 1), current]) {
    const text = step?.openCheck?.awaited;
    if (!step || !text || !waitLiteralHasSignificantTokens(text) || wantsItGone(step, text)) continue;
    if (!namesOfUsed(response).some(used => citationSubstantiates(used, text))) continue;
    const isEnforced = interactionClearsPresenceOracleEnabled();
    if (isEnforced) clearFoundText(step, text);
    const event = `interaction_clears_presence_oracle:${isEnforced ? 'cleared' : 'would_clear'}`;
    runtime.log('warn', 'RunnerRuntime', event, { failStep: step.index, currentStep: current.index });
  }
}

/** As the app calls them, never as the model does. */
function namesOfUsed({ clickTarget, clickedElement, typedIntoField }: ToolCallResult['response']): string[] {
  const control = isInteractiveClickTarget(clickTarget)
    ? [clickTarget?.accessibleName, clickTarget?.text]
    : [];
  const element = (clickedElement as { text?: string } | undefined)?.text;
  return [...control, element, textOf(typedIntoField)].filter(used => used?.trim()) as string[];
}
