// Finds controls by what people call them.
import { controlAround, isControl, linkAround, showsHand } from '../elements/controls.ts';
import {
  captionBeside,
  collapse,
  isTextField,
  labelsOf,
  namesOf,
  placeOfWords,
  textOf,
} from '../elements/names.ts';
import { closest, elementAt, elementsIn, isWithin, type Point, parentOf } from '../elements/tree.ts';
import { callIt, quotable } from './describeClick.ts';
import { findSpot } from './findSpot.ts';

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

/** Reasons to take a control for the one that is meant. The first that any control satisfies decides. */
const FIT = {
  name: 0,
  nameLoosely: 1,
  text: 2,
  textLoosely: 3,
  counted: 4,
  /** The whole text or name of something in a control. */
  inside: 5,
  /** A text that is no control: people open the menu of a row by it. */
  plain: 6,
  partly: 7,
  beside: 8,
  /** It names what stands below it, and so does whoever says it. */
  heading: 9,
};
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
  const shown = bestMatches(wanted, isForTyping ? fitOfField : fitOfControl);
  // Fields beyond the edge are traps for robots, but controls may come out when the pointer is near.
  const mayBeHidden = shown.elements.length === 0 && !isForTyping;
  const { fit, elements } = mayBeHidden ? bestMatches(wanted, fitOfControl, true) : shown;
  found = elements.length > MOST_COMPARED ? elements : preferred(elements, isReachable);
  // A list may be called like the field that searches it, and the way to a form like the button that sends it.
  found = preferred(found, isForTyping ? isTextField : leadsElsewhere);
  if (joinsTwins && found.length <= MOST_COMPARED) found = withoutTwins(found);
  const first = found.length > 1 ? found.slice(0, MOST_LISTED).map(describeFound) : [];
  return { fit, count: found.length, isVague: fit >= FIT.inside, first };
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

export const indexOfNamedAt = (point: Point): number => {
  const hit = elementAt(point);
  return hit ? indexOfNamed(hit) : -1;
};

/** A label in the forms in which names are compared with it. */
class Wanted {
  readonly text: string;
  readonly loose: string;
  readonly squeezed: string;

  constructor(label: string) {
    this.text = collapse(label);
    this.loose = loosen(label);
    this.squeezed = squeeze(label);
  }
}

type Fitting = (element: Element, wanted: Wanted) => number | undefined;

function bestMatches(
  wanted: Wanted,
  fitOf: Fitting,
  mayBeHidden = false,
): { fit: number; elements: Element[] } {
  let best = { fit: NO_FIT, elements: [] as Element[] };
  if (!wanted.text) return best;
  for (const element of elementsIn(document)) {
    const fit = fitOf(element, wanted);
    if (fit === undefined || fit > best.fit || !isShown(element, mayBeHidden)) continue;
    if (fit < best.fit) best = { fit, elements: [] };
    best.elements.push(element);
  }
  return best;
}

function fitOfControl(element: Element, wanted: Wanted): number | undefined {
  if (!isControl(element)) return fitOfCaption(element, wanted);
  const names = namesOf(element);
  if (!mayShow(element, wanted)) return fitOfNames(names, wanted);
  const fit = fitOfNames(names.length > 0 ? names : [textOf(element, { spoken: true })], wanted);
  if (fit !== undefined && fit < FIT.text) return fit;
  const text = textOf(element);
  if (text === wanted.text) return FIT.text;
  if (loosen(text) === wanted.loose) return FIT.textLoosely;
  if (withoutCounter(text) === wanted.loose) return FIT.counted;
  return fit ?? (contains(text, wanted) ? FIT.partly : undefined);
}

/** Most controls on a long page say something else, which costs less to see than to read them properly. */
function mayShow(element: Element, { squeezed }: Wanted): boolean {
  if (isTextField(element) || element instanceof HTMLSelectElement) return false;
  const holdsMore = element instanceof HTMLInputElement || element.querySelector('img, slot') !== null;
  return holdsMore || squeeze(element.textContent).includes(squeezed);
}

/**
 * Pages make controls of plain elements, too. Those count by their whole text or name, and the pointing hand. Anything
 * else that says just this is meant when no control does.
 */
