// Values that the plan expects, looked up on the pages of the run.
import { isStrict, type PlanCriterion } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { killSwitchDisabled, reobserveWithholdEnabled } from '../../ground/featureFlags.ts';
import { demandedPinOf } from '../../plans/pinnedValues.ts';
import { type Look, ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { canSee, isLooking, lookAtApp, stepsAhead } from './observations.ts';
import { isReadable } from './outlines.ts';
import { showsPin } from './shownTexts.ts';

/** The checks of a verify step that cannot pass without their value. */
export const strictPins = ({ tokenValues }: PlanRun, { step, isVerify }: StepFacts): PlanCriterion[] =>
  isVerify
    ? (step.criteria ?? []).filter(criterion => isStrict(criterion) && demandedPinOf(criterion, tokenValues))
    : [];

const notes = ownNotes(() => ({ lookedAgainAt: -1 }));

/**
 * A page that came only in part, without a value that the plan expects, or without a picture, is looked at once more: once a
 * step, and anew when somebody has done something since. Action steps may have something to see as well.
 */
export async function lookAgainForPins(
  run: PlanRun,
  call: ToolCall,
  context: ToolCallContext,
  result: ToolCallResult,
): Promise<void> {
  const { currentStep: current } = run;
  if (!current || !isLooking(call.name)) return;
  if (!reobserveWithholdEnabled() || killSwitchDisabled('PIN_PAGE_GROUNDING')) return;
  const last = run.looks.findLast(({ outline }) => outline);
  // Neither a painted page nor the mere picture of a phone gets more text by looking again.
  if (last?.canvasDominant || (context.isMobile && !last)) return;
  const isWhole = (look: Look) => look.epoch === run.epoch && isReadable(look);
  // Where nothing has changed since an earlier step, a look brings no text, and that step has kept the page.
  const looks = current.isVerify ? current.looks : run.looks;
  const isInPart = !context.isMobile && !looks.some(isWhole);
  const judged = current.isVerify ? [current, ...stepsAhead(run)] : [];
  const unclear = [
    ...(isInPart ? [current] : []),
    ...judged.filter(step => lacksPin(run, step) || lacksPicture(run, step)),
  ].filter(step => notes(step).lookedAgainAt !== run.epoch);
  if (unclear.length === 0) return;
  for (const step of unclear) notes(step).lookedAgainAt = run.epoch;
  const lacking = unclear.filter(step => lacksPin(run, step));
  const page = await lookAtApp(run, context);
  const late = lacking.filter(step => !lacksPin(run, step));
  if (page && late.length > 0) showInstead(page, result);
  const [steps, grounded] = [unclear, late].map(each => each.map(({ index }) => index));
  run.runtime.log('info', 'RunnerRuntime', 'verify_reobserve:triggered', { steps, grounded });
}

/** Or the model would report as missing what was only late. */
export function showInstead({ outline, picture }: Look, result: ToolCallResult, before = ''): void {
  const { observation } = result;
  if (observation) result.observation = { ...observation, aiSnapshot: outline, domChanges: undefined };
  const { snapshotKind: _, note, ...response } = result.response;
  const explanation = `The page was still changing${before}. This is how it looks now.`;
  result.response = {
    ...response,
    note: [note, explanation].filter(Boolean).join(' '),
    pageSnapshot: outline,
  };
  if (picture && result.parts) result.parts = [{ inlineData: { mimeType: 'image/png', data: picture } }];
}

/** White letters on white are in every outline. */
const lacksPicture = (run: PlanRun, { looks }: StepFacts): boolean =>
  canSee(run) && !looks.some(({ picture, epoch }) => picture && epoch === run.epoch);

const lacksPin = (run: PlanRun, step: StepFacts): boolean =>
  strictPins(run, step).some(criterion => showsPin(run, step, criterion) !== true);
