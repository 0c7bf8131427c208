/*
 * Searches the document and its shadow trees alike, and tells whether an element is rendered where
 * somebody could see it.
 */
import { shadowTrees } from '../domObserver.ts';

/** Closed shadow trees included: sign-in widgets like to live there. */
export const documentRoots = (): (Document | ShadowRoot)[] => [document, ...shadowTrees()];

export const findAll = <Found extends Element>(selector: string): Found[] =>
  documentRoots().flatMap(root => [...root.querySelectorAll<Found>(selector)]);

export function isInSight(element: Element): boolean {
  if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false;
  const { width, height, right, bottom } = element.getBoundingClientRect();
  // The window's scroll offsets are added, so what was merely scrolled past still counts, but not
  // what is parked left of or above the page.
  return width > 1 && height > 1 && right + scrollX > 0 && bottom + scrollY > 0;
}
