// Walks a page as people see it: open shadow trees belong to it, and what fills a slot stands in that slot.
import { wayBack } from './scrollers.ts';

/** CSS pixels from the top left corner of the document's own window. */
export interface Point {
  x: number;
  y: number;
}

export function parentOf(node: Node): Element | null {
  const slot = (node as Partial<Element>).assignedSlot;
  if (slot) return slot;
  const parent = node.parentNode;
  if (parent instanceof ShadowRoot) return parent.host;
  return parent instanceof Element ? parent : null;
}

export function childrenOf(element: Element): Node[] {
  if (element instanceof HTMLSlotElement) {
    const filling = element.assignedNodes();
    if (filling.length > 0) return filling;
  }
  return [...(element.shadowRoot ?? element).childNodes];
}

/** The element itself or the nearest one around it that passes the test. */
export function closest(from: Element, test: (element: Element) => boolean): Element | null {
  for (let element: Element | null = from; element; element = parentOf(element)) {
    if (test(element)) return element;
  }
  return null;
}

export const isWithin = (element: Element, outer: Element): boolean =>
  closest(element, each => each === outer) !== null;

/** Menus and the fields behind an editor wait where no scrolling leads, neither of the page nor of a part of it. */
export function isBeyondEdge(element: Element): boolean {
  let { right, bottom, width, height } = element.getBoundingClientRect();
  // Whatever was moved out by its own size ends right at the edge.
  const isOut = () => right < Math.min(width, HAIR) || bottom < Math.min(height, HAIR);
  if (!isOut()) return isPastView(element) && isFixedPastView(element);
  for (let around = parentOf(element); around; around = parentOf(around)) {
    right += wayBack(around, 'X');
    bottom += wayBack(around, 'Y');
  }
  return isOut();
}
/** Browsers place boxes by fractions of a pixel. */
export const HAIR = 0.5;

const isPastView = (element: Element): boolean => {
  const { left, top } = element.getBoundingClientRect();
  return left >= innerWidth || top >= innerHeight;
};

/** What is fixed to the window does not come with the rest when somebody scrolls. */
function isFixedPastView(element: Element): boolean {
  const box = closest(element, each => getComputedStyle(each).position === 'fixed');
  return box !== null && isPastView(box);
}

/** Every element below the root, in the order of the document. */
export function* elementsIn(root: ParentNode): Generator<Element> {
  for (const element of root.querySelectorAll('*')) {
    yield element;
    if (element.shadowRoot) yield* elementsIn(element.shadowRoot);
  }
}

/** What a click at this point hits, as far into the page as scripts can see. */
export function elementAt({ x, y }: Point): Element | null {
  let found = document.elementFromPoint(x, y);
  while (found?.shadowRoot) {
    const inner = found.shadowRoot.elementFromPoint(x, y);
    if (inner?.getRootNode() !== found.shadowRoot) break;
    found = inner;
  }
  return found;
}

/** A button in a list has no others beside it. */
export function entryAround(element: Element): Element {
  const parent = element.parentElement;
  return parent?.childElementCount === 1 && parent !== document.body ? entryAround(parent) : element;
}
