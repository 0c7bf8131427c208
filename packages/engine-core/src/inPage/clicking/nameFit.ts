// How well what people call a control fits the names and texts that the page gives it.
import { controlAround, isControl, showsHand } from '../elements/controls.ts';
import {
  CELLS,
  captionBeside,
  collapse,
  isTextField,
  namesOf,
  placeOfWords,
  textOf,
} from '../elements/names.ts';
import { contentOf, isHiddenEditor, isSecret } from '../fields/fieldState.ts';

/** Reasons to take a control for the one that is meant. The first that any control satisfies decides. */
export const FIT = {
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
  besidePartly: 10,
  /** What stands in a field, a cell or a part of an editor, for those who want to write something else there. */
  content: 11,
};
/** A label in the forms in which names are compared with it. */
export class Wanted {
  readonly text: string;
  readonly loose: string;
  readonly squeezed: string;

  constructor(label: string) {
    this.text = collapse(label);
    this.loose = loosen(label);
    this.squeezed = squeeze(label);
  }
}

export function fitOfControl(element: Element, wanted: Wanted): number | undefined {
  if (!isControl(element)) return fitOfCaption(element, wanted);
  const names = namesOf(element);
  if (isBeforeChosen(wanted, names[0], element)) return FIT.counted;
  if (names.length === 0 && element.matches(BOXES)) return fitOfNames([captionOfBox(element)], wanted);
  if (!mayShow(element, wanted)) return fitOfNames(names, wanted);
  const fit = fitOfNames(names.length > 0 ? names : [textOf(element, { spoken: true })], wanted);
  if (fit !== undefined && fit < FIT.text) return fit;
  const text = textOf(element);
  if (text === wanted.text) return FIT.text;
  if (loosen(text) === wanted.loose) return FIT.textLoosely;
  if (withoutCounter(text) === wanted.loose) return FIT.counted;
  return fit ?? (contains(text, wanted) ? FIT.partly : undefined);
}

/** Lists that a page draws itself are often called by their caption and what is chosen, as in "Currency EUR". */
function isBeforeChosen({ loose }: Wanted, name: string | undefined, list: Element): boolean {
  const chosen = list.matches('[aria-haspopup=listbox]') ? textOf(list) : '';
  return chosen !== '' && !!name?.endsWith(` ${chosen}`) && loosen(name.slice(0, -chosen.length)) === loose;
}

const BOXES = 'input[type=checkbox], input[type=radio]';

/**
 * Many stand beside their words with nothing else around both, and no label ties them together. Words with the pointing hand
 * do something themselves, such as to open the letter that the box only selects.
 */
function captionOfBox(box: Element): string {
  const around = box.parentElement;
  if (around?.querySelectorAll('input, select, textarea, button, a').length !== 1) return '';
  const hasOwnClick = [around, ...around.children].some(each => each !== box && showsHand(each));
  return hasOwnClick ? '' : textOf(around);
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

export const HEADING = 'h1, h2, h3, h4, h5, h6, [role=heading]';

/** None for a mere box. Searches mark what they have found in the middle of a text. */
function captionsOf(element: Element): string[] {
  let own = '';
  for (let node = element.firstChild; node; node = node.nextSibling)
    if (node instanceof Text) own += node.data;
  const names = [element.ariaLabel, element.getAttribute('title'), element.getAttribute('alt')];
  const texts = own.trim() ? [own, element.firstElementChild && element.textContent] : [];
  return [...texts, ...names].filter(text => text !== null && text.trim() !== '') as string[];
}

/**
 * They take no keys, but what is written for them can be set. An editor that draws its own text takes keys alone, and a date
 * has its name around its parts.
 */
const TAKES_TEXT =
  'select, input[type=range], input[type=color], [role=slider], [role=textbox], [role=searchbox], [role=combobox], [role=spinbutton], [role=group]:has([role=spinbutton]:not(input))';
/** It holds for the form what people have chosen in the control around it. */
const FOR_FORM_ONLY = 'input[aria-hidden=true][tabindex="-1"]';

export function fitOfField(element: Element, wanted: Wanted): number | undefined {
  if (element.matches(FOR_FORM_ONLY)) return undefined;
  const isField = isTextField(element) || element.matches(TAKES_TEXT);
  const isPart = !isField && (element.matches(CELLS) || (element as HTMLElement).isContentEditable);
  if (!isField && !isPart) return undefined;
  const names = isPart ? [] : namesOf(element);
  const fit = fitOfNames(names, wanted);
  if (fit !== undefined) return fit;
  // Beside an example such as "https://", people go by the caption.
  const caption = isPart ? '' : captionBeside(element);
  const captions = [caption, caption.replace(/\s*[%€$£¥]$/, '')].map(loosen);
  if (caption && captions.includes(wanted.loose)) return FIT.beside;
  // Beside the hidden text area of a code editor stands what it holds.
  if (caption && contains(caption, wanted) && !isHiddenEditor(element)) return FIT.besidePartly;
  return showsContent(element, wanted) ? FIT.content : undefined;
}

function showsContent(element: Element, { text, squeezed }: Wanted): boolean {
  const holdsIt = isTextField(element) || element instanceof HTMLSelectElement;
  if (holdsIt) return collapse(contentOf(element)) === text && !isSecret(element);
  return squeeze(element.textContent) === squeezed && textOf(element) === text;
}

function fitOfNames(names: string[], wanted: Wanted): number | undefined {
  if (names[0] === wanted.text) return FIT.name;
  // The hint of one may be the name of another.
  if (names.some(name => loosen(name) === wanted.loose)) return FIT.nameLoosely;
  if (names.some(name => withoutCounter(name) === wanted.loose)) return FIT.counted;
  return names.some(name => contains(name, wanted)) ? FIT.partly : undefined;
}

/** Forms end their labels with a colon or the star of a required field. */
const loosen = (text: string): string => collapse(text.toLowerCase().replace(/[\s:*]+$/, ''));
/**
 * "Cart 2", "Inbox (12)" or "Messages 99+ unread" are still called as they were without anything in them. What follows a
 * number belongs to it, as in "10:00".
 */
const withoutCounter = (text: string): string =>
  loosen(text.replace(/(?<![\d\s:,·(])[\s:,·(]+\d{1,3}\+?(?:\s\p{L}+)?[\s)]*$/u, ''));
const squeeze = (text: string | null): string => (text ?? '').toLowerCase().replace(/\s+/g, '');

const contains = (name: string, { loose }: Wanted): boolean => placeOfWords(loosen(name), loose) >= 0;
