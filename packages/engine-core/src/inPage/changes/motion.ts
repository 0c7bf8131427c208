import { shadowTrees } from '../domObserver.ts';

/** Longer ones are no transition but a decoration, or the time that a message has left. */
export const LONGEST_TRANSITION_MS = 1000;

/** A change of these moves nothing and uncovers nothing. */
const PAINT_ONLY = /color|shadow|outline|fill|stroke|filter|decoration/i;
const NO_PROPERTY = ['offset', 'computedOffset', 'easing', 'composite'];

const allAnimations = (): Animation[] => [document, ...shadowTrees()].flatMap(root => root.getAnimations());

/** What moves and fades from now on. Nothing else tells it: animations may begin with a frame that is past already. */
export class Motion {
  private readonly before = new WeakSet(allAnimations());
  /** Set off by the pointer that came to press something. */
  private byPointer = new WeakSet<Animation>();

  notePress(): void {
    this.byPointer = new WeakSet(allAnimations());
  }

  /** Milliseconds until all has arrived. */
  left(isIgnored: (element: Element, isByPointer: boolean) => boolean): number {
    const left = allAnimations().map(animation => {
      const { effect, playState, currentTime } = animation;
      if (playState !== 'running' || !(effect instanceof KeyframeEffect) || !effect.target) return 0;
      const endTime = Number(effect.getComputedTiming().endTime);
      if (endTime > LONGEST_TRANSITION_MS || this.before.has(animation)) return 0;
      const changesPlace = effect
        .getKeyframes()
        .flatMap(Object.keys)
        .some(property => !NO_PROPERTY.includes(property) && !PAINT_ONLY.test(property));
      return changesPlace && !isIgnored(effect.target, this.byPointer.has(animation))
        ? Math.max(endTime - Number(currentTime), 1)
        : 0;
    });
    return Math.max(0, ...left);
  }
}
