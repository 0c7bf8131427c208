// Where a value is looked for, a part of the page will not do.
import type { ToolCall, ToolCallContext } from '../../contracts/loop.ts';
import { messageOf } from '../../errors/errorText.ts';
import { killSwitchDisabled, killSwitchEnabled } from '../../ground/featureFlags.ts';
import { addMessage } from '../../ground/postMessage.ts';
import { quotesIn, unifyQuotes } from '../../reading/words.ts';
import { isMobileAction } from '../../tools/mobileTools.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { bookLook, isLooking, isWaiting, lookOf, stepsAhead } from './observations.ts';
import { strictPins } from './pins.ts';

/** The steps that are judged by the page that the active one finds. */
const stepsOnPage = (run: PlanRun): StepFacts[] =>
  [run.currentStep, ...stepsAhead(run)].filter(step => step?.isVerify) as StepFacts[];

const lookForValue = (run: PlanRun): boolean =>
  stepsOnPage(run).some(step => strictPins(run, step).length > 0);

/** `"Your cart" is not on the page`: the rest of the page would show it. */
const lookForText = (run: PlanRun): boolean =>
  stepsOnPage(run).some(({ step: { criteria = [] } }) =>
    criteria.some(({ check }) => quotesIn(unifyQuotes(check)).length > 0),
  );

/** Where a value is looked for, the whole page is needed and not only what has changed. */
export function askForWholeOutline(run: PlanRun, call: ToolCall): ToolCall {
  const { name } = call;
  // What an action leaves behind is the page of the next step, while on a verify step only looks count.
  const isJudged = isLooking(name) || isWaiting(name) || run.currentStep?.isVerify === false;
  if (!isJudged || name === 'full_page_screenshot' || isMobileAction(name)) return call;
  // Of a list, only its whole state before and afterwards tells what has come.
  const isCompared = run.hasRunBefore || lookForValue(run) || lookForText(run);
  if (killSwitchDisabled('PIN_PAGE_GROUNDING') || !isCompared) return call;
  return { ...call, args: { ...call.args, fullSnapshot: true } };
}

const notes = ownNotes(() => ({ hasPicture: false }));

/** One picture of the whole page for all steps that are judged by it. */
export async function takeCanonicalPicture(
  run: PlanRun,
  _call: ToolCall,
  context: ToolCallContext,
): Promise<void> {
  const { currentStep: step, runtime } = run;
  if (!killSwitchEnabled('EVIDENCE_FIDELITY') || context.isMobile || !step?.isVerify) return;
  if (notes(step).hasPicture || !lookForValue(run)) return;
  const steps = stepsOnPage(run);
  for (const each of steps) notes(each).hasPicture = true;
  const batch = steps.map(({ index }) => index);
  const call = { name: 'full_page_screenshot', args: {} };
  try {
    const result = await runtime.actionPaths.executeAction(call, context);
    const { message } = result;
    const seen = lookOf(run, call, result);
    if (!seen?.picture || !message) {
      runtime.log('warn', 'RunnerRuntime', 'evidence_fidelity:canonical_capture_empty', { batch });
      return;
    }
    await addMessage(run.messageHost, message, { screenshotBase64: seen.picture });
    const look = { ...seen, messageId: message.id };
    bookLook(run, look);
    const { messageId: screenshotId, captureMode } = look;
    const details = { screenshotId, captureMode, batch };
    runtime.log('info', 'RunnerRuntime', 'evidence_fidelity:canonical_captured', details);
  } catch (error) {
    if (!runtime.isRunning) throw error;
    const details = { batch, error: messageOf(error) };
    runtime.log('warn', 'RunnerRuntime', 'evidence_fidelity:canonical_capture_failed', details);
  }
}
