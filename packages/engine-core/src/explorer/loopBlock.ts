// The loop ended an agent that went in circles. Was it the app's fault? Only then is there an issue to file.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ClickTarget } from '../contracts/browserService.ts';
import { recoverPageGuardError } from '../errors/blockErrors.ts';
import { messageOf } from '../errors/errorText.ts';
import { shouldRejectEmptyEvidenceIssueReport } from '../evidence/issueEvidenceGate.ts';
import {
  classifyLoopBlockTarget,
  describeClickHandlerEvidence,
  describeClickTarget,
} from '../evidence/loopBlockAttribution.ts';
import { loopBlockAttributionEnabled } from '../ground/featureFlags.ts';
import { lookAtPage } from '../issues/issueCapture.ts';
import { recordIssue } from '../issues/reportIssue.ts';
import type { Explorer } from './types.ts';

/** Looks into the first block of a step. No tool call is waiting for it, so a failure to store the issue is only logged. */
export async function recordLoopBlockIssue(
  runtime: Explorer,
  session: ChatSession,
  message: string,
  stepIndex: number,
): Promise<void> {
  const { turn } = runtime;
  // One step can be blocked several times, and only its first block is looked into.
  if (stepIndex === turn._loopBlockIssueRecordedStep) return;
  // Set before the first await, so that a second call during the judging returns at once. It also
  // stays set after a failure: the same step is not tried again.
  turn._loopBlockIssueRecordedStep = stepIndex;
  try {
    await judgeLoopBlock(runtime, session, { stepIndex, detectorSignal: message });
  } catch (error) {
    // A run that has ended and an error of the page guard concern the caller, so they go on up.
    // Other errors end in the log.
    if (!runtime.isRunning || recoverPageGuardError(error)) throw error;
    const details = { stepIndex, error: messageOf(error) };
    runtime.log('error', 'ExplorerRuntime', 'loop_block: issue could not be filed', details);
  }
}

interface LoopBlock {
  stepIndex: number;
  /** Why the loop was ended, in the detector's words. */
  detectorSignal: string;
}

/**
 * Leaves at the first sign that the app is not to blame, and files one of two issues if there is
 * none. The order counts: a page that responded is let off before its clicks are classified, and
 * the screenshot is taken only once an issue is certain to be tried.
 */
