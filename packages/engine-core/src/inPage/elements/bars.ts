// Bars that are fixed to the window lie over the page, and some pages leave no room for them at their ends.
import { outerParts } from './curtain.ts';
import { scrolls, wayBack } from './scrollers.ts';
import { elementsIn, isWithin, parentOf } from './tree.ts';

const ACROSS = [0.1, 0.5, 0.9];
/** So much of a line may show beside the bar, and nobody can read it. */
const HALF_LINE = 7;

/** Only at its ends the page shows what they are, but it holds wherever people have scrolled. */
const covered = new Set<Element>();

/** What lies under a bar as a whole, however far people scroll. */
export function partsUnderBars(): Element[] {
  const bars = outerParts().filter(isBar);
  // To look through a point takes long, and is nearly always needless.
  for (const bar of bars.filter(each => roomOf(document.documentElement, isAtTop(each)) <= 1))
    for (const part of partsNowUnder(bar)) covered.add(part);
  for (const part of covered)
    if (!part.isConnected || !bars.some(bar => isUnder(part, bar, wayOut(part, isAtTop(bar)))))
      covered.delete(part);
  return [...covered];
}

function isBar(element: Element): boolean {
  const { top, bottom, width, height } = element.getBoundingClientRect();
  const isAtEdge = (top === 0 || bottom === innerHeight) && height > 0 && height < innerHeight / 2;
  if (!isAtEdge || width < innerWidth / 2) return false;
  const { position, backgroundColor } = getComputedStyle(element);
  return position === 'fixed' && /^rgb\(/.test(backgroundColor);
}

const isAtTop = (bar: Element): boolean => bar.getBoundingClientRect().top <= 0;

function* partsNowUnder(bar: Element): Generator<Element> {
  const { left, top, width, bottom } = bar.getBoundingClientRect();
  for (let y = top + HALF_LINE; y < bottom; y += 2 * HALF_LINE)
    for (const share of ACROSS) {
      const hits = document.elementsFromPoint(left + share * width, y);
      if (!hits[0] || !isWithin(hits[0], bar)) continue;
      const others = hits.filter(hit => !isWithin(hit, bar) && !isWithin(bar, hit));
      const part = others.findLast(other => isUnderWithAll(other, bar));
      if (part?.textContent.trim()) yield part;
    }
}

/** Whatever only holds things that are placed by themselves is flat, and may hold the whole page. */
function isUnderWithAll(element: Element, bar: Element): boolean {
  if (!isUnder(element, bar)) return false;
  for (const each of elementsIn(element)) if (!isUnder(each, bar) && each.checkVisibility()) return false;
  return true;
}

function isUnder(element: Element, bar: Element, moved = 0): boolean {
  const box = element.getBoundingClientRect();
  const { top, bottom } = bar.getBoundingClientRect();
  return box.top + moved >= top - HALF_LINE && box.bottom + moved <= bottom + HALF_LINE;
}

/** How far people can scroll it away from the bar: down from one at the top, and up from one at the foot. */
function wayOut(part: Element, isBarAtTop: boolean): number {
  let way = 0;
  for (let each: Element | null = part; each; each = parentOf(each)) {
    way += roomOf(each, isBarAtTop);
    if (getComputedStyle(each).position !== 'fixed') continue;
    // While a dialog is open, some pages fix themselves where people have scrolled them.
    if (isBarAtTop) way += Math.max(0, -each.getBoundingClientRect().top);
    break;
  }
  return isBarAtTop ? way : -way;
}

function roomOf(scroller: Element, isBarAtTop: boolean): number {
  const back = wayBack(scroller, 'Y');
  const room = isBarAtTop ? back : scroller.scrollHeight - scroller.clientHeight - back;
  if (room <= 1) return 0;
  // Many dialogs keep the window from scrolling for as long as they are open.
  return scroller === document.scrollingElement || scrolls(scroller, 'Y') ? room : 0;
}
