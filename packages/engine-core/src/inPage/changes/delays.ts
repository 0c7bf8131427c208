// Pages put off what they do while someone may still be busy: a menu opens when the pointer rests on its entry, a search
// begins when the typing pauses. Such a delay is a timer that began with the input.
import { lastInput } from './effectWatch.ts';
import { nextFrame, now } from './time.ts';

/** Longer timers are for something else: a message that goes away, a draft that is saved. */
const LONGEST_MS = 500;

/** A list that is put together for so long is still on its way. */
const LONGEST_WORK_MS = 6000;
const BEGINNING_MS = 1000;

let end = Number.NEGATIVE_INFINITY;
let workEnd = Number.NEGATIVE_INFINITY;
/** Whatever the page does all the time follows from one timer to the next, and no input began it. */
let isRoutine = false;

globalThis.setTimeout = new Proxy(setTimeout, {
  apply(start, page, [callback, delay, ...args]: Parameters<typeof setTimeout>) {
    const isDelay = !isRoutine && now() - lastInput < LONGEST_MS && Number(delay) <= LONGEST_MS;
    if (isDelay) end = Math.max(end, now() + Number(delay));
    // What the document itself began, it began at zero.
    const isWork =
      !isRoutine && now() - Math.max(lastInput, 0) < BEGINNING_MS && Number(delay) <= LONGEST_WORK_MS;
    if (isWork) workEnd = Math.max(workEnd, now() + Number(delay));
    if (typeof callback !== 'function') return Reflect.apply(start, page, [callback, delay, ...args]);
    const run = function (this: unknown, ...given: unknown[]) {
      isRoutine = !isDelay;
      try {
        return Reflect.apply(callback, this, given);
      } finally {
        isRoutine = false;
      }
    };
    return Reflect.apply(start, page, [run, delay, ...args]);
  },
});

/** Milliseconds until all is done that began with the last input, or with the document. */
export const workLeft = (): number => Math.max(0, workEnd - now());

/** Waits for what the last input began, and answers whether there was anything to wait for. */
export async function outlastDelays(limit: number): Promise<boolean> {
  const start = now();
  if (end <= start) return false;
  while (now() <= end && now() < start + limit) await nextFrame();
  return true;
}
