// A splash screen that never goes, or a view that was opened over everything: the page below is there, and nobody sees it.
import { scrolls } from './scrollers.ts';
import { childrenOf, closest, isWithin, parentOf } from './tree.ts';

const PLACES = [
  [0.5, 0.5],
  [0.1, 0.1],
  [0.9, 0.1],
  [0.1, 0.9],
  [0.9, 0.9],
] as const;

const LEVELS = 3;
const MOST_MEASURED = 50;

/** What lies below something opaque that is as large as the window and stays where it is. */
export function coveredParts(): Element[] {
  // Only few pages have any, and to look through a point costs more than to measure some boxes.
  if (!outerParts().some(isCurtain)) return [];
  const hits = document.elementsFromPoint(innerWidth / 2, innerHeight / 2);
  const curtain = hits.find(isCurtain);
  const above = hits.slice(0, hits.indexOf(curtain!));
  const isPartAbove = (element: Element) => above.some(hit => isWithin(hit, element));
  const covered: Element[] = [];
  for (let each = curtain; each && each !== document.body; each = parentOf(each) ?? undefined) {
    const besides = [...(parentOf(each)?.children ?? [])].filter(
      beside => beside !== each && takesPlace(beside),
    );
    const inWindow = besides.filter(saysSomethingInWindow);
    const below = inWindow.filter(beside => !isPartAbove(beside) && isBelow(beside, curtain!));
    covered.push(...below);
    // Nothing tells of what is further up or down but the rest of the page: it may also scroll over a picture behind it.
    const flow = inWindow.filter(isInFlow);
    if (flow.length > 0 && flow.every(beside => below.includes(beside)))
      covered.push(...besides.filter(beside => !inWindow.includes(beside)));
  }
  return covered;
}

/** Whatever lies over a whole page, or along its edge, is one of them. */
export function outerParts(): Element[] {
  let level: Element[] = document.body ? [document.body] : [];
  const parts: Element[] = [];
  for (let depth = 0; depth < LEVELS; depth += 1) {
    level = level.flatMap(each => [...each.children].slice(0, MOST_MEASURED)).slice(0, MOST_MEASURED);
    parts.push(...level);
  }
  return parts;
}

function isCurtain(element: Element): boolean {
  if (element === document.body || element === document.documentElement) return false;
  const { left, top, right, bottom } = element.getBoundingClientRect();
  if (left > 0 || top > 0 || right < innerWidth || bottom < innerHeight) return false;
  const isOpaque = /^rgb\(/.test(getComputedStyle(element).backgroundColor);
  const isClear = (each: Element) => getComputedStyle(each).opacity !== '1';
  return isOpaque && closest(element, isClear) === null && (isFixed(element) || !scrollsAway(element));
}

const isFixed = (element: Element): boolean =>
  closest(element, each => getComputedStyle(each).position === 'fixed') !== null;

/** Many pages are made of parts as large as the window. */
function scrollsAway(element: Element): boolean {
  const around = parentOf(element);
  const isInScroller = around && closest(around, each => scrolls(each, 'Y')) !== null;
  return isInScroller || document.documentElement.scrollHeight > innerHeight;
}

/**
 * What has no size itself may hold dialogs that lie above everything, and what lets presses through is never hit: libraries
 * lay their messages into such a box, which is as large as the window.
 */
function takesPlace(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  return width * height > 0 && getComputedStyle(element).pointerEvents !== 'none';
}

const isInFlow = (element: Element): boolean => !/absolute|fixed/.test(getComputedStyle(element).position);

/** Many pages begin with a gap, through which people see a picture behind it. */
function saysSomethingInWindow(element: Element): boolean {
  const { width, height } = partInWindow(element);
  const says = (node: Node) =>
    node instanceof Element ? saysSomethingInWindow(node) : node instanceof Text && /\S/.test(node.data);
  return width > 0 && height > 0 && childrenOf(element).some(says);
}

function partInWindow(element: Element): DOMRect {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  const [x, y] = [Math.max(left, 0), Math.max(top, 0)];
  return new DOMRect(x, y, Math.min(right, innerWidth) - x, Math.min(bottom, innerHeight) - y);
}

function isBelow(element: Element, curtain: Element): boolean {
  const { x, y, width, height } = partInWindow(element);
  return PLACES.every(([across, down]) => {
    const hits = document.elementsFromPoint(x + across * width, y + down * height);
    const [own, above] = [element, curtain].map(outer => hits.findIndex(hit => isWithin(hit, outer)));
    return above !== -1 && (own === -1 || above! < own!);
  });
}
