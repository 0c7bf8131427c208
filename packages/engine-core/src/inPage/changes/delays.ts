// Pages put off a part of what they do: a menu opens when the pointer rests on its entry, a search begins when the typing
// pauses, a list is drawn in several steps. Each of these is a timer that follows from the input.
import { effectWatch, lastInput } from './effectWatch.ts';
import { now } from './time.ts';

/** Longer timers are for something else: a message that goes away, a draft that is saved. */
const LONGEST_MS = 500;
/** What follows a step of the page so soon belongs to it. */
const FOLLOWS_MS = 500;
/** One delay may follow another, and what repeats itself may go on for ever. */
const LIMIT_MS = 2000;

/** A list that is put together for so long is still on its way. */
const LONGEST_WORK_MS = 6000;
const BEGINNING_MS = 1000;

interface Delay {
  /** Of the input that it follows from. */
  watch: typeof effectWatch;
  isShort: boolean;
  end: number;
  /** Of what repeats itself: the same work comes from the same script. */
  kind?: string;
}

/** Kinds that were waited for in vain, such as the blinking caret of an editor. */
const endless = new Set<string>();

/** Those that are running, by their ids. */
const delays = new Map<unknown, Delay>();
let lastRun = Number.NEGATIVE_INFINITY;
/** Whatever the page does all the time follows from one timer to the next, and no input began it. */
let isRoutine = false;

const beginning = (): number => Math.max(effectWatch.start, lastInput);

function delayOf(callback: unknown, milliseconds: number, isRepeated: boolean): Delay | undefined {
  const kind = isRepeated ? `${milliseconds} ${callback}` : undefined;
  // What a document repeats from its beginning it does for ever, like a clock.
  const isEndless = kind !== undefined && (!effectWatch.isArmed || endless.has(kind));
  if (isRoutine || isEndless) return undefined;
  const { lastChange = 0 } = effectWatch;
  const sinceStep = now() - Math.max(beginning(), lastChange, lastRun);
  const isShort = milliseconds <= LONGEST_MS && sinceStep < FOLLOWS_MS;
  const isWork = milliseconds <= LONGEST_WORK_MS && now() - beginning() < BEGINNING_MS;
  if (!isShort && (isRepeated || !isWork)) return undefined;
  return { watch: effectWatch, isShort, end: now() + (isRepeated ? LIMIT_MS : milliseconds), kind };
}

type Start = typeof setTimeout | typeof setInterval;

const noted = <Timer extends Start>(timer: Timer, isRepeated: boolean): Timer =>
  new Proxy(timer, {
    apply(start, page, [callback, milliseconds, ...args]: Parameters<Start>) {
      const delay = delayOf(callback, Number(milliseconds ?? 0), isRepeated);
      const run = function (this: unknown, ...given: unknown[]) {
        if (!isRepeated) delays.delete(id);
        isRoutine = delay?.watch !== effectWatch;
        if (!isRoutine) lastRun = now();
        try {
          return Reflect.apply(callback as () => unknown, this, given);
        } finally {
          isRoutine = false;
        }
      };
      const work = typeof callback === 'function' ? run : callback;
      const id: unknown = Reflect.apply(start, page, [work, milliseconds, ...args]);
      if (delay && work === run) delays.set(id, delay);
      return id;
    },
  });

globalThis.setTimeout = noted(setTimeout, false);
globalThis.setInterval = noted(setInterval, true);

// Browsers let both end either kind.
for (const name of ['clearTimeout', 'clearInterval'] as const) {
  globalThis[name] = new Proxy(globalThis[name], {
    apply(clear, page, [id]: [unknown]) {
      delays.delete(id);
      return Reflect.apply(clear, page, [id]);
    },
  });
}

/** Whether something is still to come that the last input began. */
export function isPuttingOff(): boolean {
  const ofInput = [...delays.values()].filter(({ watch, isShort }) => isShort && watch === effectWatch);
  if (now() < beginning() + LIMIT_MS) return ofInput.length > 0;
  for (const { kind } of ofInput) if (kind) endless.add(kind);
  return false;
}

/** Milliseconds until all is done that began with the last input, or with the document. */
export const workLeft = (): number =>
  Math.max(0, ...[...delays.values()].map(({ watch, end }) => (watch === effectWatch ? end - now() : 0)));
