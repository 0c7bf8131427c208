// Pictures of an unchanged page must be equal, so while one is taken nothing on the page moves by itself.
import { after } from '../changes/time.ts';
import { shadowTrees } from '../domObserver.ts';
import { focusedElement } from '../fields/fieldState.ts';

/**
 * The moment at which pictures show endless animations. All of them have begun by then, and those that take turns, like
 * slides, still do. At the very beginning of their turns many would show nothing.
 */
const PICTURED_MS = 3_600_200;
/** Should the host never answer, the page goes on by itself. */
const LONGEST_HOLD_MS = 6000;

/** At its end, a page would be told that a transition is over. */
const SHORT_OF_THE_END_MS = 0.1;

let undo: (() => void)[] = [];
let holds = 0;

/** Whether anything had to be held. */
export function holdStill(): boolean {
  goOn();
  for (const animation of runningAnimations()) holdAnimation(animation);
  hideCaret();
  if (undo.length === 0) return false;
  holds += 1;
  const hold = holds;
  void after(LONGEST_HOLD_MS).then(() => {
    if (hold === holds) goOn();
  });
  return true;
}

export function goOn(): void {
  for (const each of undo) each();
  undo = [];
}

export function runningAnimations(): Animation[] {
  const roots = [document, ...shadowTrees()];
  return roots.flatMap(root => root.getAnimations()).filter(({ playState }) => playState === 'running');
}

/** Until its first frame, what was chosen just now has the colours of all others. Answers what takes them back. */
export function showLastColours(): () => void {
  const colouring = runningAnimations().filter(
    each => each instanceof CSSTransition && /color/.test(each.transitionProperty),
  );
  const times = colouring.map(({ currentTime }) => currentTime);
  for (const each of colouring)
    each.currentTime = Number(each.effect!.getComputedTiming().endTime) - SHORT_OF_THE_END_MS;
  return () => {
    for (const [index, each] of colouring.entries()) each.currentTime = times[index]!;
  };
}

/**
 * Only endless ones: all others are on their way to something new. Pausing would make the page's own styles lose their
 * power over the animation, and another turn would send the page an event; a speed of zero does neither.
 */
function holdAnimation(animation: Animation): void {
  const { effect, currentTime, playbackRate } = animation;
  const { delay = 0, duration, iterations } = effect?.getComputedTiming() ?? {};
  if (iterations !== Number.POSITIVE_INFINITY || typeof duration !== 'number' || duration <= 0) return;
  if (typeof currentTime !== 'number' || currentTime < delay) return;
  const turn = Math.floor((currentTime - delay) / duration);
  const share = ((PICTURED_MS - delay) / duration) % 1;
  const isReturning = /^alternate/.test(effect!.getTiming().direction ?? '') && turn % 2 === 1;
  animation.playbackRate = 0;
  animation.currentTime = delay + (turn + (isReturning ? 1 - share : share)) * duration;
  undo.push(() => {
    // What the page has ended meanwhile would show again, and stay.
    if (animation.playState !== 'idle') animation.currentTime = currentTime;
    animation.playbackRate = playbackRate;
  });
}

/** An animation colours the caret without a trace in the document. */
function hideCaret(): void {
  const field = focusedElement();
  if (!field) return;
  const hidden = field.animate(
    { caretColor: ['transparent', 'transparent'] },
    { duration: 2 * LONGEST_HOLD_MS },
  );
  undo.push(() => hidden.cancel());
}
