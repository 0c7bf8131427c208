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

const postTask = scheduler.postTask.bind(scheduler);

/** A page that always has something to do is not waited for long. */
const IDLE_LIMIT_MS = 300;

/** When the page has worked off what it has to do now. */
export const whenIdle = (): Promise<unknown> =>
  Promise.race([postTask(() => {}, { priority: 'background' }), after(IDLE_LIMIT_MS)]);
