// Finds controls by what people call them.
import { isStowed } from '../capture/outOfSight.ts';
import { controlAround, linkAround } from '../elements/controls.ts';
import { collapse, isTextField, labelsOf, textOf } from '../elements/names.ts';
import { openLayers } from '../elements/openLayers.ts';
import { closest, elementAt, elementsIn, isWithin, type Point, parentOf } from '../elements/tree.ts';
import { callIt, quotable } from './describeClick.ts';
import { isUnseen } from './drawnLists.ts';
import { findSpot } from './findSpot.ts';
import { FIT, fitOfControl, fitOfField, Wanted } from './nameFit.ts';

export interface NamedControls {
  /** How well the name fits: the smallest number fits best. */
  fit: number;
  count: number;
  /** Only a part of the control, or something beside it, says so. */
  isVague: boolean;
  /** For sentences, and only as many as one wants to read. */
  first: FoundControl[];
}

interface FoundControl {
  name: string;
  point?: Point;
  /** What stands around this one alone, such as the rest of its row. */
  beside: string;
}

const NO_FIT = Number.MAX_SAFE_INTEGER;

const MOST_LISTED = 8;
const LONGEST_SURROUNDINGS = 60;
/** Nobody means one of so many, so it would be a waste to look at each. */
const MOST_COMPARED = 50;

/** What the last search found, for the host to fetch. */
let found: Element[] = [];

export function findNamed(label: string, purpose: 'click' | 'typing', joinsTwins: boolean): NamedControls {
  const wanted = new Wanted(label);
  const isForTyping = purpose === 'typing';
  const opened = isForTyping ? undefined : bestInOpenLayer(wanted);
  const shown = opened ?? bestMatches(wanted, isForTyping ? fitOfField : fitOfControl);
  // Fields beyond the edge are traps for robots, but controls may come out when the pointer is near.
  const mayBeHidden = shown.elements.length === 0 && !isForTyping;
  const matches = mayBeHidden ? bestMatches(wanted, fitOfControl, true) : shown;
  const onTop = opened ? undefined : bestOnTopOf(matches.elements, wanted, isForTyping);
  return choose(onTop ?? matches, isForTyping, joinsTwins);
}

/** Whoever names a row or box as well means what is in it, whatever else has opened or got the focus. */
export function findNamedIn(box: Element, label: string, purpose: 'click' | 'typing'): NamedControls {
  const isForTyping = purpose === 'typing';
  const fitOf = isForTyping ? fitOfField : fitOfControl;
  const fitInBox: Fitting = (element, wanted) => {
    const fit = isWithin(element, box) ? fitOf(element, wanted) : undefined;
    // "Save as draft" is not "Save", which may stand outside of the box.
    return fit === FIT.partly || fit === FIT.besidePartly ? undefined : fit;
  };
  return choose(bestMatches(new Wanted(label), fitInBox), isForTyping, true);
}

function choose({ fit, elements }: Matches, isForTyping: boolean, joinsTwins: boolean): NamedControls {
  found = elements.length > MOST_COMPARED ? elements : preferred(elements, isReachable);
  found = preferred(found, element => isUsable(element, isForTyping));
  // A list may be called like the field that searches it, and the way to a form like the button that sends it.
  found = preferred(found, isForTyping ? isTextField : leadsElsewhere);
  if (!isForTyping) found = preferred(found, isInFormOfFocus);
  if (joinsTwins && found.length <= MOST_COMPARED) found = withoutArrows(withoutTwins(found));
  const first = found.length > 1 ? found.slice(0, MOST_LISTED).map(describeFound) : [];
  return { fit, count: found.length, isVague: fit >= FIT.inside, first };
}

/** Whoever has just opened a menu means its entries, even if they are plain texts and the page has a button of the name. */
function bestInOpenLayer(wanted: Wanted): Matches | undefined {
  for (const layers of openLayers()) {
    const fitInLayer: Fitting = element => {
      const fit = fitOfControl(element, wanted);
      if (fit === undefined) return undefined;
      const isInLayer = (layer: Element) =>
        isWithin(element, layer) && (fit <= FIT.inside || (fit === FIT.plain && isEntry(element, layer)));
      return layers.some(isInLayer) ? fit : undefined;
    };
    const { elements } = bestMatches(wanted, fitInLayer);
    // Nothing elsewhere fits better, in other frames neither.
    if (elements.length > 0) return { fit: FIT.name, elements };
  }
  return undefined;
}

/** One of several of its kind, unlike the title of a dialog, a hint, or a caption that lies over its field. */
function isEntry(element: Element, layer: Element): boolean {
  // Beside its icon.
  if (element.closest('li')?.textContent.trim() === element.textContent.trim()) return true;
  const entry = element.parentElement?.childElementCount === 1 ? element.parentElement : element;
  const siblings = entry === layer ? [] : [...(entry.parentElement?.children ?? [])];
  return siblings.some(each => each !== entry && each.localName === entry.localName);
}

/**
 * An open menu may call something a little otherwise than the page that it covers, and people use the menu. Forms in
 * dialogs often have mere captions, where the page behind has labels of the same words.
 */
function bestOnTopOf(elements: Element[], wanted: Wanted, isForTyping: boolean): Matches | undefined {
  if (elements.length === 0 || elements.length > MOST_COMPARED || elements.some(isReachable))
    return undefined;
  const covers = elements.flatMap(element => findSpot(element).coveredBy ?? []);
  const onTop = bestMatches(wanted, element => {
    const isOnTop = covers.some(cover => isWithin(element, cover));
    const fit = isOnTop ? (isForTyping ? fitOfField : fitOfControl)(element, wanted) : undefined;
    return fit !== undefined && fit < (isForTyping ? FIT.content : FIT.inside) ? fit : undefined;
  });
  return onTop.elements.length > 0 ? onTop : undefined;
}

