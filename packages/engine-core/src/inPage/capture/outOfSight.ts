// Menus, sections and messages that a page keeps ready and nobody sees: beyond its edge, faded out, or folded up.
import { onScroll, shadowTrees } from '../domObserver.ts';
import { isControl } from '../elements/controls.ts';
import { Sight } from '../elements/sight.ts';
import { closest, elementsIn, isWithin, parentOf } from '../elements/tree.ts';

const MOST_SEARCHED = 2000;
/** Nobody reads more. */
const MOST_KNOWN = 300;
const FIELDS = 'input, textarea, select';

type Unseen = 'hidden' | 'cut-off';

/** All that was unseen once, as a whole, with how it looked last: it may come and go without any change of its own. */
const known = new Map<Element, { looks?: Unseen; place: string; isSlide: boolean }>();
/** What shows in them has changed, and nothing else. */
const scrolled = new Set<Element>();
onScroll(scroller => scroller instanceof Element && scrolled.add(scroller));

export function unseenParts(changed: Iterable<Element>): { element: Element; looks: Unseen }[] {
  const sight = new Sight();
  const looksOf = (element: Element): Unseen | undefined => {
    if (isOutOfSight(element, sight)) return 'hidden';
    return sight.isCutShort(element) ? 'cut-off' : undefined;
  };
  const note = (element: Element, looks: Unseen | undefined): void => {
    known.set(element, { looks, place: sight.placeOf(element), isSlide: sight.isTurnedAway(element) });
  };
  let searched = 0;
  const search = (elements: Iterable<Element>): void => {
    for (const element of elements) {
      if (searched > MOST_SEARCHED || known.size > MOST_KNOWN) return;
      searched += 1;
      const looks = looksOf(element);
      if (looks) note(looks === 'hidden' ? wholeAround(element, sight) : element, looks);
    }
  };
  const touched = withAllAround(changed);
  if (known.size > MOST_KNOWN) for (const [element, { looks }] of known) if (!looks) known.delete(element);
  for (const [element, { looks: before, place }] of [...known]) {
    if (!element.isConnected) known.delete(element);
    if (!element.isConnected || (!touched.has(element) && sight.placeOf(element) === place)) continue;
    const looks = looksOf(element);
    note(element, looks);
    // Some of what is in it may still be folded up.
    if (before === 'hidden' && looks !== 'hidden') search(elementsIn(element));
  }
  search(changed);
  for (const box of scrolled) search(elementsIn(box));
  scrolled.clear();
  // What is just fading or folding has not changed any more when it is gone.
  for (const animation of document.getAnimations()) {
    const { target = null } = (animation.effect ?? {}) as Partial<KeyframeEffect>;
    if (target && !known.has(target)) note(target, looksOf(target));
  }
  return [...known].flatMap(([element, { looks }]) => (looks ? { element, looks } : []));
}

function withAllAround(elements: Iterable<Element>): Set<Element> {
  const all = new Set<Element>();
  for (const element of elements)
    for (let each: Element | null = element; each && !all.has(each); each = parentOf(each)) all.add(each);
  return all;
}

/** The largest part of the page that is out of sight with it. */
function wholeAround(element: Element, sight: Sight): Element {
  const around = parentOf(element);
  const isWhole = !around || around === document.body || !isOutOfSight(around, sight);
  return isWhole ? element : wholeAround(around, sight);
}

/** As far as the last look at the page has found them. Slides also turn by themselves. */
export const hiddenParts = (): Element[] =>
  [...known].flatMap(([element, { looks, isSlide }]) => (looks === 'hidden' && !isSlide ? [element] : []));

export function areAllHidden(elements: readonly Element[]): boolean {
  const sight = new Sight();
  return elements.every(each => !each.isConnected || isOutOfSight(each, sight));
}

const isOutOfSight = (element: Element, sight: Sight): boolean =>
  sight.shows(element) === false || isClearInView(element) || isBehind(element);

const GRID = [0.1, 0.5, 0.9];
const OPAQUE = 'img, video, iframe';

/** The panels of some tabs lie on top of one another, and all but one have gone below what hides them. */
function isBehind(element: Element): boolean {
  if (!(Number(getComputedStyle(element).zIndex) < 0) || isEmpty(element)) return false;
  const { left, top, width, height } = element.getBoundingClientRect();
  const points = GRID.flatMap(across =>
    GRID.map(down => [left + across * width, top + down * height] as const),
  );
  const above = points
    .map(([x, y]) => document.elementsFromPoint(x, y))
    .filter(hits => hits.length > 0)
    .map(hits =>
      hits.slice(
        0,
        Math.max(
          hits.findIndex(hit => isWithin(hit, element)),
          0,
        ),
      ),
    );
  return above.length > 0 && above.every(covers => covers.some(isOpaque));
}

const isOpaque = (element: Element): boolean =>
  element.matches(OPAQUE) || /^rgb\(/.test(getComputedStyle(element).backgroundColor);

/** Nobody gets to it before its menu, dialog or drawer is open: a press there would reach what lies behind. */
export const isStowed = (element: Element): boolean =>
  new Sight().shows(element) === false ||
  (getComputedStyle(element).pointerEvents === 'none' &&
    !element.checkVisibility({ opacityProperty: true }) &&
    closest(element, isClear) !== null);

/** For a single field, pages often draw something else that takes the press. */
const isClear = (element: Element): boolean =>
  getComputedStyle(element).opacity === '0' &&
  !element.matches(FIELDS) &&
  (element.textContent.trim() !== '' || !element.querySelector(FIELDS));

/** What fills a slot or a frame stands elsewhere. */
const isEmpty = (element: Element): boolean =>
  element.textContent.trim() === '' && element.querySelector('slot, iframe') === null;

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

/** Buttons that come out under the pointer can be used, and long pages bring out each part when somebody gets there. */
function isClearInView(element: Element): boolean {
  // Asks much less of the browser than a style does, and nearly all can be seen.
  if (element.checkVisibility({ opacityProperty: true })) return false;
  const { opacity, position, pointerEvents } = getComputedStyle(element);
  if (opacity !== '0' || isEmpty(element) || !element.checkVisibility()) return false;
  const { left, top, right, bottom } = element.getBoundingClientRect();
  if (left >= innerWidth || top >= innerHeight || right <= 0 || bottom <= 0) return false;
  if (bottom > innerHeight && !/absolute|fixed/.test(position)) return false;
  if (element.getAnimations().some(({ playState }) => playState === 'running')) return false;
  return pointerEvents === 'none' || ![element, ...elementsIn(element)].some(isControl);
}
