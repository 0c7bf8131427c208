// Keys go wherever the focus is, and any frame or widget may take it at any moment. So while a text is written, no part of
// a page learns of a key that was meant for another one.
import { now } from '../changes/time.ts';
import { callIt } from '../clicking/describeClick.ts';
import { collapse, isTextField, textOf } from '../elements/names.ts';
import { closest, elementAt, isWithin } from '../elements/tree.ts';
import { type FieldState, focusedElement, isEditor, isSecret, stateOf } from './fieldState.ts';
import { reportedField } from './focusing.ts';

const KEY_EVENTS = ['keydown', 'keypress', 'keyup', 'beforeinput'];

/** Should the host never come back, then later keys are none of this guard's business. */
const LONGEST_MS = 40_000;

/** How a text arrives. */
export interface KeyReport {
  /** The field as it is now, or the one that has taken its place. */
  field?: FieldState;
  /** What had the focus instead. The keys were kept from it. */
  strayedTo?: string;
}

let guard: KeyGuard | undefined;

const judge = (event: Event): void => guard?.judge(event);

/** Has no effect for listeners that are there already, and they keep their place before those of the page. */
function listen(): void {
  for (const type of KEY_EVENTS) addEventListener(type, judge, { capture: true });
}
listen();

class KeyGuard {
  strayedTo: string | undefined;
  /** Nothing when the text is for another document. */
  field: Element | undefined;
  /** Drawings and cells open fields of their own, wherever they like, and dates go on to their next part. */
  private readonly isSurface: boolean;
  private readonly end = now() + LONGEST_MS;
  readonly place: DOMRect | undefined;

  constructor(field: Element | undefined) {
    this.field = field;
    this.place = field?.getBoundingClientRect();
    this.isSurface = field !== undefined && /keys|counting/.test(stateOf(field).takes);
  }

  judge(event: Event): void {
    if (!event.isTrusted || event.timeStamp > this.end) return;
    // The document itself knows the text anyway, and Enter is for whatever has opened meanwhile.
    const isHarmless = event.type === 'keyup' || (event as KeyboardEvent).key === 'Enter';
    if (this.field && isHarmless) return;
    const [target] = event.composedPath();
    if (target instanceof Element && this.accepts(target)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  /** Whether a key may go to this element. */
  accepts(target: Element): boolean {
    const { field } = this;
    if (target === field) return true;
    if (field && (this.isSurface || takesOver(field, target))) {
      this.field = target;
      return true;
    }
    // While a page puts a new field into the place of the old one, nothing has the focus, or all that is around it.
    const isAround = field ? isWithin(field, target) : target === document.body;
    if (!isAround) this.strayedTo ??= callIt(target);
    return false;
  }
}

/** Whether the page itself passes the text on from one field to the other. */
function takesOver(from: Element, to: Element): boolean {
  // Editors begin a new block with every line.
  if (isWithin(to, from) || (isEditor(from) && isEditor(to))) return true;
  if (from.getClientRects().length === 0) return isSecret(from) ? isSecret(to) : isTextField(to);
  return from instanceof HTMLInputElement && to instanceof HTMLInputElement && areOfOneCode(from, to);
}

const LARGEST_BOX = 80;

/** Codes and numbers are spread over boxes that pass the focus on. */
function areOfOneCode(from: HTMLInputElement, to: HTMLInputElement): boolean {
  const isFull = from.maxLength > 0 && from.value.length >= from.maxLength;
  const isNextPart = isFull && to.maxLength > 0 && to.maxLength <= 8;
  return isNextPart || (from.offsetWidth === to.offsetWidth && to.offsetWidth <= LARGEST_BOX);
}

/** The text goes into the field that the host has asked about last. */
export function guardKeys(isForThisDocument: boolean): void {
  // A page that writes itself anew loses all its listeners.
  listen();
  guard = new KeyGuard(isForThisDocument ? reportedField() : undefined);
}

/** Whether the next key would arrive. */
export function holdsFocus(): boolean {
  const focused = focusedElement();
  return focused !== null && guard?.accepts(focused) === true;
}

export const writtenField = (): Element | null => guard?.field ?? focusedElement();

export function reportKeys(): KeyReport {
  const { field, strayedTo } = guard ?? {};
  const current = field?.isConnected ? field : field && focusedElement();
  return { field: current ? stateOf(current) : undefined, strayedTo };
}

const FRAME_WIDTH = 24;

/**
 * What stands where the text was written, once the page has had its say: the suggestion that it took, perhaps in a
 * frame around the field or in a cell without one. Empty when the page has gone on to something else.
 */
export function textLeft(typed: string): string {
  const { field } = guard ?? {};
  // A chat moves its field further down with each message.
  const place = field?.checkVisibility() ? field.getBoundingClientRect() : guard?.place;
  if (!field || !place) return '';
  const value = field.isConnected ? stateOf(field).value : '';
  // What stands around a field that was emptied has not come from it.
  if (value.trim() !== '' || typed === '') return value;
  const middle = { x: place.x + place.width / 2, y: place.y + place.height / 2 };
  const hit = elementAt(middle);
  const holder = hit && closest(hit, each => textOf(each) !== '');
  if (!holder || holder.getBoundingClientRect().height > place.height + FRAME_WIDTH) return '';
  const words = collapse(typed).toLowerCase();
  const tells = (each: Element) => textOf(each).toLowerCase().includes(words);
  let teller = holder;
  for (let part: Element | undefined = holder; part; part = [...part.children].find(tells)) teller = part;
  const { top, bottom } = teller.getBoundingClientRect();
  return tells(holder) && top <= middle.y && middle.y <= bottom ? textOf(holder) : '';
}

export function endKeyGuard(): void {
  guard = undefined;
}
