// What makes an element a message to people, and what it says.
import { collapse, textOf } from '../elements/names.ts';
import { closest, isBeyondEdge } from '../elements/tree.ts';

export interface Message {
  text: string;
  role: string;
  /** Nothing but a message: the page tells it to screen readers, or calls it one. */
  isMeant: boolean;
  /** That, or something that the page lays over everything else. */
  isAnnounced: boolean;
}

const LONGEST_TEXT = 200;
const MOST_ELEMENTS = 100;
const LIVE = '[role=alert], [role=status], [role=alertdialog], [role=log], [aria-live], output';
/** How pages call their messages where nothing else tells. The whole page only bears a mark that there is one. */
const NAMED = ['toast', 'flash', 'notif', 'snackbar', 'alert']
  .map(name => `[class*=${name} i]:not(html, body)`)
  .join();
const CONTROLS =
  'a, button, input, select, textarea, label, [role=button], [role=link], [role=tab], [role=option], [role^=menuitem]';
const LETTER = /\p{L}/u;

export const isMeantAsMessage = (element: Element): boolean => element.matches(`${LIVE}, ${NAMED}`);

export const messagesIn = (root: ParentNode): Element[] => [...root.querySelectorAll(`${LIVE}, ${NAMED}`)];

/** Nothing for what people cannot see, for whole sections, and for menus and counters. */
export function readMessage(element: Element): Message | undefined {
  // Someone is writing there.
  if ((element as HTMLElement).isContentEditable) return undefined;
  if (element.getElementsByTagName('*').length > MOST_ELEMENTS || !isVisible(element)) return undefined;
  const text = textOf(element, { length: LONGEST_TEXT + 1 });
  if (text.length > LONGEST_TEXT || !LETTER.test(text) || !saysMoreThanControls(element)) return undefined;
  const isMeant = closest(element, isMeantAsMessage) !== null;
  return { text, role: roleOf(element), isMeant, isAnnounced: isMeant || isFloating(element) };
}

/** Whether an element that has changed still says what it said: a dialog only got another line. */
export function goesOn(element: Element, { text, isMeant }: Message): boolean {
  if (!isVisible(element)) return false;
  const now = textOf(element, { length: 5 * LONGEST_TEXT });
  if (isMeant) return now.includes(text);
  const words = text.split(' ');
  return words.filter(word => now.includes(word)).length > words.length / 2;
}

const isFloating = (element: Element): boolean =>
  closest(
    element,
    each => getComputedStyle(each).position === 'fixed' || each.matches(':popover-open, :modal'),
  ) !== null;

function roleOf(element: Element): string {
  const said = element.matches('[role]') ? element : element.querySelector('[role=alert], [role=status]');
  return collapse(said?.getAttribute('role') ?? '').slice(0, 40) || element.localName;
}

/** Texts for screen readers are cut down to a single pixel, or lie beside the page. */
function isVisible(element: Element): boolean {
  if (!element.checkVisibility({ visibilityProperty: true })) return false;
  const { width, height } = element.getBoundingClientRect();
  // The box of its content may show where the element itself has none.
  const isPixel = (width <= 1 || height <= 1) && getComputedStyle(element).overflow !== 'visible';
  return !isPixel && !isBeyondEdge(element);
}

/** A menu that closes is no message, even when it says "Mark as done". */
function saysMoreThanControls(element: Element): boolean {
  const texts = document.createTreeWalker(element.shadowRoot ?? element, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const { data, parentElement } = texts.currentNode as Text;
    const control = parentElement?.closest(CONTROLS);
    if (LETTER.test(data) && !(control && element.contains(control))) return true;
  }
  return false;
}
