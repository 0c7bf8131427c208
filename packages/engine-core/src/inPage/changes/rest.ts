import { noteLayers } from '../elements/openLayers.ts';
import { isPuttingOff } from './delays.ts';
import { armEffectWatch, effectWatch } from './effectWatch.ts';
import { weighTurns } from './lateTurns.ts';
import { nextFrame, now, runsScripts, whenIdle } from './time.ts';
import { awaitsWorker } from './workers.ts';

export interface Rest {
  /** Something has changed since the input, or since the document began. */
  hasChanged: boolean;
  /** The document came after the input. */
  isNew: boolean;
  /** The page is about to be left, or to hand over a file. The browser reports what comes of it. */
  leavesFor?: 'page' | 'download';
  /** The time was up, and more is still to come. */
  isWorking?: boolean;
  /** The time was up half-way: something needs so many milliseconds more to open or close. */
  motionLeft?: number;
}

/** Screens draw 60 times a second; a little less leaves room for the inaccuracy of clocks. */
const ONE_FRAME_MS = 14;
/** What a browser takes for the way back from the end of a long page, and nobody knows beforehand. */
const GLIDING_LIMIT_MS = 1000;

/** Where no scripts run, no observer tells of a change. */
let writtenBefore: string | undefined;
const written = (): string => document.documentElement.outerHTML;

/**
 * Answers once a whole frame has passed without a change. A page that has not changed yet gets `patience` to begin, and
 * none is waited for longer than `limit`.
 */
export async function comeToRest(patience: number, limit: number): Promise<Rest> {
  if (!runsScripts) return { hasChanged: written() !== writtenBefore, isNew: false };
  const start = now();
  for (;;) {
    await nextFrame();
    // Applications draw in many small steps, between which the page stands still as if it were done.
    const isIdle = await whenIdle(start + limit - now());
    const watch = effectWatch;
    watch.look();
    const { lastChange, isArmed } = watch;
    const time = now();
    const leavesFor = destinationOf(watch.leaving);
    const hasChanged = lastChange !== undefined;
    const stillFor = time - (lastChange ?? start);
    const isStill = stillFor >= (hasChanged ? ONE_FRAME_MS : Math.max(patience, ONE_FRAME_MS));
    const isAtRest = isStill && isIdle && !watch.isGliding() && !isWorking();
    if (leavesFor || isAtRest || time - start >= limit) {
      // Should it stay after all, then it is asked again.
      watch.leaving = undefined;
      return {
        hasChanged,
        isNew: !isArmed,
        leavesFor,
        isWorking: !isAtRest && (isWorking() || !isIdle),
        motionLeft: watch.isGliding() ? GLIDING_LIMIT_MS : watch.motionLeft,
      };
    }
  }
}

const isWorking = (): boolean =>
  awaitsWorker() || isPuttingOff() || effectWatch.isWriting() || effectWatch.asksToWait();

/** Applications often take over what looks like a way to another document. */
function destinationOf(event: NavigateEvent | undefined): Rest['leavesFor'] {
  if (!event || event.defaultPrevented) return undefined;
  if (event.downloadRequest !== null) return 'download';
  const isTakenOver =
    navigation.transition !== null || navigation.currentEntry?.url === event.destination.url;
  return isTakenOver ? undefined : 'page';
}

export function expectInput(): void {
  if (!runsScripts) writtenBefore = written();
  noteLayers();
  weighTurns();
  armEffectWatch();
}
