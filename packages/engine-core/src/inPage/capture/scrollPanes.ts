// Helps to picture a page as a whole: finds what scrolls, moves it, and puts it back.
import { after, nextFrame, now } from '../changes/time.ts';
import { closest, elementAt, elementsIn, isWithin } from '../elements/tree.ts';

export interface PageExtent {
  viewportH: number;
  documentH: number;
  innerContainerH: number;
  dpr: number;
  /** How many parts of the page scroll through more than a screen on their own, and the most that one of them hides. */
  tallPanes: number;
  hiddenH: number;
}

/** The visible box of the tallest pane, in CSS pixels of the window. */
export interface Pane {
  left: number;
  top: number;
  width: number;
  height: number;
  contentHeight: number;
}

export interface PaneView {
  offset: number;
  contentHeight: number;
  /** Pixels at both edges that lie under something that does not scroll along, like the head of a table. */
  coveredTop: number;
  coveredBottom: number;
}

const TOLERANCE_PX = 4;
const WALK_LIMIT_MS = 3000;
/** For pictures that load and parts that fade in. */
const PATIENCE_MS = 1000;

/** How the page was scrolled. */
let positions: { element: Element; left: number; top: number }[] = [];
let pane: Element | undefined;

/** `paneHeight` is what a pane has to exceed to count as tall. */
export function measurePage(paneHeight = innerHeight): PageExtent {
  const panes = tallPanes(paneHeight);
  return {
    viewportH: innerHeight,
    documentH: Math.max(scroller().scrollHeight, document.body?.scrollHeight ?? 0),
    innerContainerH: panes[0]?.scrollHeight ?? 0,
    dpr: devicePixelRatio,
    tallPanes: panes.length,
    hiddenH: Math.max(0, ...panes.map(each => each.scrollHeight - each.clientHeight)),
  };
}

/** Brings the whole document, down to a limit, into a state to be pictured from its top. */
export async function openDocument(limit: number): Promise<void> {
  positions = [scroller(), ...elementsIn(document)]
    .map(element => ({ element, left: element.scrollLeft, top: element.scrollTop }))
    .filter(({ left, top }, index) => index === 0 || left !== 0 || top !== 0);
  await walkThrough(scroller(), limit);
  await Promise.race([Promise.all([picturesLoaded(), movementsOver()]), after(PATIENCE_MS)]);
}

/** The same for the tallest pane. */
export async function openPane(limit: number): Promise<Pane | undefined> {
  pane = tallPanes()[0];
  if (!pane) return undefined;
  await walkThrough(pane, limit);
  return { ...boxOf(pane), contentHeight: pane.scrollHeight };
}

export async function scrollPane(offset: number): Promise<PaneView | undefined> {
  if (!pane?.isConnected) return undefined;
  await scrollTo(pane, offset);
  await Promise.race([picturesLoaded(), after(PATIENCE_MS)]);
  const { left, top, width, height } = boxOf(pane);
  const columns = [0.05, 0.25, 0.5, 0.75, 0.95].map(share => left + share * width);
  const coveredTop = Math.max(...columns.map(x => coverAt(x, top, 1)));
  const coveredBottom = Math.max(...columns.map(x => coverAt(x, top + height, -1)));
  // A dialog in front of everything is no edge.
  const isEdge = coveredTop + coveredBottom < height / 2;
  return {
    offset: pane.scrollTop,
    contentHeight: pane.scrollHeight,
    coveredTop: isEdge ? coveredTop : 0,
    coveredBottom: isEdge ? coveredBottom : 0,
  };
}

export function putScrollBack(): void {
  pane?.scrollTo({ top: 0, behavior: 'instant' });
  for (const { element, left, top } of positions) element.scrollTo({ left, top, behavior: 'instant' });
  positions = [];
}

/** Many pages load or show their parts only when they come into view. */
async function walkThrough(element: Element, limit: number): Promise<void> {
  const end = now() + WALK_LIMIT_MS;
  for (let offset = innerHeight; offset < Math.min(element.scrollHeight, limit); offset += innerHeight) {
    if (now() > end) break;
    await scrollTo(element, offset);
  }
  await scrollTo(element, 0);
}

const scroller = (): Element => document.scrollingElement ?? document.documentElement;

async function scrollTo(element: Element, top: number): Promise<void> {
  element.scrollTo({ top, behavior: 'instant' });
  // The first frame tells the page, which may then fill what has come into view.
  await nextFrame();
  await nextFrame();
}

/** The tallest first. */
function tallPanes(height = innerHeight): Element[] {
  const root = scroller();
  const isTall = (element: Element): boolean =>
    element !== root &&
    element.scrollHeight > height + TOLERANCE_PX &&
    element.scrollHeight > element.clientHeight + TOLERANCE_PX &&
    /auto|scroll/.test(getComputedStyle(element).overflowY) &&
    element.checkVisibility({ visibilityProperty: true }) &&
    boxOf(element).height > 0;
  return [...elementsIn(document)].filter(isTall).sort((a, b) => b.scrollHeight - a.scrollHeight);
}

function boxOf(element: Element): Omit<Pane, 'contentHeight'> {
  const box = element.getBoundingClientRect();
  const left = Math.max(box.left + element.clientLeft, 0);
  const top = Math.max(box.top + element.clientTop, 0);
  const right = Math.min(box.left + element.clientLeft + element.clientWidth, innerWidth);
  const bottom = Math.min(box.top + element.clientTop + element.clientHeight, innerHeight);
  return { left, top, width: Math.max(right - left, 0), height: Math.max(bottom - top, 0) };
}

/** How far what stays in place reaches into the pane, from its upper edge downwards or from its lower edge upwards. */
function coverAt(x: number, edge: number, direction: 1 | -1): number {
  let covered = 0;
  // Several bars may stand one below the other.
  for (let bar = 0; bar < 4; bar += 1) {
    const element = elementAt({ x, y: edge + direction * (covered + 1) });
    const found = element && closest(element, each => each === pane || staysInPlace(each));
    if (!found || found === pane || isWithin(pane!, found)) break;
    const { top, bottom } = found.getBoundingClientRect();
    covered = direction === 1 ? bottom - edge : edge - top;
  }
  return covered;
}

const staysInPlace = (element: Element): boolean =>
  ['sticky', 'fixed'].includes(getComputedStyle(element).position);

async function picturesLoaded(): Promise<void> {
  const missing = [...document.images].filter(
    image => !image.complete && image.getBoundingClientRect().top < innerHeight,
  );
  await Promise.all(
    missing.map(
      image =>
        new Promise(resolve => {
          image.addEventListener('load', resolve, { once: true });
          image.addEventListener('error', resolve, { once: true });
        }),
    ),
  );
}

async function movementsOver(): Promise<void> {
  const finite = document
    .getAnimations()
    .filter(({ effect }) => Number(effect?.getComputedTiming().endTime) <= PATIENCE_MS);
  await Promise.allSettled(finite.map(({ finished }) => finished));
}
