import type { BrowserActionArgs } from '../contracts/browserActions.ts';
import { after, nextFrame } from './changes/time.ts';
import { type Axis, hasMoreThanShows, scrolls, windowScrolls } from './elements/scrollers.ts';
import { elementAt, elementsIn, parentOf } from './elements/tree.ts';

export type ScrollDirection = BrowserActionArgs['scroll_document']['direction'];

/** Some overlap, so that a reader finds the place again. */
const SHARE_OF_VIEW = 0.8;
/** What answers a wheel does so with one of the next frames. */
const FRAMES_TO_ANSWER = 10;

/** Scrolls and wheel turns that this document has answered. */
let answers = 0;
const countAnswer = () => {
  answers += 1;
};
const unobtrusively = { capture: true, passive: true };
addEventListener('scroll', countAnswer, unobtrusively);
addEventListener(
  'wheel',
  async event => {
    // Only after all listeners of the page is it known whether one took the turn for itself, as maps do.
    await after(0);
    if (event.defaultPrevented) countAnswer();
  },
  unobtrusively,
);

/**
 * Where everything under the pointer stood: scrolls in a shadow tree are announced only there, and some pages scroll by
 * moving what they show.
 */
let underPointer: { element: Element; place: string }[] = [];

function placeOf(element: Element): string {
  const { left, top } = element.getBoundingClientRect();
  return [element.scrollLeft, element.scrollTop, left, top].join();
}

function* hoveredIn(root: ParentNode): Generator<Element> {
  // By itself, `:hover` means only links in pages without a doctype.
  for (const element of root.querySelectorAll(':is(:hover)')) {
    yield element;
    if (element.shadowRoot) yield* hoveredIn(element.shadowRoot);
  }
}

export const scrollTools = {
  /** Scrolls the page one view on. */
  scrollPage(direction: ScrollDirection): 'scrolled' | 'at the end' | 'nothing scrolls' {
    const axis = direction === 'up' || direction === 'down' ? 'Y' : 'X';
    const scroller = pageScroller(axis);
    if (!scroller) return 'nothing scrolls';
    const view = axis === 'Y' ? scroller.clientHeight : scroller.clientWidth;
    const way = direction === 'up' || direction === 'left' ? -1 : 1;
    const before = positionOf(scroller, axis);
    scroller.scrollBy({ [axis === 'Y' ? 'top' : 'left']: way * view * SHARE_OF_VIEW, behavior: 'instant' });
    return positionOf(scroller, axis) === before ? 'at the end' : 'scrolled';
  },

  /** Scrolls the page to its end and answers how long it is; 0 when nothing scrolls. */
  scrollPageToEnd(): number {
    const scroller = pageScroller('Y');
    scroller?.scrollTo({ top: scroller.scrollHeight, behavior: 'instant' });
    return scroller?.scrollHeight ?? 0;
  },

  pageLength: (): number => pageScroller('Y')?.scrollHeight ?? 0,

  /** Call it with the pointer in place. Answers what `answersWheel` has to know. */
  expectWheel(): number {
    underPointer = [...hoveredIn(document)].map(element => ({ element, place: placeOf(element) }));
    return answers;
  },

  /** Whether this document did anything about the turn of the wheel. */
  async answersWheel(answersBefore: number): Promise<boolean> {
    const hasAnswered = () =>
      answers > answersBefore || underPointer.some(({ element, place }) => placeOf(element) !== place);
    for (let frame = 1; frame <= FRAMES_TO_ANSWER && !hasAnswered(); frame += 1) await nextFrame();
    return hasAnswered();
  },
};

const positionOf = (element: Element, axis: Axis): number =>
  axis === 'Y' ? element.scrollTop : element.scrollLeft;

/**
 * What a reader would scroll to read on. Applications often fix the window and scroll a part of it, and a page with an
 * open dialog may lock itself.
 */
function pageScroller(axis: Axis): Element | undefined {
  const root = document.scrollingElement;
  if (root && hasMoreThanShows(root, axis) && windowScrolls(axis)) return root;
  const parts: Element[] = [];
  const middle = elementAt({ x: innerWidth / 2, y: innerHeight / 2 });
  for (let each = middle; each; each = parentOf(each)) if (scrolls(each, axis)) parts.push(each);
  return parts.at(-1) ?? largestScroller(axis);
}

function largestScroller(axis: Axis): Element | undefined {
  let largest: Element | undefined;
  let most = 0;
  for (const element of elementsIn(document)) {
    if (!hasMoreThanShows(element, axis) || !scrolls(element, axis)) continue;
    const area = visibleArea(element);
    if (area > most) [largest, most] = [element, area];
  }
  return largest;
}

function visibleArea(element: Element): number {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  const width = Math.min(right, innerWidth) - Math.max(left, 0);
  const height = Math.min(bottom, innerHeight) - Math.max(top, 0);
  return Math.max(width, 0) * Math.max(height, 0);
}