function fitOfCaption(element: Element, wanted: Wanted): number | undefined {
  const captions = captionsOf(element).filter(
    text => withoutCounter(text) === wanted.loose || loosen(text) === wanted.loose,
  );
  if (captions.length === 0) return undefined;
  const isWhole = captions.some(text => loosen(text) === wanted.loose);
  if (controlAround(element)) return isWhole ? FIT.inside : undefined;
  if (!showsHand(element)) return isWhole ? (element.matches(HEADING) ? FIT.heading : FIT.plain) : undefined;
  if (captions.some(text => collapse(text) === wanted.text)) return FIT.text;
  return isWhole ? FIT.textLoosely : FIT.counted;
}

const HEADING = 'h1, h2, h3, h4, h5, h6, [role=heading]';

/** None for a mere box. Searches mark what they have found in the middle of a text. */
function captionsOf(element: Element): string[] {
  let own = '';
  for (let node = element.firstChild; node; node = node.nextSibling)
    if (node instanceof Text) own += node.data;
  const names = [element.ariaLabel, element.getAttribute('title'), element.getAttribute('alt')];
  const texts = own.trim() ? [own, element.firstElementChild && element.textContent] : [];
  return [...texts, ...names].filter(text => text !== null && text.trim() !== '') as string[];
}

/** They take no keys, but what is written for them can be set. An editor that draws its own text takes keys alone. */
const TAKES_TEXT = 'select, input[type=range], input[type=color], [role=textbox], [role=searchbox]';

function fitOfField(element: Element, wanted: Wanted): number | undefined {
  if (!isTextField(element) && !element.matches(TAKES_TEXT)) return undefined;
  const names = namesOf(element);
  if (names.length > 0) return fitOfNames(names, wanted);
  return loosen(captionBeside(element)) === wanted.loose ? FIT.beside : undefined;
}

function fitOfNames(names: string[], wanted: Wanted): number | undefined {
  if (names.includes(wanted.text)) return FIT.name;
  if (names.some(name => loosen(name) === wanted.loose)) return FIT.nameLoosely;
  if (names.some(name => withoutCounter(name) === wanted.loose)) return FIT.counted;
  return names.some(name => contains(name, wanted)) ? FIT.partly : undefined;
}

/** Forms end their labels with a colon or the star of a required field. */
const loosen = (text: string): string => collapse(text.toLowerCase().replace(/[\s:*]+$/, ''));
/** "Cart 2", "Inbox (12)" or "Messages 99+ unread" are still called as they were without anything in them. */
const withoutCounter = (text: string): string =>
  loosen(text.replace(/[\s:,·(]+\d{1,3}\+?(?:\s\p{L}+)?[\s)]*$/u, ''));
const squeeze = (text: string | null): string => (text ?? '').toLowerCase().replace(/\s+/g, '');

const contains = (name: string, { loose }: Wanted): boolean => placeOfWords(loosen(name), loose) >= 0;

function isShown(element: Element, mayBeHidden: boolean): boolean {
  if (element instanceof HTMLOptionElement && element.getClientRects().length === 0) return isListed(element);
  return [element, ...labelsOf(element)].some(
    each => each.checkVisibility({ visibilityProperty: true }) && (mayBeHidden || !isBeyondEdge(each)),
  );
}

/** A click on a drop-down list gives it the focus but opens nothing, so its options count from then on. */
const isListed = (option: HTMLOptionElement): boolean =>
  closest(option, each => each.matches('select:focus')) !== null;

/** Menus wait where no scrolling leads. */
function isBeyondEdge(element: Element): boolean {
  const { right, bottom } = element.getBoundingClientRect();
  return right + scrollX < 0 || bottom + scrollY < 0;
}

const leadsElsewhere = (element: Element): boolean =>
  ![location.href, location.href.split('#')[0]].includes(linkAround(element) ?? '');

/** Behind a dialog, or hidden from some people because it is there twice. */
function isReachable(element: Element): boolean {
  if (closest(element, each => each.ariaHidden === 'true' || (each as HTMLElement).inert)) return false;
  return findSpot(element).coveredBy === undefined;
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

/** Links that only carry a script all have such an address. */
const isScriptAddress = (address: string): boolean => !/^https?:/.test(address) || address.endsWith('#');
