// Which of a run's pictures shows a step.
import { type ChatMessage, isRecord, type TestPlanV2StepResult } from '@zorvanta/shared-types';
import type { GalleryScreenshot } from '../media/ScreenshotGallery.tsx';

export interface RunScreenshot {
  messageId?: string;
  /** Counted from 1. */
  stepIndex?: number;
  stepText?: string;
}

export type StepScreenshot = RunScreenshot & GalleryScreenshot;

/** Which step each of a run's pictures belongs to, as the end of the run tells it. */
export function screenshotStepIndexes(
  messages: readonly ChatMessage[],
  count: number,
): (number | undefined)[] {
  const end = messages.find(
    ({ actionName, actionArgs }) => actionName === 'run_complete' && Array.isArray(actionArgs?.screenshots),
  );
  const entries = (end?.actionArgs?.screenshots ?? []) as unknown[];
  return Array.from({ length: count }, (_, place) => {
    const entry = entries.length === count ? entries[place] : undefined;
    return isRecord(entry) && typeof entry.stepIndex === 'number' ? entry.stepIndex : undefined;
  });
}

/** The place of the picture that the step was graded from, or else of the likeliest one; -1 when there are none. */
export function stepScreenshotIndex(
  screenshots: readonly RunScreenshot[],
  result: Pick<TestPlanV2StepResult, 'evidence'>,
  stepText: string,
  stepNumber: number,
): number {
  const id = result.evidence?.screenshotId;
  const graded = id ? screenshots.findIndex(({ messageId }) => messageId === id) : -1;
  return graded >= 0 ? graded : findStepEvidenceIndex(screenshots, stepText, stepNumber);
}

export function findStepEvidenceIndex(
  screenshots: readonly RunScreenshot[],
  stepText: string,
  stepNumber: number,
): number {
  const latest = (fits: (screenshot: RunScreenshot) => boolean) => screenshots.findLastIndex(fits);
  const candidates = [
    latest(({ stepIndex }) => stepIndex === stepNumber),
    latest(screenshot => screenshot.stepText === stepText),
    latest(({ stepIndex }) => stepIndex !== undefined && stepIndex <= stepNumber),
  ];
  return candidates.find(place => place >= 0) ?? screenshots.length - 1;
}