function describeFound(element: Element): FoundControl {
  const isAlone = (around: Element) => found.every(other => other === element || !isWithin(other, around));
  let place = element;
  for (let next = parentOf(element); next && isAlone(next); next = parentOf(next)) place = next;
  const own = textOf(element);
  const around = textOf(place, { length: own.length + LONGEST_SURROUNDINGS });
  const beside = quotable(collapse(around.replace(own, ' ')).slice(0, LONGEST_SURROUNDINGS));
  return { name: callIt(element), point: findSpot(element).point, beside };
}

export const namedElement = (index: number): Element | undefined => found[index];

/** Which of the found controls this element belongs to, or -1. */
export const indexOfNamed = (element: Element): number =>
  found.findIndex(control => control === element || controlAround(element) === control);

/** The only one in a row or box that somebody has named as well. */
export function indexOfNamedIn(element: Element): number {
  const inside = found.filter(control => isWithin(control, element));
  return inside.length === 1 ? found.indexOf(inside[0]!) : -1;
}

/** Whether this is a row or box with other things in it than the one that was found. */
export function holdsOnlyOthers(element: Element): boolean {
  const isBox = element.childElementCount > 1 && !element.matches('label') && !controlAround(element);
  return isBox && !found.some(each => isWithin(each, element) || isWithin(element, each));
}

export const indexOfNamedAt = (point: Point): number => {
  const hit = elementAt(point);
  return hit ? indexOfNamed(hit) : -1;
};

type Fitting = (element: Element, wanted: Wanted) => number | undefined;

interface Matches {
  fit: number;
  elements: Element[];
}

function bestMatches(wanted: Wanted, fitOf: Fitting, mayBeHidden = false): Matches {
  let best: Matches = { fit: NO_FIT, elements: [] };
  if (!wanted.text) return best;
  for (const element of elementsIn(document)) {
    const fit = fitOf(element, wanted);
    if (fit === undefined || fit > best.fit || !isShown(element, mayBeHidden)) continue;
    if (fit < best.fit) best = { fit, elements: [] };
    best.elements.push(element);
  }
  return best;
}

function isShown(element: Element, mayBeHidden: boolean): boolean {
  if (element instanceof HTMLOptionElement) {
    if (element.getClientRects().length === 0) return isListed(element);
    const list = element.closest('select');
    if (list && isUnseen(list)) return false;
  }
  // Lists that the page draws itself often have a second one, folded up, for screen readers.
  return [element, ...labelsOf(element)].some(
    each => each.checkVisibility({ visibilityProperty: true }) && (mayBeHidden || !isStowed(each)),
  );
}

/** A click on a drop-down list gives it the focus but opens nothing, so its options count from then on. */
const isListed = (option: HTMLOptionElement): boolean =>
  closest(option, each => each.matches('select:focus')) !== null;

const leadsElsewhere = (element: Element): boolean =>
  ![location.href, location.href.split('#')[0]].includes(linkAround(element) ?? '');

/** Behind a dialog, in a closed menu, or hidden from some people because it is there twice. */
function isReachable(element: Element): boolean {
  if (closest(element, each => each.ariaHidden === 'true' || (each as HTMLElement).inert)) return false;
  return !isStowed(element) && findSpot(element).coveredBy === undefined;
}

/** Not greyed out, and no caption that only bears the name of what is meant. */
function isUsable(element: Element, isForTyping: boolean): boolean {
  const { readOnly } = element as Partial<HTMLInputElement>;
  if (element instanceof HTMLLabelElement || (isForTyping && readOnly)) return false;
  return closest(element, each => each.matches(':disabled') || each.ariaDisabled === 'true') === null;
}

/** Whoever has just filled in a form means its own button. */
function isInFormOfFocus(element: Element): boolean {
  const { activeElement } = document;
  const form = activeElement && isTextField(activeElement) && activeElement.closest('form');
  return form ? isWithin(element, form) : false;
}

function preferred<T>(all: T[], test: (one: T) => boolean): T[] {
  if (all.length < 2) return all;
  const passed = all.filter(test);
  return passed.length > 0 ? passed : all;
}

/** Header and footer often lead to the same place, and one control may stand inside another. */
function withoutTwins(controls: Element[]): Element[] {
  const destinations = new Set<string>();
  return controls.filter(control => {
    if (controls.some(other => other !== control && isWithin(other, control))) return false;
    const destination = linkAround(control);
    if (!destination || isScriptAddress(destination)) return true;
    const isTwin = destinations.has(destination);
    destinations.add(destination);
    return !isTwin;
  });
}

/** Many buttons have a small one at their side that opens more of the same, and bears the same name. */
const withoutArrows = (controls: Element[]): Element[] =>
  controls.filter(control => {
    const { left, width } = control.getBoundingClientRect();
    return !controls.some(other => {
      const { right, width: otherWidth } = other.getBoundingClientRect();
      const isAtItsSide = other.parentElement === control.parentElement && Math.abs(left - right) < SMALL_GAP;
      return isAtItsSide && width < otherWidth * CLEARLY_NARROWER;
    });
  });
const SMALL_GAP = 5;
const CLEARLY_NARROWER = 0.7;

/** Links that only carry a script all have such an address. */
const isScriptAddress = (address: string): boolean => !/^https?:/.test(address) || address.endsWith('#');
