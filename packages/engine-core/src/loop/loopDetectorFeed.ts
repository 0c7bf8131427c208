/*
 * Passes on what one tool result observed: the address first, then the screen, then the outcome of
 * a drain, which goes to the detector and to the host's progress bus alike. A result without an
 * update changes nothing.
 */
import type { DrainObservation, ILoopDetector } from '../contracts/guards.ts';
import type { ToolCallResult } from '../contracts/loop.ts';
import { canvasPixelProgressEnabled, hashScreenshotSample } from '../supervision/canvasProgress.ts';
import { SCROLL_ACTIONS } from './actionKey.ts';

export interface LoopDetectorFeedHost {
  readonly loopGuards: { readonly progressBus: { recordDrainResult(observation: DrainObservation): void } };
}

/** Tells the loop detector what one executed call showed. */
export function updateLoopDetector(
  { loopGuards }: LoopDetectorFeedHost,
  detector: ILoopDetector,
  { loopDetectorUpdate: update, screenshotBase64 }: ToolCallResult,
  skipScreenContent: boolean,
  actionName?: string,
): void {
  if (!update) return;
  const { url, drainTimedOut } = update;
  if (url) detector.updateUrl(url);

  if (!skipScreenContent) {
    const isScroll = actionName !== undefined && SCROLL_ACTIONS.has(actionName);
    // A picture is hashed only if all three conditions hold; otherwise the detector gets
    // undefined.
    const showsCanvas = update.canvasDominant && screenshotBase64 && canvasPixelProgressEnabled();
    const canvasPixel = showsCanvas ? { pixelHash: hashScreenshotSample(screenshotBase64) } : undefined;
    detector.updateScreenContent(update.screenContent, update.screenshotSize, isScroll, canvasPixel);
  }

  // Compared with undefined because false counts too: a drain that ended in time is also an
  // observation.
  if (drainTimedOut !== undefined) {
    detector.recordDrainResult({ url, drainTimedOut });
    loopGuards.progressBus.recordDrainResult({ url, drainTimedOut });
  }
}
