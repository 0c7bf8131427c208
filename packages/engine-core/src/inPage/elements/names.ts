// What elements are called. Nothing here reads the value of a field, except the caption of a button.
import { childrenOf, closest, parentOf } from './tree.ts';

const SILENT =
  'script, style, template, noscript, select, textarea, [contenteditable]:not([contenteditable=false])';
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
  /** And behind this one. */
  since?: Element;
  /** Read it as the caption of this field: without what is in it, and what only shows while somebody uses it. */
  captionOf?: Element;
}

const TELLS = '[aria-live], [role=log], [role=status], [role=alert]';
/** What stands there is no caption of something outside. */
const OF_ITSELF = `${TELLS}, nav, li, [role=listitem], table, [role=table], [role=grid], [role=treegrid]`;
const HAS_CHOICES = ':has([role=option], [role=listbox], [role=menu], [role=grid])';

/** What other parts of the page say, what a list says of itself, its open entries, and the chosen one, which many lay over a field of their own. */
function isPartOf(field: Element, node: Element): boolean {
  if (node.contains(field)) return false;
  if (node.matches(OF_ITSELF) || isOpenList(node)) return true;
  return field.role === 'combobox' && node.childElementCount === 0 && overlap(node, field);
}

/** Few parts of a page float, and to search all that a part holds takes long. */
const isOpenList = (node: Element): boolean =>
  /absolute|fixed/.test(getComputedStyle(node).position) && node.matches(HAS_CHOICES);

