import { onDocumentChange } from '../domObserver.ts';
import { accessibleNameOf, collapse, fieldNameOf, isTextField, textOf } from '../elements/names.ts';
import { closest, isBeyondEdge, type Point, parentOf } from '../elements/tree.ts';
import { dateAround, isSegment, nameOfDate } from './dateParts.ts';

/** What a field is and holds, as far as writing into it is concerned. */
export interface FieldState {
  /**
   * How a text gets into it: "typing" into what shows the text itself, "keys" into what only listens to the keyboard
   * (a drawn surface, the hidden text area of an editor, a cell that opens its field at the first key), "setting"
   * where the browser has a picker of its own, "counting" into the parts of a date, "sliding" into a slider that the page
   * has drawn, and "nothing" for all else.
   */
  takes: 'typing' | 'keys' | 'setting' | 'counting' | 'sliding' | 'nothing';
  /** The type of an input, else "select", "textarea", "contenteditable" or the tag. */
  type: string;
  name: string;
  value: string;
  /** The value must not leave the service. */
  secret: boolean;
  disabled: boolean;
  readOnly: boolean;
  singleLine: boolean;
  /** It takes no more characters. */
  isFull: boolean;
  /** A list of suggestions belongs to it. */
  suggests: boolean;
  /** One of several boxes for one character each. */
  singleCharacter: boolean;
  /** A hidden text area that catches the keys for a drawing. */
  servesCanvas: boolean;
  /** Selecting everything means its text, and not all cells or shapes of a surface. */
  selectsOwnText: boolean;
  /** Where the field's form goes, by any of its buttons. */
  sendsTo?: string[];
  /** Selects only. */
  options?: string[];
  /** What the browser itself offers below the field for the text in it. It is in no picture. */
  proposals: string[];
}

/** What the next key goes to. Every frame remembers an active element, but only one of them has the focus. */
export function focusedElement(): Element | null {
  if (window !== window.top && !document.hasFocus()) return null;
  let element = document.activeElement;
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
  const isWholePage = element === document.body || element === document.documentElement;
  return isWholePage && !isEditor(element) ? null : element;
}

/** Inputs that the browser fills through a picker or a handle. Keys would depend on the language and the place. */
const SET_TYPES = ['date', 'time', 'datetime-local', 'month', 'week', 'color', 'range'];
const KEY_TAKERS = [
  'textbox',
  'searchbox',
  'combobox',
  'spinbutton',
  'gridcell',
  'grid',
  'treegrid',
  'application',
]
  .map(role => `[role=${role}]`)
  .concat('canvas')
  .join();

export function stateOf(element: Element): FieldState {
  const field = element as HTMLInputElement;
  const type = typeOf(element);
  const takes = waysIn(element, type);
  const isInput = element instanceof HTMLInputElement;
  const value = contentOf(element);
  const places = [middleOf(element), { x: innerWidth / 2, y: innerHeight / 2 }];
  const servesCanvas = takes === 'keys' && isTextField(element) && places.some(isDrawnAt);
  return {
    takes,
    type,
    // What surrounds a hidden text area or a cell is other text, and no caption.
    name: nameOf(element, takes).slice(0, 200),
    value,
    secret: isSecret(element),
    disabled: element.matches(':disabled'),
    readOnly: field.readOnly === true,
    singleLine: isInput,
    isFull: isInput && element.maxLength >= 0 && value.length >= element.maxLength,
    suggests: element.matches('[role=combobox], [aria-autocomplete], [aria-haspopup=listbox], [list]'),
    singleCharacter: isInput && field.maxLength === 1,
    servesCanvas,
    // While a text in a drawing is edited, it also stands in the hidden text area.
    selectsOwnText: servesCanvas
      ? value.trim() !== ''
      : (isTextField(element) || element.matches('[role=textbox]')) &&
        !isSegment(element) &&
        !(takes === 'keys' && servesCells(element)),
    proposals: isInput && value !== '' && element.list ? proposalsFor(value, element.list) : [],
    ...(field.form && { sendsTo: targetsOf(field.form) }),
    ...(element instanceof HTMLSelectElement && { options: [...element.options].map(optionText) }),
  };
}

function nameOf(element: Element, takes: FieldState['takes']): string {
  const whole = takes === 'counting' && nameOfDate(element);
  return whole || (takes === 'keys' ? accessibleNameOf(element) : fieldNameOf(element));
}

const MOST_PROPOSALS = 20;

