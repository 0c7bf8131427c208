import { drawnListOf } from '../clicking/drawnLists.ts';
import { findSpot } from '../clicking/findSpot.ts';
import { controlAround } from '../elements/controls.ts';
import { CELLS, isCaption, isTextField, labelsOf, overlap, textOf } from '../elements/names.ts';
import { closest, elementsIn, isBeyondEdge, isWithin } from '../elements/tree.ts';
import { findAll } from '../guards/find.ts';
import { dateAround } from './dateParts.ts';
import {
  type FieldState,
  focusedElement,
  isDrawnAt,
  isDrawnList,
  isEditor,
  middleOf,
  stateOf,
} from './fieldState.ts';

/** How far a field is before anything is typed into it. */
export interface Approach {
  /** Otherwise a click has to bring it: that is what people do, and some fields come to life only by it. */
  hasFocus: boolean;
  /** What is there takes no text and was left alone. */
  refused?: string;
  /** A drawn surface takes keys without ever having the focus. */
  isCanvas: boolean;
  /** People write text into it, and not into something that it opens. */
  isTextField: boolean;
  /** Not the whole text of an editor is meant, but a paragraph or a cell in it. */
  isPart: boolean;
  /** A cell of a table without a control in it. Many sheets only open one that is pressed twice. */
  isCell: boolean;
}

/** The last approach in this document. Its number is unique in the whole page. */
let latest:
  | { number: number; field: Element; part?: Element; isCanvas: boolean; standing: Set<Element> }
  | undefined;

export function approachField(element: Element, isPoint: boolean, number: number): Approach {
  // The frame that a page draws around an input often has the better name, but a point means what lies there.
  const inside = isPoint ? undefined : fieldInside(element);
  const around = fieldAround(element);
  const beside = drawnFor(around ?? element);
  const field = beside ?? around ?? inside ?? element;
  // Many drawings lie under an empty layer that takes the clicks.
  const isCanvas = field.matches('canvas') || (textOf(field) === '' && isDrawnAt(middleOf(field)));
  // A list that is closed opens by a click, and letters may mean anything to it.
  const isClosedList = isDrawnList(field) && field.ariaExpanded === 'false';
  const hasFocus = () => focusedElement() === field && !isClosedList;
  // A point only says which editor is meant: nobody aims at a paragraph to write a new text.
  const part = !isPoint && element !== field && isEditor(element) ? element : undefined;
  latest = { number, field, part, isCanvas, standing: new Set(findAll(FIELDS).filter(isShown)) };
  const isCell = closest(element, each => each.matches(CELLS)) !== null && controlAround(element) === null;
  const kind = { isCanvas, isTextField: isTextField(field), isPart: part !== undefined, isCell };
  if (hasFocus()) return { hasFocus: true, ...kind };
  const { takes, type } = stateOf(field);
  if (takes === 'nothing' && field.matches('input, button, a[href], summary'))
    return { hasFocus: false, refused: type, ...kind };
  // A click would open the browser's picker, and in an editor it could hit a link or a box in the text.
  if (takes === 'setting' || takes === 'sliding' || isEditor(field) || field === (beside ?? inside))
    focus(field);
  return { hasFocus: hasFocus(), ...kind };
}

/**
 * Selects what the approached part of an editor says, or puts the caret behind it. A picture or a box to tick beside the text
 * stays. False when the editor has replaced the part.
 */
export function selectPart(isWhole: boolean): boolean {
  const part = latest?.part;
  const selection = part?.isConnected && getSelection();
  if (!selection) return false;
  const range = new Range();
  range.selectNodeContents(part);
  const said = isWhole ? saidIn(part) : [];
  if (said.length > 0) {
    range.setStartBefore(said[0]!);
    range.setEndAfter(said.at(-1)!);
  }
  const { startContainer, startOffset, endContainer, endOffset } = range;
  selection.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
  if (!isWhole) selection.collapseToEnd();
  return true;
}

