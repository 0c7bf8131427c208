// Menus, sections and messages that a page keeps ready and nobody sees: beyond its edge, faded out, or folded up.
import { shadowTrees } from '../domObserver.ts';
import { isControl } from '../elements/controls.ts';
import { scrolls } from '../elements/scrollers.ts';
import { closest, elementsIn, HAIR, isBeyondEdge, isWithin, parentOf } from '../elements/tree.ts';

const MOST_SEARCHED = 2000;
const BOXES = 'ul, nav, menu, aside, section, div, form, dialog, fieldset, header, footer, article, main';
const TEXTS = 'p, span, output, small, strong, em, b, i, li, dd';
const SLIDES = `${BOXES}, li`;
const FIELDS = 'input, textarea, select';
const KEPT_READY = `${BOXES}, ${TEXTS}`;
const SMALLEST_BOX = 20;

/** All that was out of sight once: it may come back without any change of its own. */
const known = new Set<Element>();

export function* boxesOutOfSight(changed: Iterable<Element>): Generator<Element> {
  let searched = 0;
  for (const element of changed) {
    if (searched > MOST_SEARCHED || !element.matches(KEPT_READY)) continue;
    searched += 1;
    if (isOutOfSight(element)) known.add(element);
  }
  // The slide that showed may have been turned away without any change of its own.
  for (const element of [...known])
    if (isPastFrame(element)) for (const slide of element.parentElement?.children ?? []) known.add(slide);
  // What is just fading has not changed any more when it is gone.
  for (const animation of document.getAnimations()) {
    const { target = null } = (animation.effect ?? {}) as Partial<KeyframeEffect>;
    if (target?.matches(KEPT_READY)) known.add(target);
  }
  for (const element of known) if (!element.isConnected) known.delete(element);
  const found = new Set(knownOutOfSight());
  for (const element of found)
    if (!closest(element, each => each !== element && found.has(each))) yield element;
}

/** As far as the last look at the page has found them. */
export const knownOutOfSight = (): Element[] => [...known].filter(isOutOfSight);

/** Nobody gets to it before its menu, dialog or drawer is open. */
export const isPutAway = (element: Element): boolean =>
  isStowed(element) || isPastFrame(element) || closest(element, isPastEdge) !== null;

/** Slides wait beside the one that shows, until somebody turns to them. */
export function isPastFrame(element: Element): boolean {
  for (const { frame, part } of framesAround(element)) {
    const { left, right } = frame.getBoundingClientRect();
    const isOutside = (each: Element) => {
      const box = each.getBoundingClientRect();
      return box.right < left + HAIR || box.left > right - HAIR;
    };
    // A row of slides stands where its first one would, and goes beyond its own box.
    if (isOutside(part) && [...elementsIn(part)].every(isOutside))
      return !followsScroller(frame) || isPastFrame(frame);
  }
  return false;
}

/**
 * What cuts off whatever stands beside it, with the part that it would cut off. Nobody can scroll there, but scripts can.
 * Where people can scroll by themselves, all that is in there is as near as the whole.
 */
export function* framesAround(element: Element): Generator<{ frame: Element; part: Element }> {
  let part = element;
  for (let around = boxAround(element); around && around !== document.body; around = boxAround(around)) {
    const { overflowX } = getComputedStyle(around);
    if (overflowX === 'hidden' || overflowX === 'clip') yield { frame: around, part };
    else if (overflowX !== 'visible' && scrolls(around, 'X')) part = around;
  }
}

/** A popup is not cut off by what is between it and the box that it is placed in. */
function boxAround(element: Element): Element | null {
  const isPlaced = /absolute|fixed/.test(getComputedStyle(element).position);
  return isPlaced && element instanceof HTMLElement ? element.offsetParent : parentOf(element);
}

/** The headings of a table that is scrolled below them go along with it. Both are as wide, but for a scroll bar. */
export const followsScroller = (frame: Element): boolean =>
  frame.scrollWidth > frame.clientWidth &&
  [...document.querySelectorAll('div')].some(
    each =>
      each.scrollWidth > each.clientWidth &&
      Math.abs(each.scrollWidth - frame.scrollWidth) <= SCROLL_BAR &&
      /auto|scroll/.test(getComputedStyle(each).overflowX),
  );
const SCROLL_BAR = 20;

