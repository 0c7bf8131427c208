// Gray boxes over what no picture may show. Nothing in the page moves, and no more than an attribute of fields is added to it.
import { shadowTrees } from '../domObserver.ts';

const TEXT = 'zorvanta-covered';
const FIELD = 'data-zorvanta-covered';
const STYLE = `
  ::highlight(${TEXT}) { background-color: gray; color: gray; -webkit-text-fill-color: gray; text-shadow: none; }
  [${FIELD}=''], [${FIELD}='']::selection { background: gray !important; color: gray !important; -webkit-text-fill-color: gray !important; text-shadow: none !important; }
  [${FIELD}] { transition: none !important; }`;

/** The field has its own colours again, and does not fade into them while its picture is taken. */
const OVER = 'over';

const HIGHEST = 2 ** 31 - 1;

const UNSEEN = ['script', 'style', 'noscript', 'template', 'textarea'];
const FIELDS = 'textarea, select, input:not([type=password], [type=hidden])';

export interface ShownTexts {
  /** Whatever stands in one line, without a break. */
  text: string;
  fields: string[];
}

/** From here to there in the text. */
export type Place = [start: number, end: number];

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

let pieces: { node: Text; start: number }[] = [];
let fields: Field[] = [];
let covered: Range[] = [];
const coveredFields = new Map<Field, string>();
let sheet: CSSStyleSheet | undefined;

/** What the document says at this moment, so that the host can tell what to cover. No page gets to know what it looks for. */
export function shownTexts(): ShownTexts {
  const roots = [document, ...shadowTrees()];
  pieces = [];
  let text = '';
  let block: Element | null = null;
  for (const root of roots) {
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      const node = walker.currentNode as Text;
      if (!node.parentElement || UNSEEN.includes(node.parentElement.localName)) continue;
      const around = blockOf(node.parentElement);
      if (around !== block) text += '\n';
      block = around;
      pieces.push({ node, start: text.length });
      text += node.data.replace(/\s/g, ' ');
    }
  }
  fields = roots
    .flatMap(root => [...root.querySelectorAll<Field>(FIELDS)])
    // Where the agent has typed a secret, pictures show anyway that there is one, and not which.
    .filter(field => field.style.color !== 'transparent');
  return { text, fields: fields.map(textIn) };
}

/** Covers these places of the texts told last, and these fields, and nothing else. Tells whether that changes any picture. */
export function coverTexts(places: Place[], inFields: number[]): boolean {
  const before = covered.filter(range => !range.collapsed);
  covered = places.map(rangeOf);
  const isAsBefore =
    before.length === covered.length && before.every((range, index) => isSame(range, covered[index]!));
  const boxes = new Highlight(...covered);
  // Pages mark what somebody searches for in the same way.
  boxes.priority = HIGHEST;
  CSS.highlights.set(TEXT, boxes);
  const isPlain = addStyle();

  const hidden = inFields.map(index => fields[index]!);
  const bare = hidden.filter(field => !coveredFields.has(field));
  const isUncovered = uncoverFields(field => !hidden.includes(field));
  for (const field of bare) {
    coveredFields.set(field, textIn(field));
    field.setAttribute(FIELD, '');
  }
  [pieces, fields] = [[], []];
  const isBare = bare.length > 0 || (isPlain && places.length + hidden.length > 0);
  return !isAsBefore || isBare || isUncovered;
}

/** Tells whether it was missing anywhere: pages may put their own in its place. */
function addStyle(): boolean {
  if (!sheet) {
    sheet = new CSSStyleSheet();
    sheet.replaceSync(STYLE);
  }
  const plain = [document, ...shadowTrees()].filter(root => !root.adoptedStyleSheets.includes(sheet!));
  for (const root of plain) root.adoptedStyleSheets.push(sheet);
  return plain.length > 0;
}

/** Texts that change lose their boxes by themselves, while fields that hold something else by now keep them. */
export function uncoverFields(isOver = (field: Field, text: string) => textIn(field) !== text): boolean {
  const over = [...coveredFields].filter(([field, text]) => isOver(field, text));
  for (const [field] of over) {
    coveredFields.delete(field);
    field.setAttribute(FIELD, OVER);
    getComputedStyle(field).getPropertyValue('color'); // Whatever is asked for counts from now on.
    field.removeAttribute(FIELD);
  }
  return over.length > 0;
}

export const coversTexts = (): boolean =>
  coveredFields.size > 0 || covered.some(({ collapsed }) => !collapsed);

function textIn(field: Field): string {
  if (!(field instanceof HTMLSelectElement)) return field.value || field.placeholder;
  return [...field.selectedOptions].map(({ text }) => text).join('\n');
}

function blockOf(element: Element): Element {
  const { parentElement } = element;
  return parentElement && getComputedStyle(element).display === 'inline' ? blockOf(parentElement) : element;
}

function rangeOf([start, end]: Place): Range {
  const range = new Range();
  const at = (offset: number): [Text, number] => {
    const { node, start: first } = pieces.findLast(each => each.start <= offset)!;
    return [node, Math.min(offset - first, node.length)];
  };
  const [last, behind] = at(end - 1);
  range.setStart(...at(start));
  range.setEnd(last, Math.min(behind + 1, last.length));
  return range;
}

const isSame = (one: Range, other: Range): boolean =>
  one.startContainer === other.startContainer &&
  one.startOffset === other.startOffset &&
  one.endContainer === other.endContainer &&
  one.endOffset === other.endOffset;
