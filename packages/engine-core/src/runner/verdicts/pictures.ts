// The picture that each step was judged by.
import { killSwitchEnabled } from '../../ground/featureFlags.ts';
import type { Stage } from './report.ts';

/**
 * Gives each verify step, as its evidence, the last full-page screenshot among its own looks that
 * carries a message id; where there is none, or the switch is on, the step's evidence is left as
 * it was.
 */
export const attachPictures: Stage = ({ steps }) => {
  if (!killSwitchEnabled('EVIDENCE_FIDELITY')) return;
  for (const step of steps) {
    const { isVerify, looks, index: planStepIndex } = step.facts;
    const look = isVerify
      ? looks.findLast(({ actionName, messageId }) => actionName === 'full_page_screenshot' && messageId)
      : undefined;
    if (!look?.messageId) continue;
    const { messageId: screenshotId, captureMode = 'document_full' } = look;
    step.evidence = { screenshotId, captureMode, cropMode: 'uncropped', planStepIndex };
  }
};
