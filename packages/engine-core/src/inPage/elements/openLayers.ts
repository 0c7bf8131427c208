// Menus, dialogs and lists that have opened over the page, and in which order.
import { closest, elementAt, elementsIn, isWithin, type Point } from './tree.ts';

/** When each layer was first seen, counted in looks. What stood there at the first look belongs to the page. */
let seen = new Map<Element, number>();
let looks = 0;

/** Before each input, so that what opens after it is known to be new. */
export function noteLayers(): void {
  looks += 1;
  const before = seen;
  seen = new Map([...elementsIn(document)].filter(floats).map(layer => [layer, before.get(layer) ?? looks]));
}

/** Those that opened together stand together, the latest first. */
export function openLayers(): Element[][] {
  noteLayers();
  const opened = [...seen].filter(([layer, look]) => look > 1 && liesOnTop(layer));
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
  if (position !== 'absolute' && position !== 'fixed') return false;
  if (zIndex === 'auto' && !element.matches(OPENS)) return false;
  return element.checkVisibility({ visibilityProperty: true, opacityProperty: true }) && !isBar(element);
}

/** Many pages fix their header to the window's edge as soon as somebody scrolls, which opens nothing. */
function isBar(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  return width > innerWidth * 0.9 && height < innerHeight * 0.25;
}

const ACROSS = [0.05, 0.5, 0.95];

/** Whether it shows, and hides something that it does not stand in. */
function liesOnTop(layer: Element): boolean {
  if (closest(layer, each => each.matches(TELLS))) return false;
  const { left, top, width, height } = layer.getBoundingClientRect();
  const points = ACROSS.flatMap(down =>
    ACROSS.map((across): Point => ({ x: left + width * across, y: top + height * down })),
  );
  return points.some(point => {
    const hit = elementAt(point);
    if (!hit || !isWithin(hit, layer)) return false;
    return document
      .elementsFromPoint(point.x, point.y)
      .some(under => !isWithin(under, layer) && !isWithin(layer, under));
  });
}