const proposalsFor = (value: string, { options }: HTMLDataListElement): string[] =>
  [...options]
    .filter(option => !option.disabled && option.value !== value)
    .filter(option => `${option.value} ${option.label}`.toLowerCase().includes(value.toLowerCase()))
    .slice(0, MOST_PROPOSALS)
    .map(option => option.value);

/** Also of a form whose page has given a field the name "action". */
function targetsOf(form: HTMLFormElement): string[] {
  const actions = [form, ...form.querySelectorAll('[formaction]')].map(
    element => element.getAttribute('action') ?? element.getAttribute('formaction') ?? '',
  );
  return actions.flatMap(action => URL.parse(action, document.baseURI)?.href ?? []);
}

export const optionText = (option: HTMLOptionElement): string => collapse(option.label || option.text);

export function isEditor(element: Element | null): boolean {
  return element instanceof HTMLElement && (element.isContentEditable || document.designMode === 'on');
}

const isDrawnSlider = (element: Element): boolean =>
  element.matches('[role=slider]') && !(element instanceof HTMLInputElement);

export const isDrawnList = (element: Element): boolean =>
  element.matches('[role=combobox]') && !isTextField(element);

function typeOf(element: Element): string {
  if (element instanceof HTMLInputElement) return element.type;
  if (isDrawnSlider(element)) return 'slider';
  return isEditor(element) ? 'contenteditable' : element.localName;
}

function waysIn(element: Element, type: string): FieldState['takes'] {
  if (element instanceof HTMLSelectElement || SET_TYPES.includes(type)) return 'setting';
  if (isDrawnSlider(element)) return 'sliding';
  if (dateAround(element)) return 'counting';
  if (isEditor(element) || isTextField(element))
    return isHiddenEditor(element) || isSegment(element) ? 'keys' : 'typing';
  return element.matches(KEY_TAKERS) || (element as { editContext?: unknown }).editContext
    ? 'keys'
    : 'nothing';
}

/** Editors that draw their text themselves catch the keys in a text area that nobody sees. */
export function isHiddenEditor(element: Element): boolean {
  if (element instanceof HTMLInputElement) return false;
  if (getComputedStyle(element).opacity === '0' || isBeyondEdge(element)) return true;
  const isTiny = (box: Element) => box.clientHeight < 4 || box.clientWidth < 4;
  const clips = (box: Element) => getComputedStyle(box).overflow !== 'visible';
  const around = element.parentElement;
  return (
    element instanceof HTMLTextAreaElement &&
    (isTiny(element) || (!!around && clips(around) && isTiny(around)))
  );
}

/** A spreadsheet has one hidden field for all its cells, and a code editor has one of its own. */
function servesCells(element: Element): boolean {
  const surface = closest(parentOf(element) ?? element, each => textOf(each, { length: 1 }) !== '');
  return surface?.querySelector('table, [role=grid], [role=treegrid]') != null;
}

export function middleOf(element: Element): Point {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: left + width / 2, y: top + height / 2 };
}

export const isDrawnAt = ({ x, y }: Point): boolean =>
  document.elementsFromPoint(x, y).some(element => element instanceof HTMLCanvasElement);

export function contentOf(element: Element): string {
  if (element instanceof HTMLSelectElement) return [...element.selectedOptions].map(optionText).join(', ');
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) return element.value;
  if (isDrawnSlider(element)) return element.ariaValueNow ?? '';
  if (isDrawnList(element)) return textOf(element);
  // biome-ignore lint/performance/useDomNodeTextContent: only this one knows where an editor breaks its lines
  return isEditor(element) ? (element as HTMLElement).innerText : '';
}

/** A field stays secret when the page lets people look at what they typed. */
const secretFields = new WeakSet<Node>();
onDocumentChange(records => {
  for (const { target, attributeName, oldValue } of records)
    if (attributeName === 'type' && oldValue === 'password') secretFields.add(target);
});

/** "new-password" says nothing of a readable field: many a search has it, so that browsers suggest nothing there. */
export function isSecret(element: Element): boolean {
  const looksSecret =
    (element as HTMLInputElement).type === 'password' ||
    /\bcurrent-password\b/.test(element.getAttribute('autocomplete') ?? '') ||
    !['none', '', undefined].includes(getComputedStyle(element).getPropertyValue('-webkit-text-security'));
  if (looksSecret) secretFields.add(element);
  return secretFields.has(element);
}