async function judgeLoopBlock(runtime: Explorer, session: ChatSession, block: LoopBlock) {
  // Each outcome is logged with the step and the detector's words, so suppressed loops can be
  // traced too.
  const log = (outcome: string, details: object = {}) =>
    runtime.log('info', 'ExplorerRuntime', `loop_block: ${outcome}`, { ...block, ...details });
  if (runtime.loopEvidence.recentLoopDrivenByNonCommittedWrites()) {
    return log('suppressed false customer issue — streak driven by non-committed writes');
  }
  const evidenceActions = runtime.loopEvidence.recentActionsSnapshot();
  // Then it was the agent that went in circles, and a person would see a page that works.
  if (evidenceActions.some(({ changes = [] }) => changes.length > 0)) {
    return log('suppressed false customer issue — the page did respond');
  }
  // With the flag off the list is empty, so clicks neither serve as evidence nor can blame a
  // control; the recorded actions have to carry the issue alone.
  const clickTargets = loopBlockAttributionEnabled() ? runtime.loopEvidence.recentClickTargetsSnapshot() : [];
  // There are no steps to reproduce, so the verdict rests on the actions and clicks that are
  // passed along.
  const isUnfounded = shouldRejectEmptyEvidenceIssueReport({
    category: 'logical',
    reproSteps: [],
    evidenceActions,
    clickTargets,
  });
  if (isUnfounded) {
    const evidenceActionCount = evidenceActions.length;
    return log('suppressed false customer issue — empty evidence bundle', { evidenceActionCount });
  }

  const { attribution, target } = classifyLoopBlockTarget(clickTargets);
  const clickCount = clickTargets.length;
  // Here the agent clicked something that is not meant to react. That outweighs even an error of
  // the page: five clicks on a plain div file nothing, although a page error was recorded.
  if (attribution === 'non-interactive-target' || attribution === 'agent-side-noop-anchor') {
    const targetLabel = describeClickTarget(target);
    const reason = attribution === 'agent-side-noop-anchor' ? 'noop-anchor' : 'non-interactive-target';
    // Left on the turn for others to read, for example as target 'div "Save"' with the reason
    // "non-interactive-target".
    runtime.turn._loopBlockInteractionBlock = { target: targetLabel, reason };
    const details = { attribution, targetLabel, clickCount };
    return log('suppressed false customer issue — agent-side interaction, target not actuated', details);
  }

  const screen = await captureLoopBlockScreenshot(runtime, session);
  // Any attribution that is left besides the unresponsive control ends as a stuck page, which
  // blames no single element.
  const issue =
    attribution === 'custom-control-unresponsive'
      ? unresponsiveControlIssue(target, screen)
      : stuckPageIssue(screen);
  // The screen is spread into the context, so the picture and the address come from the same look
  // at the page.
  await recordIssue(runtime, { ...issue, reproSteps: [] }, { session, evidenceActions, ...screen });
  if (attribution === 'custom-control-unresponsive') {
    const evidence = describeClickHandlerEvidence(target);
    const details = { targetLabel: describeClickTarget(target), evidence, clickCount };
    return log('filed custom-control-unresponsive issue', details);
  }
  return log('filed possible issue', { url: screen.screenshotUrl || '(unknown)' });
}

// ---- What the user would see

export interface StuckScreen {
  /** Missing when no picture could be had. */
  screenshotBase64?: string;
  /** Empty on a phone, and when unknown. */
  screenshotUrl: string;
}

export async function captureLoopBlockScreenshot(
  runtime: Explorer,
  session: ChatSession,
): Promise<StuckScreen> {
  // The look may yield no page. The issue is then filed without a picture and with an empty
  // address.
  const page = await lookAtPage(runtime, session);
  return { screenshotBase64: page?.screenshot, screenshotUrl: page?.url ?? '' };
}

/**
 * Brings its own leading space, so a sentence closes up without a gap when the address is unknown.
 */
export const atUrl = ({ screenshotUrl }: StuckScreen): string =>
  screenshotUrl ? ` at ${screenshotUrl}` : '';

// ---- The issues

const NO_VISIBLE_CHANGE = 'was clicked repeatedly but produced no visible change.';

function unresponsiveControlIssue(target: ClickTarget, screen: StuckScreen) {
  const handlers = describeClickHandlerEvidence(target);
  // An empty description of the handlers leaves out the whole sentence, as nothing would then back
  // "meant to be clickable".
  const evidence = handlers && ` It has ${handlers}, so it is meant to be clickable.`;
  // The text steps in only for an empty accessible name. If nothing is left after trimming, the
  // title speaks of "A control".
  const name = (target.accessibleName || target.text).trim();
  return {
    title: `${name ? `"${name}"` : 'A control'} does nothing when it is clicked`,
    description: `The ${describeClickTarget(target)}${atUrl(screen)} ${NO_VISIBLE_CHANGE}${evidence}`,
    severity: 'medium',
    category: 'ux',
    confidence: 0.6,
  } as const;
}

/**
 * Rated higher than a dead control, as it stops the whole page, but with less confidence (0.5
 * against 0.6), as no cause is known.
 */
function stuckPageIssue(screen: StuckScreen) {
  return {
    title: 'The page seems stuck: nothing that was tried led any further',
    description: `The page${atUrl(screen)} went back and forth between the same states, whatever was done, and could not be tested beyond that. People would take it for frozen.`,
    severity: 'high',
    category: 'logical',
    confidence: 0.5,
  } as const;
}
