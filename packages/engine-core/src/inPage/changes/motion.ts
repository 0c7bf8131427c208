import { shadowTrees } from '../domObserver.ts';

/** Longer ones are no transition but a decoration, or the time that a message has left. */
const LONGEST_TRANSITION_MS = 1000;

/** A change of these moves nothing and uncovers nothing. */
const PAINT_ONLY = /color|shadow|outline|fill|stroke|filter|decoration/i;
const NO_PROPERTY = ['offset', 'computedOffset', 'easing', 'composite'];

/** Whether anything that began to move or fade since then is still on its way. */
export function isMoving(since: number, isIgnored: (element: Element) => boolean): boolean {
  const roots = [document, ...shadowTrees()];
  return roots
    .flatMap(root => root.getAnimations())
    .some(animation => {
      const { effect, playState, startTime } = animation;
      if (playState !== 'running' || !(effect instanceof KeyframeEffect) || !effect.target) return false;
      if (startTime !== null && Number(startTime) < since) return false;
      if (Number(effect.getComputedTiming().endTime) > LONGEST_TRANSITION_MS) return false;
      const changesPlace = effect
        .getKeyframes()
        .flatMap(Object.keys)
        .some(property => !NO_PROPERTY.includes(property) && !PAINT_ONLY.test(property));
      return changesPlace && !isIgnored(effect.target);
    });
}
