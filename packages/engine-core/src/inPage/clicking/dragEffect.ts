import { FieldValues } from '../changes/silentState.ts';
import { collapse } from '../elements/names.ts';
import { type Point, parentOf } from '../elements/tree.ts';
import { aimedElement } from './aim.ts';

let before:
  | { dragged: Element; places: string; text: string; parts: number; lines: string; fields: FieldValues }
  | undefined;

/** Numbers count: a slider often shows nothing else. Screen readers also hear of a drag that came to nothing. */
function textOfPage(): string {
  const spoken = document.querySelectorAll<HTMLElement>(
    '[aria-live], [role=status], [role=alert], [role=log]',
  );
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden moves for nobody
  const textOf = ({ innerText }: HTMLElement) => collapse(innerText);
  return [...spoken].reduce((text, each) => text.replace(textOf(each), '').trim(), textOf(document.body));
}

/** A drag may draw a line from one thing to another, and both stay where they are. Editors prepare hints that nobody sees. */
const partsOfPage = (): number =>
  [...document.getElementsByTagName('*')].filter(each => each.checkVisibility({ visibilityProperty: true }))
    .length;

/** A line that ends elsewhere now was there before. */
const linesOfPage = (): string =>
  [...document.querySelectorAll('path, line, polyline')]
    .map(line => ['d', 'points', 'x1', 'y1', 'x2', 'y2'].map(name => line.getAttribute(name)).join())
    .join();

/** How far the page and each of its parts around this element are scrolled, and how far they can be. */
export function scrollsAround(element: Element): (Point & { endX: number; endY: number })[] {
  const scrolls = [];
  for (let around = parentOf(element); around; around = parentOf(around)) {
    const { scrollLeft: x, scrollTop: y, scrollWidth, scrollHeight, clientWidth, clientHeight } = around;
    scrolls.push({ x, y, endX: scrollWidth - clientWidth, endY: scrollHeight - clientHeight });
  }
  return scrolls;
}

/** However much was scrolled to bring the destination into view. */
function placeOf(element: Element): string {
  let { left, top } = element.getBoundingClientRect();
  for (const { x, y } of scrollsAround(element)) {
    left += x;
    top += y;
  }
  return `${Math.round(left)} ${Math.round(top)}`;
}

/** Maps and charts stay where they are, and what is drawn in them follows the pointer. */
function placesOf(dragged: Element): string {
  const drawing = (dragged instanceof SVGElement && dragged.ownerSVGElement) || dragged;
  return [dragged, ...drawing.querySelectorAll('[style], [transform]')].map(placeOf).join();
}

/** Call it before the aimed element is dragged. */
export function expectDrag(): void {
  const dragged = aimedElement()!;
  before = {
    dragged,
    places: placesOf(dragged),
    text: textOfPage(),
    parts: partsOfPage(),
    lines: linesOfPage(),
    fields: new FieldValues(),
  };
}

/** Whether the drag has moved anything that people see. A page only shakes what it does not let go elsewhere. */
export function hasDragged(): boolean {
  if (!before) return true;
  const { dragged, places, text, parts, lines, fields } = before;
  before = undefined;
  const hasMoved = !dragged.isConnected || placesOf(dragged) !== places;
  const isRedrawn = partsOfPage() !== parts || linesOfPage() !== lines;
  return hasMoved || isRedrawn || textOfPage() !== text || fields.haveChanged();
}
