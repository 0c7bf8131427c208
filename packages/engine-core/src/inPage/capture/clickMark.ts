// The ring that shows on pictures where the last click went, so that the next one can be aimed better.
import { makeOwnElement } from '../domObserver.ts';
import type { Point } from '../elements/tree.ts';

export interface ClickMark extends Point {
  /** Tells one click from the next at the same point. */
  id: number;
  /** The document that was clicked. */
  documentId: string;
}

const RADIUS = 18;
const STYLE = `
  :host { all: initial !important; }
  div {
    all: initial; position: fixed; inset: auto; margin: 0; pointer-events: none; box-sizing: border-box;
    width: ${2 * RADIUS}px; height: ${2 * RADIUS}px; border: 3px solid red; border-radius: 50%; background: none;
  }`;

let shown: { mark: ClickMark; x: number; y: number } | undefined;
let ring: { element: HTMLElement; circle: HTMLElement } | undefined;

/** Keeps the ring with the part of the page that was clicked, wherever that has been scrolled to. */
export function showClickMark(mark: ClickMark | undefined): void {
  if (!mark) {
    ring?.element.remove();
    return;
  }
  if (shown?.mark.id !== mark.id) shown = { mark, x: mark.x + scrollX, y: mark.y + scrollY };
  ring ??= makeRing();
  const { element, circle } = ring;
  if (!element.isConnected) document.body?.append(element);
  if (!element.isConnected) return;
  circle.style.left = `${shown.x - scrollX - RADIUS}px`;
  circle.style.top = `${shown.y - scrollY - RADIUS}px`;
  // Only as a popover does it show above the dialogs of the page, the newest included.
  if (circle.matches(':popover-open')) circle.hidePopover();
  circle.showPopover();
}

/** A closed tree keeps the ring out of the page's styles and out of every outline. */
function makeRing(): { element: HTMLElement; circle: HTMLElement } {
  const { element, tree } = makeOwnElement('zorvanta-click');
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(STYLE);
  tree.adoptedStyleSheets = [sheet];
  const circle = document.createElement('div');
  circle.popover = 'manual';
  tree.append(circle);
  return { element, circle };
}
