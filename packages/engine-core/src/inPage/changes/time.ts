// The browser's own clock and timers, kept before the page can put others in their place: frameworks wrap them to
// learn of every turn, and pages under test sometimes stop time.
const { setTimeout, clearTimeout, requestAnimationFrame } = globalThis;

export const now: () => number = performance.now.bind(performance);

/**
 * In the preview of an e-mail, say, scripts are switched off. The tools answer there, but nobody calls a timer, a listener or an
 * observer back.
 */
export const runsScripts: boolean = (() => {
  const ear = new EventTarget();
  let isHeard = false;
  ear.addEventListener('heard', () => {
    isHeard = true;
  });
  ear.dispatchEvent(new Event('heard'));
  return isHeard;
})();

/** A timer that calls nothing back. */
async function outlastAnimation(milliseconds: number): Promise<void> {
  const animation = new Animation(new KeyframeEffect(null, null, milliseconds));
  animation.play();
  await animation.finished;
}

export const after = (milliseconds: number): Promise<void> =>
  runsScripts ? new Promise(resolve => setTimeout(resolve, milliseconds)) : outlastAnimation(milliseconds);

/** A page that is not shown draws no frames, so none is waited for long. */
const FRAME_LIMIT_MS = 50;

export const nextFrame = (): Promise<void> =>
  runsScripts
    ? new Promise(resolve => {
        const timer = setTimeout(resolve, FRAME_LIMIT_MS);
        requestAnimationFrame(() => {
          clearTimeout(timer);
          resolve();
        });
      })
    : outlastAnimation(1);

const postTask = scheduler.postTask.bind(scheduler);

export const whenTaskEnds = (): Promise<void> => postTask(() => {}, { priority: 'user-blocking' });

/** What a page may take to draw what it has begun. Whichever is still at work then always is: a game, say. */
const DRAWING_LIMIT_MS = 1500;
const SHORTEST_WAIT_MS = 50;
/** For how long it has been waited for in vain. */
let busyFor = 0;

/** Whether the page has worked off what it has to do now. Of one that is always busy nobody expects that. */
export async function whenIdle(limit = DRAWING_LIMIT_MS): Promise<boolean> {
  const start = now();
  const patience = Math.max(Math.min(DRAWING_LIMIT_MS - busyFor, limit), SHORTEST_WAIT_MS);
  const idle = postTask(() => true, { priority: 'background' });
  const isIdle = (await Promise.race([idle, after(patience)])) === true;
  busyFor = isIdle ? 0 : busyFor + now() - start;
  return isIdle || busyFor >= DRAWING_LIMIT_MS;
}
