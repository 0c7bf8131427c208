// The browser's own clock and timers, kept before the page can put others in their place: frameworks wrap them to
// learn of every turn, and pages under test sometimes stop time.
const { setTimeout, clearTimeout, requestAnimationFrame } = globalThis;

export const now: () => number = performance.now.bind(performance);

export const after = (milliseconds: number): Promise<void> =>
  new Promise(resolve => setTimeout(resolve, milliseconds));

/** A page that is not shown draws no frames, so none is waited for long. */
const FRAME_LIMIT_MS = 50;

export const nextFrame = (): Promise<void> =>
  new Promise(resolve => {
    const timer = setTimeout(resolve, FRAME_LIMIT_MS);
    requestAnimationFrame(() => {
      clearTimeout(timer);
      resolve();
    });
  });
