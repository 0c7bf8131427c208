import { isTextField, textOf } from '../elements/names.ts';
import { closest, elementsIn } from '../elements/tree.ts';
import { focusedElement, isDrawnAt, isEditor, middleOf, stateOf } from './fieldState.ts';

/** How far a field is before anything is typed into it. */
export interface Approach {
  /** Otherwise a click has to bring it: that is what people do, and some fields come to life only by it. */
  hasFocus: boolean;
  /** What is there takes no text and was left alone. */
  refused?: string;
  /** A drawn surface takes keys without ever having the focus. */
  isCanvas: boolean;
}

export function approachField(element: Element, isPoint: boolean): Approach {
  // The frame that a page draws around an input often has the better name, but a point means what lies there.
  const inside = isPoint ? undefined : fieldInside(element);
  const field = fieldAround(element) ?? inside ?? element;
  // Many drawings lie under an empty layer that takes the clicks.
  const isCanvas = field.matches('canvas') || (textOf(field) === '' && isDrawnAt(middleOf(field)));
  const hasFocus = () => focusedElement() === field;
  if (hasFocus()) return { hasFocus: true, isCanvas };
  const { takes, type } = stateOf(field);
  if (takes === 'nothing' && field.matches('input, button, a[href], summary'))
    return { hasFocus: false, refused: type, isCanvas };
  // A click would open the browser's picker, and in an editor it could hit a link or a box in the text.
  if (takes === 'setting' || isEditor(field) || field === inside) focus(field);
  return { hasFocus: hasFocus(), isCanvas };
}

export const focus = (element: Element): void => (element as HTMLElement).focus();

const isField = (element: Element): boolean =>
  element instanceof HTMLSelectElement || element instanceof HTMLInputElement || isTextField(element);

/** A reference or a point may mean a field's label, or a part of an editor's text. */
function fieldAround(element: Element): Element | null {
  const around = closest(element, each => isField(each) || each instanceof HTMLLabelElement);
  return around instanceof HTMLLabelElement ? around.control : around;
}

function fieldInside(element: Element): Element | undefined {
  const [field, another] = fieldsIn(element);
  return another ? undefined : field;
}

const fieldsIn = (element: Element): Element[] =>
  [...elementsIn(element.shadowRoot ?? element)].filter(
    each => isField(each) && each.getClientRects().length > 0,
  );

/** Whether the focused field belongs to the element: no other is as near. */
export function isBesideFocus(element: Element): boolean {
  const around = closest(element, each => fieldsIn(each).length > 0);
  return around !== null && focusedElement() === fieldInside(around);
}