/** It has its place in the document, but a press there would reach what lies behind. */
export const isStowed = (element: Element): boolean =>
  closest(element, isFoldedUp) !== null ||
  (getComputedStyle(element).pointerEvents === 'none' &&
    !element.checkVisibility({ opacityProperty: true }) &&
    closest(element, isClear) !== null);

/** For a single field, pages often draw something else that takes the press. */
const isClear = (element: Element): boolean =>
  getComputedStyle(element).opacity === '0' &&
  !element.matches(FIELDS) &&
  (element.textContent.trim() !== '' || !element.querySelector(FIELDS));

/** What fills a slot stands elsewhere in the document. */
const isEmpty = (element: Element): boolean =>
  element.textContent.trim() === '' && element.querySelector('slot') === null;

/** A component that is closed has no place for what it is given, and the driver tells that as if it showed. */
export function* elementsWithoutPlace(): Generator<Element> {
  const isUnseen = (each: Element) =>
    !each.checkVisibility() && !/none|contents/.test(getComputedStyle(each).display);
  for (const tree of shadowTrees())
    for (const slot of tree.querySelectorAll('slot')) {
      // Nearly all have their place, and some pages are made of thousands.
      const hasPlace = slot.parentElement?.checkVisibility() && !slot.hidden;
      if (!hasPlace) yield* [slot, ...slot.assignedElements()].filter(isUnseen);
    }
}

export const isOutOfSight = (element: Element): boolean =>
  element.checkVisibility() &&
  (isPastEdge(element) ||
    isClearInView(element) ||
    isFoldedUp(element) ||
    (element.matches(SLIDES) && isPastFrame(element)));

/** A closed section is as high as nothing and cuts its texts away, or is drawn that small. */
function isFoldedUp(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  if ((width >= 1 && height >= 1) || isEmpty(element)) return false;
  if (!(element instanceof HTMLElement)) return false;
  if (element.offsetWidth > 0 && element.offsetHeight > 0) return true;
  const { display, overflowX, overflowY } = getComputedStyle(element);
  const cuts = (overflow: string) => overflow !== 'visible';
  const isCut = (width < 1 && cuts(overflowX)) || (height < 1 && cuts(overflowY));
  return isCut && display !== 'inline' && ![...elementsIn(element)].some(each => hasOwnPlace(each, element));
}

/** It shows, though what is around it does not: the page or another part of it is what it is placed in. */
function hasOwnPlace(element: Element, around: Element): boolean {
  const { position } = getComputedStyle(element);
  if (position !== 'fixed' && position !== 'absolute') return false;
  const { offsetParent = null } = element as Partial<HTMLElement>;
  return !(offsetParent && isWithin(offsetParent, around)) && element.checkVisibility();
}

/** Buttons that come out under the pointer can be used, and long pages bring out each part when somebody gets there. */
function isClearInView(element: Element): boolean {
  // Asks much less of the browser than a style does, and nearly all can be seen.
  if (element.checkVisibility({ opacityProperty: true })) return false;
  const { opacity, position } = getComputedStyle(element);
  if (opacity !== '0' || isEmpty(element)) return false;
  const { left, top, right, bottom } = element.getBoundingClientRect();
  if (left >= innerWidth || top >= innerHeight || right <= 0 || bottom <= 0) return false;
  if (bottom > innerHeight && !/absolute|fixed/.test(position)) return false;
  if (element.getAnimations().some(({ playState }) => playState === 'running')) return false;
  const takesClicks = getComputedStyle(element).pointerEvents !== 'none';
  return !(takesClicks && [...element.querySelectorAll('*')].some(isControl));
}

/** Texts for screen readers are smaller. */
function isPastEdge(element: Element): boolean {
  const { left, top, right, bottom, width, height } = element.getBoundingClientRect();
  const isPast = left >= innerWidth || top >= innerHeight;
  const isBeyond = right <= 0 || bottom <= 0 || (isPast && getComputedStyle(element).position === 'fixed');
  const isBox = isBeyond && Math.min(width, height) > SMALLEST_BOX && element.matches(BOXES);
  const { parentElement, children } = element;
  // A row of slides goes beyond the edge by itself, and what it has brought into sight stands beside its own box.
  const isBeside = () => [...children].some(each => each.checkVisibility() && !isBeyondEdge(each));
  return isBox && isBeyondEdge(element) && !(parentElement && isBeyondEdge(parentElement)) && !isBeside();
}