/** Nobody can write within a mention or another widget, so it counts as a whole. */
function saidIn(part: Element): Node[] {
  const said: Node[] = [];
  const walker = document.createTreeWalker(part, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    const widget = text.parentElement?.closest('[contenteditable=false]');
    if (text.data.trim() !== '') said.push(widget && part.contains(widget) ? widget : text);
  }
  return said;
}

export const focus = (element: Element): void => (element as HTMLElement).focus();

const isField = (element: Element): boolean =>
  element instanceof HTMLSelectElement || element instanceof HTMLInputElement || isTextField(element);

/** A reference or a point may mean a field's label, or a part of an editor's text. */
function fieldAround(element: Element): Element | null {
  const around = closest(
    element,
    each => isField(each) || (each instanceof HTMLLabelElement && isCaption(each)),
  );
  return around instanceof HTMLLabelElement ? around.control : around;
}

function fieldInside(element: Element): Element | undefined {
  const [field, ...others] = fieldsIn(element);
  const date = field && others.length > 0 ? dateAround(field) : null;
  return others.every(each => date?.contains(each)) ? field : undefined;
}

const fieldsIn = (element: Element): Element[] =>
  [...elementsIn(element.shadowRoot ?? element)].filter(each => isField(each) && isShown(each));

/**
 * What people write in where a page keeps an input or a list of its own beside it: out of sight, though its caption is not, or
 * under what it has drawn for tags and searches.
 */
function drawnFor(own: Element): Element | undefined {
  const isAway = own.matches('input') && isTextField(own) && isBeyondEdge(own);
  const isMeant = isAway
    ? labelsOf(own).some(label => isShown(label) && !isBeyondEdge(label))
    : isDrawnList(own) && own.querySelector('input[readonly]') !== null;
  if (!isMeant) return undefined;
  const places = [own.previousElementSibling, own.nextElementSibling].filter(place => place !== null);
  const fields = places.filter(place => isAway || overlap(place, own)).map(fieldInside);
  return fields.find(field => field !== undefined);
}

const FIELDS = 'input, textarea, select, [contenteditable]';
const isShown = (element: Element): boolean => element.getClientRects().length > 0;

let reported: Element | null = null;
/** The field that the host knows of, whatever has the focus by now. */
export const reportedField = (): Element | undefined => reported ?? undefined;

/** Nothing when only the page as a whole has the focus. */
export function focusedField(): (FieldState & { approach?: number }) | undefined {
  reported = focusedElement();
  const state = reported && stateOf(reported);
  return state ? { ...state, approach: approachTo(reported!, state) } : undefined;
}

/**
 * The approach that brought the focus here. None when the page keeps it where it was, or when something else has taken
 * it: the text must not end up there.
 */
function approachTo(focused: Element, { takes }: FieldState): number | undefined {
  if (!latest) return undefined;
  const { number, field, isCanvas, standing } = latest;
  const isMeant =
    isCanvas ||
    isWithin(focused, field) ||
    isWithin(field, focused) ||
    overlap(focused, field) ||
    drawnListOf(field)?.contains(focused) ||
    isBeside(focused, field);
  // What only looks like a field opens the real one, wherever there is room, or hands its keys to a hidden one.
  const opensOther = !isTextField(field) || (field as HTMLInputElement).readOnly || !findSpot(field).point;
  const isOpened = !focused.matches('iframe, frame') && (takes === 'keys' || !standing.has(focused));
  return isMeant || (opensOther && isOpened) ? number : undefined;
}

const CHARS_COMPARED = 5000;
const SAYS_MORE = /[^\d\s\u200b]/;

/** Whether a code editor, whose hidden text area has the focus, draws other lines than this. Their numbers are none. */
export function isOneOfLines(element: Element): boolean {
  const surface = closest(element, each => reported !== null && isWithin(reported, each));
  if (!surface || surface === element || element.role === 'textbox') return false;
  const [line, all] = [element, surface].map(each => textOf(each, { length: CHARS_COMPARED }));
  return SAYS_MORE.test(all!.replace(line!, ''));
}

/** No other field is as near. */
function isBeside(focused: Element, element: Element): boolean {
  const around = closest(element, each => fieldsIn(each).length > 0);
  return around !== null && focused === fieldInside(around);
}
