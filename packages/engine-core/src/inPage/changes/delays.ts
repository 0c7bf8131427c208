// Pages put off a part of what they do: a menu opens when the pointer rests on its entry, a search begins when the typing
// pauses, a list is drawn in several steps. Each of these is a timer that follows from the input.
import { effectWatch, lastInput } from './effectWatch.ts';
import { isInVain, noteTurn } from './lateTurns.ts';
import { now, whenTaskEnds } from './time.ts';
import { isBlank } from './waitingSigns.ts';

/** Longer timers may be for something else: a message that goes away, a draft that is saved. */
const LONGEST_MS = 500;
/** But as long as nobody knows better, one of these is the answer, or the rest of it. */
const LONGEST_ANSWER_MS = 1500;
/** What follows a step of the page so soon belongs to it, also when the agent has been told of the page. */
const FOLLOWS_MS = 500;
/** One delay may follow another, and what repeats itself may go on for ever. */
const LIMIT_MS = 2000;
/** What repeats itself for so long without any change only keeps watch: over the focus in a dialog, say. */
const WATCHING_MS = 750;

/** A list that is put together for so long is still on its way. */
const LONGEST_WORK_MS = 6000;

interface Delay {
  /** Of the input that it follows from. */
  watch: typeof effectWatch;
  isShort: boolean;
  /** Only its first turn is waited for. */
  endsAtOnce: boolean;
  start: number;
  end: number;
  /** The same work comes from the same script. Only what is long or repeats itself has one. */
  kind?: string;
}

/** What repeats itself for longer than anyone waits, such as the blinking caret of an editor. */
const endless = new Set<string>();

/** Those that are running, by their ids. */
const delays = new Map<unknown, Delay>();
let lastRun = Number.NEGATIVE_INFINITY;
/** Whatever the page does all the time follows from one timer to the next, and no input began it. */
let routineSince = Number.NaN;
/** An input may come in between. */
const isRoutine = (): boolean => routineSince > lastInput;

const beginning = (): number =>
  Math.max(effectWatch.start, lastInput, effectWatch.isArmed ? 0 : firstShown());

let shownAt: number | undefined;
/** An application may take seconds to load, and what it puts off then belongs to its first page all the same. */
function firstShown(): number {
  if (shownAt === undefined && !isBlank()) shownAt = now();
  return shownAt ?? now();
}

const endRoutine = (): void => {
  routineSince = Number.NaN;
};

/** Whoever goes on from frame to frame asks for each of them. */
type Manner = 'once' | 'interval' | 'frame';

function delayOf(callback: unknown, milliseconds: number, manner: Manner): Delay | undefined {
  const isLong = milliseconds > LONGEST_MS;
  // Some libraries make every timer of an interval that they end at its first turn.
  const endsAtOnce =
    manner === 'once' ||
    (manner === 'interval' && (isLong || !effectWatch.isArmed) && milliseconds <= LONGEST_ANSWER_MS);
  const isRepeated = !endsAtOnce;
  // What a document repeats from its beginning it does for ever, like a clock.
  if (isRoutine() || (isRepeated && !effectWatch.isArmed)) return undefined;
  const start = now();
  const { lastChange = 0, isTold } = effectWatch;
  // As long as the agent waits, all that begins comes of its input: by way of a timer, or of a server's answer.
  if (isTold && start - Math.max(beginning(), lastChange, lastRun) >= FOLLOWS_MS) return undefined;
  if (isLong && (isRepeated || milliseconds > LONGEST_WORK_MS)) return undefined;
  const hasKind = isRepeated || (isLong && milliseconds <= LONGEST_ANSWER_MS);
  const kind = hasKind ? `${milliseconds} ${originOf(callback)}` : undefined;
  if (isRepeated && endless.has(kind!)) return undefined;
  const end = start + (isRepeated && manner === 'interval' ? LIMIT_MS : milliseconds);
  return { watch: effectWatch, isShort: !isLong, endsAtOnce, start, end, kind };
}

/** All that wait for a promise hand over the same function of the browser, and only their callers tell them apart. */
function originOf(callback: unknown): string {
  const source = `${callback}`;
  return source.includes('[native code]') ? `${new Error().stack}` : source;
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
        const isOfPage = isOver || delay?.watch !== effectWatch;
        routineSince = isOfPage ? now() : Number.NaN;
        isOver = manner !== 'interval' || delay?.endsAtOnce === true;
        if (isOver) delays.delete(keyOf(id, manner));
        if (!isOfPage) lastRun = now();
        if (!isOfPage && delay?.kind && !delay.isShort) noteTurn(delay.kind, delay.start);
        // What waits for a promise goes on right after the callback, still within this task.
        if (isOfPage) void whenTaskEnds().then(endRoutine);
        return Reflect.apply(callback as () => unknown, this, given);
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
  // Nobody waits for these without end: the host has its limit, and each kind gets one turn. But what is hidden again by
  // then leaves no words behind.
  const isAwaited = ofInput.some(({ isShort, kind }) => !isShort && kind && !isInVain(kind));
  if (isAwaited && !effectWatch.bringsIntoSight()) return true;
  const time = now();
  const isLate = time >= beginning() + LIMIT_MS;
  const { lastChange = 0 } = effectWatch;
  const short = ofInput.filter(({ isShort }) => isShort);
  for (const { kind, start } of short)
    if (kind && (isLate || time - Math.max(start, lastChange) > WATCHING_MS)) endless.add(kind);
  return !isLate && short.some(({ kind }) => !kind || !endless.has(kind));
}

/** Milliseconds until all is done that began with the last input, or with the document. */
export const workLeft = (): number =>
  Math.max(0, ...[...delays.values()].map(({ watch, end }) => (watch === effectWatch ? end - now() : 0)));