export function overlap(one: Element, other: Element): boolean {
  const [a, b] = [one.getBoundingClientRect(), other.getBoundingClientRect()];
  return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

/** The text that shows in an element, with blanks where its boxes end. */
export function textOf(
  element: Element,
  { length = 200, spoken = false, until, since, captionOf }: TextOptions = {},
): string {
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
    if (node === since) text = '';
    if (hasEnded || (text.length > length * 2 && !since)) return;
    if (node instanceof Text) add(node.data);
    if (!(node instanceof Element) || node.matches(SILENT) || (spoken && node.ariaHidden === 'true')) return;
    if (captionOf && isPartOf(captionOf, node)) return;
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
  element.id || element.closest('label') ? ownLabels(element).filter(isCaption) : [];

const allLabels = (element: Element): HTMLLabelElement[] => [...((element as HTMLInputElement).labels ?? [])];

/**
 * The form in a dialog often uses the ids of the one behind it once more. For the browser all labels are then of the first
 * field, but people see beside which field each of them stands.
 */
function ownLabels(element: Element): HTMLLabelElement[] {
  const root = element.getRootNode() as ParentNode;
  const alike = element.id ? [...root.querySelectorAll(`#${CSS.escape(element.id)}`)] : [];
  if (alike.length < 2) return allLabels(element);
  const isBeside = (label: Element): boolean => {
    const around = closest(label, each => alike.some(field => each.contains(field)));
    const near = alike.filter(field => around?.contains(field));
    const isBehind = (field: Element) =>
      label.compareDocumentPosition(field) & Node.DOCUMENT_POSITION_FOLLOWING;
    return (near.find(isBehind) ?? near[0]) === element;
  };
  return alike.flatMap(allLabels).filter(isBeside);
}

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

export const CELLS = 'td, [role=cell], [role=gridcell]';
const FIELDS =
  'input:not([type=hidden], [type=submit], [type=button], [type=reset], [type=image]), textarea, select, [contenteditable]';

const SEARCHES = 'input[type=search], [role=searchbox]';
const NOT_OF_SEARCH = 'h1, h2, h3, h4, h5, h6, [role=heading], a';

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
  let start = field;
  // Dialogs keep a field of each kind, and show the one that they need. Texts in an editor have boxes and widgets of their own.
  const isOther = (each: Element): boolean =>
    !field.contains(each) &&
    each.checkVisibility({ visibilityProperty: true }) &&
    !closest(each, layer => isOpenList(layer) && !layer.contains(field));
  closest(field, around => {
    // In a grid, the other cells of the row hold other data.
    if (around === document.body || around.matches('[role=row]')) return true;
    const others = [...around.querySelectorAll(FIELDS)].filter(isOther);
    if (others.length > 0) {
      caption = captionAmong(field, around, others);
      // A number and its unit have their words before both.
      return caption !== '' || textOf(around, { length: 1, captionOf: field }) !== '';
    }
    if (around === field) return false;
    if (!(field instanceof HTMLInputElement)) start = barBefore(start, around) ?? start;
    const limits = { length: LONGEST_CAPTION + 1, captionOf: field };
    // The search of a site often stands below its title, beside its links, and above what it has found.
    const isSearch = field.matches(SEARCHES);
    if (isSearch && around.querySelector(NOT_OF_SEARCH)) return true;
    const before = textOf(around, { ...limits, until: start });
    const all = start === field && !isSearch ? textOf(around, limits) || (namesOf(around)[0] ?? '') : before;
    // Whoever opens the first cell of a row has other data behind it.
    if (!LETTERS.test(before) && around.matches('table:has(th) tr')) caption = headingOfColumn(field);
    if (caption) return true;
    unit ||= all;
    caption = LETTERS.test(before) ? before : UNIT.test(all) ? '' : all;
    return caption !== '';
  });
  caption ||= unit;
  // Half a page says nothing about the only field in it.
  return caption.length > LONGEST_CAPTION ? '' : caption;
}

const MOST_IN_A_ROW = 12;

/**
 * Where several fields share a part of the page, each has its own words before it, or the heading of its column above it.
 * Otherwise nobody can tell whose they are.
 */
function captionAmong(field: Element, around: Element, others: Element[]): string {
  const heading = headingOfColumn(field);
  if (heading || others.length > MOST_IN_A_ROW) return heading;
  const isBefore = (one: Element, other: Element) =>
    one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1;
  const fields = [...others, field].sort(isBefore);
  const captions = fields.map((until, index) =>
    textOf(around, { length: LONGEST_CAPTION + 1, captionOf: until, since: fields[index - 1], until }),
  );
  return captions.every(tellsName) ? captions[fields.indexOf(field)]! : captionAbove(field, around);
}

const MOST_PARTS = 100;
const ABOVE_PX = 30;
const ALIGNED_PX = 5;

/** A row of captions may stand over the row of their fields. What has been written into the field above is none. */
function captionAbove(field: Element, around: Element): string {
  const parts = [...around.getElementsByTagName('*')];
  const { left, top } = field.getBoundingClientRect();
  const isAbove = (part: Element): boolean => {
    const box = part.getBoundingClientRect();
    const distance = top - box.bottom;
    return distance >= -1 && distance < ABOVE_PX && Math.abs(box.left - left) < ALIGNED_PX;
  };
  const isOther = (part: Element) =>
    closest(part, each => each.matches(SILENT) || isPartOf(field, each)) !== null;
  const above =
    parts.length > MOST_PARTS
      ? undefined
      : parts.findLast(part => isAbove(part) && !isOther(part) && textOf(part));
  return above ? textOf(above, { length: LONGEST_CAPTION }) : '';
}

function headingOfColumn(field: Element): string {
  const cell = field.closest('td');
  const row = cell?.closest('tr');
  const first = row?.closest('table')?.rows[0];
  const isAbove = first && first.cells.length === row?.cells.length && !first.querySelector(FIELDS);
  return isAbove ? textOf(first.cells[cell!.cellIndex]!, { length: LONGEST_CAPTION }) : '';
}

const FEWEST_IN_BAR = 8;

/** The buttons and menus of an editor stand between it and its caption. */
function barBefore(start: Element, around: Element): Element | undefined {
  const children = [...around.children];
  const before = children.slice(
    0,
    children.findIndex(each => each.contains(start)),
  );
  const isBar = (each: Element) => each.querySelectorAll('*').length >= FEWEST_IN_BAR;
  const nearest = before.findLast(each => isBar(each) || textOf(each) !== '');
  return nearest && isBar(nearest) ? nearest : undefined;
}

/** And not only signs, such as "×" or "…". */
export const hasWords = (text: string): boolean => /[\p{L}\p{N}]/u.test(text);

/** Some fields only have an example in them, such as "0.00". */
export const tellsName = (name: string): boolean => LETTERS.test(name);

/** What people call a field. */
export const fieldNameOf = (field: Element): string =>
  namesOf(field).find(tellsName) ?? (captionBeside(field) || (namesOf(field)[0] ?? ''));
