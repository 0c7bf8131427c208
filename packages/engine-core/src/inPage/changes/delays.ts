// Pages put off a part of what they do: a menu opens when the pointer rests on its entry, a search begins when the typing
// pauses, a list is drawn in several steps. Each of these is a timer that follows from the input.
import { effectWatch, lastInput } from './effectWatch.ts';
import { now } from './time.ts';
import { isBlank } from './waitingSigns.ts';

/** Longer timers are for something else: a message that goes away, a draft that is saved. */
const LONGEST_MS = 500;
/** But while the page says nothing new, or has only just come, what it puts off may be its answer. */
const LONGEST_ANSWER_MS = 1500;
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
  /** Long, and all that the page may have to say. */
  isAnswer: boolean;
  /** Only its first turn is waited for. */
  endsAtOnce: boolean;
  end: number;
  /** The same work comes from the same script. */
  kind?: string;
}

/** Kinds that were waited for in vain, such as the blinking caret of an editor or a report about visitors. */
const vain = new Set<string>();
/** Long ones that were waited for since the last input. */
const awaited = new Set<string>();

/** Those that are running, by their ids. */
const delays = new Map<unknown, Delay>();
let lastRun = Number.NEGATIVE_INFINITY;
/** Whatever the page does all the time follows from one timer to the next, and no input began it. */
let isRoutine = false;

const beginning = (): number =>
  Math.max(effectWatch.start, lastInput, effectWatch.isArmed ? 0 : firstShown());

let shownAt: number | undefined;
/** An application may take seconds to load, and what it puts off then belongs to its first page all the same. */
function firstShown(): number {
  if (shownAt === undefined && !isBlank()) shownAt = now();
  return shownAt ?? now();
}

/** Whoever goes on from frame to frame asks for each of them. */
type Manner = 'once' | 'interval' | 'frame';

function delayOf(callback: unknown, milliseconds: number, manner: Manner): Delay | undefined {
  const isLong = milliseconds > LONGEST_MS;
  // Some libraries make every timer of an interval that they end at its first turn.
  const endsAtOnce =
    manner === 'once' ||
    (manner === 'interval' && (isLong || !effectWatch.isArmed) && milliseconds <= LONGEST_ANSWER_MS);
  const isRepeated = !endsAtOnce;
  const kind =
    isRepeated || (isLong && milliseconds <= LONGEST_ANSWER_MS) ? `${milliseconds} ${callback}` : undefined;
  const isVain = kind !== undefined && vain.has(kind);
  // What a document repeats from its beginning it does for ever, like a clock.
  if (isRoutine || (isRepeated && (isVain || !effectWatch.isArmed))) return undefined;
  const { lastChange = 0 } = effectWatch;
  const sinceStep = now() - Math.max(beginning(), lastChange, lastRun);
  const isShort = !isLong && sinceStep < FOLLOWS_MS;
  const isWork = !isRepeated && milliseconds <= LONGEST_WORK_MS && now() - beginning() < BEGINNING_MS;
  if (!isShort && !isWork) return undefined;
  const isAnswer = isWork && isLong && kind !== undefined && !isVain;
  const end = now() + (manner === 'interval' && isRepeated ? LIMIT_MS : milliseconds);
  return { watch: effectWatch, isShort, isAnswer, endsAtOnce, end, kind };
}

type Start = typeof setTimeout | typeof setInterval | typeof requestAnimationFrame;

/** Frames are counted apart from timers. */
const keyOf = (id: unknown, manner: Manner): unknown => (manner === 'frame' ? `frame ${id}` : id);

const noted = <Timer extends Start>(timer: Timer, manner: Manner): Timer =>
  new Proxy(timer, {
    apply(start, page, [callback, milliseconds, ...args]: Parameters<typeof setTimeout>) {
      const delay = delayOf(callback, Number(milliseconds ?? 0), manner);
      let isOver = false;
      const run = function (this: unknown, ...given: unknown[]) {
        isRoutine = isOver || delay?.watch !== effectWatch;
        isOver = manner !== 'interval' || delay?.endsAtOnce === true;
        if (isOver) delays.delete(keyOf(id, manner));
        if (!isRoutine) lastRun = now();
        try {
          return Reflect.apply(callback as () => unknown, this, given);
        } finally {
          isRoutine = false;
        }
      };
      const work = typeof callback === 'function' ? run : callback;
      const id: unknown = Reflect.apply(start, page, [work, milliseconds, ...args]);
      if (delay && work === run) delays.set(keyOf(id, manner), delay);
      return id;
    },
  });

globalThis.setTimeout = noted(setTimeout, 'once');
globalThis.setInterval = noted(setInterval, 'interval');
globalThis.requestAnimationFrame = noted(requestAnimationFrame, 'frame');

// Browsers let both end either kind.
for (const name of ['clearTimeout', 'clearInterval'] as const) {
  globalThis[name] = new Proxy(globalThis[name], {
    apply(clear, page, [id]: [unknown]) {
      delays.delete(id);
      return Reflect.apply(clear, page, [id]);
    },
  });
}

globalThis.cancelAnimationFrame = new Proxy(cancelAnimationFrame, {
  apply(cancel, page, [id]: [number]) {
    delays.delete(keyOf(id, 'frame'));
    return Reflect.apply(cancel, page, [id]);
  },
});

/** Whether something is still to come that the last input began. */
export function isPuttingOff(): boolean {
  const ofInput = [...delays.values()].filter(({ watch }) => watch === effectWatch);
  const short = ofInput.filter(({ isShort }) => isShort);
  if (now() >= beginning() + LIMIT_MS) {
    for (const { kind } of short) if (kind) vain.add(kind);
    return false;
  }
  if (short.length > 0) return true;
  const answers = ofInput.filter(({ isAnswer }) => isAnswer);
  if (answers.length === 0 || (effectWatch.isArmed && !effectWatch.saysNothingNew())) return false;
  for (const { kind } of answers) awaited.add(kind!);
  return true;
}

/** Call it before the next input: what the page has not said by then, the last one has not brought. */
export function learnFromWaiting(): void {
  if (awaited.size > 0 && effectWatch.saysNothingNew()) for (const kind of awaited) vain.add(kind);
  awaited.clear();
}

/** Milliseconds until all is done that began with the last input, or with the document. */
export const workLeft = (): number =>
  Math.max(0, ...[...delays.values()].map(({ watch, end }) => (watch === effectWatch ? end - now() : 0)));
