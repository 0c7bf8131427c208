// Pages that draw a list themselves keep the real one where nobody sees it: cut away, or in a single pixel.
import { isControl, showsHand } from '../elements/controls.ts';
import { elementAt, elementsIn } from '../elements/tree.ts';

export function isUnseen(list: Element): boolean {
  const { width, height } = list.getBoundingClientRect();
  const isCutAway = /^rect\((\d+px),? \1,? \1,? \1\)$/.test(getComputedStyle(list).clip);
  return isCutAway || width <= 1 || height <= 1 || !list.checkVisibility({ opacityProperty: true });
}

/** Higher than any closed list. */
const HIGHEST = 80;

/** What people use in the place of a native list. One that is only transparent may still take their clicks. */
export function drawnListOf(list: Element): Element | undefined {
  if (!(list instanceof HTMLSelectElement) || !isUnseen(list) || takesClicksItself(list)) return undefined;
  const { nextElementSibling, previousElementSibling, parentElement } = list;
  const isAlone = parentElement?.querySelectorAll('select').length === 1;
  const places = [nextElementSibling, previousElementSibling, isAlone ? parentElement : null];
  return places.find(place => place !== null && looksLikeList(place)) ?? undefined;
}

function takesClicksItself(list: Element): boolean {
  const { left, top, width, height } = list.getBoundingClientRect();
  return elementAt({ x: left + width / 2, y: top + height / 2 }) === list;
}

function looksLikeList(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  // What opens below a list lies over the page.
  const isOpened = getComputedStyle(element).position === 'absolute';
  if (isOpened || width <= 1 || height <= 1 || height > HIGHEST || element.matches('label')) return false;
  const takesClicks = (each: Element) =>
    !(each instanceof HTMLSelectElement) &&
    (isControl(each) || (each as HTMLElement).tabIndex >= 0 || showsHand(each)) &&
    each.checkVisibility({ visibilityProperty: true, opacityProperty: true });
  return [element, ...elementsIn(element)].some(takesClicks);
}
