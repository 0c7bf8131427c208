// Texts that a wait did not find. The app may say the same in other words, so they are no more than a doubt.
import { pageTextOf } from '../../actions/actionResponse.ts';
import type { ToolCallResult } from '../../contracts/loop.ts';
import { clientWaitFailureEvidence } from '../../errors/waitToolCoaching.ts';
import {
  normalizeText,
  pageSnapshotSatisfiesTarget,
  verificationFailureText,
} from '../../evidence/verificationEvidence.ts';
import { verifyGatedDoneEnabled } from '../../ground/featureFlags.ts';
import { pinPresentInPage } from '../../reading/citations.ts';
import type { Look, StepFacts } from '../planRun.ts';

export function noteMissingText(
  step: StepFacts,
  text: string,
  { response, observation }: ToolCallResult,
): void {
  // A page that draws itself has no texts to find.
  if (!verifyGatedDoneEnabled() || observation?.canvasDominant) return;
  // The answer tells messages that have come and gone.
  const pages = [pageTextOf(observation), ...step.looks.map(({ outline }) => outline)];
  if (pages.some(outline => shows(outline, text))) {
    const note = `"${text}" was shown, as the pages of this step tell, and may have gone since.`;
    response.note = [response.note, note].filter(Boolean).join(' ');
    return;
  }
  forgetFoundText(step, text);
  const told =
    clientWaitFailureEvidence(verificationFailureText(response)) ??
    `"${text}" was waited for and did not come`;
  step.missingTexts = [...step.missingTexts, { text, told }];
}

export function forgetFoundText(step: StepFacts, found: string): void {
  step.missingTexts = step.missingTexts.filter(({ text }) => normalizeText(text) !== normalizeText(found));
}

/** In whatever notation. */
export function forgetShownTexts(step: StepFacts, { outline }: Look): void {
  step.missingTexts = step.missingTexts.filter(({ text }) => !shows(outline, text));
}

const shows = (outline: string, text: string): boolean =>
  pinPresentInPage(outline, text) || pageSnapshotSatisfiesTarget(text, outline);
