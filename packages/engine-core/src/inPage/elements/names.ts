// What elements are called. Nothing here reads the value of a field, except the caption of a button.
import { childrenOf, closest, parentOf } from './tree.ts';

const SILENT =
  'script, style, template, noscript, select, textarea, [contenteditable=""], [contenteditable=true]';
const CAPTIONED_INPUTS = 'input[type=submit], input[type=button], input[type=reset]';

export const collapse = (text: string): string => text.replace(/\s+/g, ' ').trim();

const LETTER = /[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{N}]/u;

/** Where whole words begin, or -1: "log" is no part of "catalog". */
export function placeOfWords(whole: string, part: string): number {
  if (!part) return -1;
  const isInside = (one = '', other = '') => LETTER.test(one) && LETTER.test(other);
  for (let at = whole.indexOf(part); at >= 0; at = whole.indexOf(part, at + 1)) {
    const end = at + part.length;
    if (!isInside(whole[at - 1], part[0]) && !isInside(part.at(-1), whole[end])) return at;
  }
  return -1;
}

interface TextOptions {
  /** Enough characters for the caller; what follows is not read. */
  length?: number;
  /** Read it as an accessibility name: pictures by their text, decoration left out. */
  spoken?: boolean;
  /** Only what stands before this element. */
  until?: Element;
}

/** The text that shows in an element, with blanks where its boxes end. */
export function textOf(element: Element, { length = 200, spoken = false, until }: TextOptions = {}): string {
  if (element.matches(CAPTIONED_INPUTS))
    return collapse((element as HTMLInputElement).value).slice(0, length);
  let text = '';
  // Templates are full of white space, which must not use up the length.
  const add = (part: string): void => {
    const words = part.replace(/\s+/g, ' ');
    text += text.endsWith(' ') ? words.trimStart() : words;
  };
  let hasEnded = false;
  const read = (node: Node): void => {
    hasEnded ||= node === until;
    if (hasEnded || text.length > length * 2) return;
    if (node instanceof Text) add(node.data);
    if (!(node instanceof Element) || node.matches(SILENT) || (spoken && node.ariaHidden === 'true')) return;
    const { display, visibility } = getComputedStyle(node);
    if (display === 'none' || visibility !== 'visible') return;
    const border = display.startsWith('inline') && !(node instanceof HTMLBRElement) ? '' : ' ';
    add(border);
    if (spoken && node instanceof HTMLImageElement) add(node.alt);
    childrenOf(node).forEach(read);
    add(border);
  };
  childrenOf(element).forEach(read);
  return collapse(text).slice(0, length).trim();
}

const MOST_CAPTIONED = 3;

/** Some pages put a whole dialog into a label, which then says nothing about the first control in it. */
export const isCaption = (label: HTMLLabelElement): boolean =>
  label.querySelectorAll('input:not([type=hidden]), textarea, select, button').length <= MOST_CAPTIONED;

/** The browser searches the whole page for them, so it is only asked where there can be any. */
export const labelsOf = (element: Element): HTMLLabelElement[] =>
  element.id || element.closest('label')
    ? [...((element as HTMLInputElement).labels ?? [])].filter(isCaption)
    : [];

function referencedText(element: Element): string {
  const ids = element.getAttribute('aria-labelledby')?.split(/\s+/).filter(Boolean) ?? [];
  const root = element.getRootNode() as Document | ShadowRoot;
  const named = ids.map(id => root.getElementById(id)).filter(each => each !== null);
  return named.map(each => each.ariaLabel || textOf(each, { spoken: true })).join(' ');
}

/** All the names that a page gives an element apart from its text, the most telling first. */
export function namesOf(element: Element): string[] {
  const labels = labelsOf(element).map(label => textOf(label, { spoken: true }));
  const picture = element instanceof HTMLInputElement && element.type === 'image' ? element.alt : '';
  return [
    element.ariaLabel,
    element.getAttribute('title'),
    referencedText(element),
    labels.join(' '),
    picture,
    element.getAttribute('placeholder'),
  ]
    .map(name => collapse(name ?? ''))
    .filter(Boolean);
}

/** What stands in a field is its value, never its name. An icon in a button may bear the button's name. */
export function accessibleNameOf(element: Element): string {
  const [name] = namesOf(element);
  if (name !== undefined || isTextField(element)) return name ?? '';
  const part = element.querySelector('[aria-label], [title]');
  return textOf(element, { spoken: true }) || ((part && namesOf(part)[0]) ?? '');
}

const NO_TEXT = [
  'button',
  'submit',
  'reset',
  'image',
  'checkbox',
  'radio',
  'file',
  'range',
  'color',
  'hidden',
];

/** Whether people write text into it. Of an editable region only the outermost element is the field. */
export function isTextField(element: Element): boolean {
  if (element instanceof HTMLInputElement) return !NO_TEXT.includes(element.type);
  if (element instanceof HTMLTextAreaElement) return true;
  const isEditable = (each: Element | null) => each instanceof HTMLElement && each.isContentEditable;
  return isEditable(element) && !isEditable(parentOf(element));
}

const FIELDS = 'input:not([type=hidden]), textarea, select, [contenteditable]';

const LONGEST_CAPTION = 80;
const LETTERS = /\p{L}/u;
/** "kg", "EUR" or "%" behind a field. */
const UNIT = /^\P{L}*(?:\p{L}\P{L}*){0,3}$/u;

/**
 * What a page says of a field without tying it to it: the text or the name of the smallest part around it that has one,
 * and no other field. Units do not count unless there is nothing else.
 */
export function captionBeside(field: Element): string {
  let caption = '';
  let unit = '';
  // Dialogs keep a field of each kind, and show the one that they need.
  const isOther = (each: Element): boolean =>
    each !== field && each.checkVisibility({ visibilityProperty: true });
  closest(field, around => {
    if (around === document.body || [...around.querySelectorAll(FIELDS)].some(isOther)) return true;
    if (around === field) return false;
    const length = LONGEST_CAPTION + 1;
    const before = textOf(around, { length, until: field });
    const all = textOf(around, { length }) || (namesOf(around)[0] ?? '');
    unit ||= all;
    caption = LETTERS.test(before) ? before : UNIT.test(all) ? '' : all;
    return caption !== '';
  });
  caption ||= unit;
  // Half a page says nothing about the only field in it.
  return caption.length > LONGEST_CAPTION ? '' : caption;
}

/** Some fields only have an example in them, such as "0.00". */
export const tellsName = (name: string): boolean => LETTERS.test(name);

/** What people call a field. */
export const fieldNameOf = (field: Element): string =>
  namesOf(field).find(tellsName) ?? (captionBeside(field) || (namesOf(field)[0] ?? ''));
