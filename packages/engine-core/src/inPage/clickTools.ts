/*
 * Gathers into one object the functions that find a click's target, aim at it and tell what the
 * press did. The aiming functions share one remembered target, so an aim must come first: without
 * it guardPress guards nothing and answers false.
 */
import { effectWatch } from './changes/effectWatch.ts';
import {
  aimAround,
  aimAtElement,
  aimAtPoint,
  aimedElement,
  aimedSubject,
  focusAimedList,
  guardPress,
  tooltip,
} from './clicking/aim.ts';
import { expectDrag, hasDragged, scrollsAround } from './clicking/dragEffect.ts';
import { outOfFrame } from './clicking/framePlace.ts';
import {
  findNamed,
  findNamedIn,
  holdsOnlyOthers,
  indexOfNamed,
  indexOfNamedAt,
  indexOfNamedIn,
  namedElement,
} from './clicking/namedControls.ts';
import { finishPress } from './clicking/pressGuard.ts';

/** Finding what a click is for, and watching that it arrives there. */
export const clickTools = {
  findNamed,
  findNamedIn,
  namedElement,
  indexOfNamed,
  indexOfNamedAt,
  indexOfNamedIn,
  holdsOnlyOthers,
  aimAtElement,
  aimAtPoint,
  aimAround,
  aimedElement,
  aimedSubject,
  outOfFrame,
  guardPress,
  finishPress,
  focusAimedList,
  tooltip,
  expectDrag,
  hasDragged,
  // A detached element has no layout to measure, so undefined stands for no answer.
  scrollsAround: (element: Element) => (element.isConnected ? scrollsAround(element) : undefined),

  /** Also when the answer has already replaced the document. */
  hasSentForm: (): boolean => !effectWatch.isArmed || effectWatch.hasSentForm,

  // In CSS pixels, scrollbars included; inside a frame, this is the frame's own size.
  windowSize: (): { width: number; height: number } => ({ width: innerWidth, height: innerHeight }),
};
