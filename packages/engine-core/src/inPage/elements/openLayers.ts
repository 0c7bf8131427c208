// Menus, dialogs and lists that have opened over the page, and in which order.
import { ChangedElements } from '../changes/changedElements.ts';
import { closest, elementAt, isWithin, type Point } from './tree.ts';

/** When each layer was first seen, counted in looks. What stood there at the first look belongs to the page. */
let seen = new Map<Element, number>();
let looks = 0;
/** What has come since then was opened by a right click, also where it covers nothing. */
let rightClickedAt = Number.POSITIVE_INFINITY;
const RIGHT = 2;

addEventListener(
  'pointerdown',
  ({ button }) => {
    rightClickedAt = button === RIGHT ? looks : Number.POSITIVE_INFINITY;
  },
  true,
);

const sinceLastLook = new ChangedElements();
/** They lie over the page whenever they show. */
const floating = new Set<Element>();

/** Before each input, so that what opens after it is known to be new. */
export function noteLayers(): void {
  looks += 1;
  for (const element of sinceLastLook.take()) {
    if (floats(element)) floating.add(element);
    else floating.delete(element);
  }
  for (const layer of floating) if (!layer.isConnected) floating.delete(layer);
  const before = seen;
  seen = new Map([...floating].filter(isOpen).map(layer => [layer, before.get(layer) ?? looks]));
}

/** Those that opened together stand together, the latest first. */
export function openLayers(): Element[][] {
  noteLayers();
  const opened = [...seen].filter(
    ([layer, look]) => look > 1 && (look > rightClickedAt || liesOnTop(layer, look)),
  );
  const groups = Map.groupBy(opened, ([, look]) => look);
  return [...groups]
    .sort(([one], [other]) => other - one)
    .map(([, layers]) => layers.map(([layer]) => layer));
}

const OPENS = 'dialog, [popover], [role=menu], [role=listbox], [role=dialog], [role=alertdialog]';
/** They tell something, and nobody chooses from them. */
const TELLS = '[role=tooltip], [role=status], [role=alert], [aria-live]';

function floats(element: Element): boolean {
  const { position, zIndex } = getComputedStyle(element);
  // The caption of a field moves onto its frame when somebody writes there.
  if (element.localName === 'label' || (position !== 'absolute' && position !== 'fixed')) return false;
  return zIndex !== 'auto' || element.matches(OPENS);
}

const isOpen = (layer: Element): boolean =>
  layer.checkVisibility({ visibilityProperty: true, opacityProperty: true }) && !isBar(layer);

/** Many pages fix their header to the window's edge as soon as somebody scrolls, which opens nothing. */
function isBar(element: Element): boolean {
  const { width, height } = boxOf(element);
  return width > innerWidth * 0.9 && height < innerHeight * 0.25;
}

/** Some layers are flat, and what hangs in them lies over the page. */
function boxOf(layer: Element): DOMRect {
  const box = layer.getBoundingClientRect();
  const inner = box.width === 0 || box.height === 0 ? layer.firstElementChild : null;
  return inner ? boxOf(inner) : box;
}

const ACROSS = [0.05, 0.5, 0.95];

/** Whether it shows, and hides something that was there before. Panels and diagrams are full of parts that lie on others. */
function liesOnTop(layer: Element, look: number): boolean {
  if (closest(layer, each => each.matches(TELLS))) return false;
  const { left, top, width, height } = boxOf(layer);
  const points = ACROSS.flatMap(down =>
    ACROSS.map((across): Point => ({ x: left + width * across, y: top + height * down })),
  );
  const hasComeWith = (under: Element) => closest(under, each => (seen.get(each) ?? 0) >= look) !== null;
  return points.some(point => {
    const hit = elementAt(point);
    if (!hit || !isWithin(hit, layer)) return false;
    return document
      .elementsFromPoint(point.x, point.y)
      .some(under => !isWithin(under, layer) && !isWithin(layer, under) && !hasComeWith(under));
  });
}
