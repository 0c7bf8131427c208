// Things that can be pressed may hold others, such as a card its buttons. This tells on which of its parts one is pressed itself.
import { captioned, isControl, isCustomControl, showsHand } from '../elements/controls.ts';
import { onListening } from '../elements/listeners.ts';
import { CELLS, hasWords, textOf } from '../elements/names.ts';
import { Sight } from '../elements/sight.ts';
import { childrenOf, elementsIn, parentOf } from '../elements/tree.ts';
import { HEADING } from './nameFit.ts';

const ENTRIES = 'li, [role=treeitem], [role=menuitem]';
/** They do what the whole is there for. A button does something with it, such as to delete it. */
const MEANT = 'a, input, select, textarea, [role=link], [role=tab]';
const PICTURES = 'img, svg, canvas, video, input, select, textarea';

export interface PressedPart {
  /** Its own words, or else its own picture. */
  own?: Text | Element;
  /** What has nothing of its own is no more than the one thing in it. */
  instead?: Element;
  /** What does other things. */
  others?: Element[];
}

/** Neither of both where it may be pressed anywhere. */
export function pressedPartOf(whole: Element, isForDrop: boolean): PressedPart {
  if (isForDrop) return { own: wordsOfFolder(whole) };
  const isEntry = whole.matches(ENTRIES);
  // Entries and cells are often no more than what stands in them.
  const isMere = isEntry || whole.matches(CELLS);
  const reacts = isMadeClickable(whole) || (!isMere && isControl(whole));
  // Whoever presses a mere box means no part of it.
  if (!isMere && !reacts) return {};
  if (![...elementsIn(whole)].some(each => pressable(each) || (isEntry && each.matches(ENTRIES)))) return {};
  const own: (Text | Element)[] = [];
  const inside = new Set<Element>();
  const drawn = new Set<Element>();
  for (const part of partsOf(whole, new Sight())) {
    const inner = pressableAround(part, whole);
    const isDrawn = part instanceof Element && !part.matches(PICTURES);
    if (inner) (isDrawn ? drawn : inside).add(inner);
    else own.push(part);
    if (!inner && isWords(part)) return { own: part };
  }
  // Some pages listen to the words in a button or the stars of a rating, and not to the whole.
  const isByParts = !isMere && !isMadeClickable(whole) && ![...inside].some(isControl);
  if (isByParts && own.length === 0) return {};
  const meant = [...inside].filter(each => each.matches(MEANT));
  // In a tree, the arrow that folds an entry has no words, and its name has.
  const words = [...inside].filter(each => !isControl(each) && hasWords(textOf(each)));
  const named = isEntry ? words.slice(0, 1) : words;
  const most = inside.size > 1 ? named : inside.size > 0 ? inside : drawn;
  const [only, ...rest] = meant.length > 0 || reacts ? meant : most;
  if (only && rest.length === 0 && own.length === 0) return { instead: only };
  return { own: own[0], others: [...inside] };
}

/** Something is dropped on the words of a folder as well, but in the middle of a card or column, and not on its heading. */
function wordsOfFolder(whole: Element): Text | undefined {
  if (!whole.matches(ENTRIES) || !whole.querySelector(ENTRIES)) return undefined;
  const words = [...partsOf(whole, new Sight())].find(isWords);
  return words?.parentElement?.closest(HEADING) ? undefined : words;
}

const isWords = (part: Text | Element): part is Text => part instanceof Text && hasWords(part.data);

/** What people see of it, without the entries below it in a tree or menu. */
function* partsOf(whole: Element, sight: Sight): Generator<Text | Element> {
  for (const node of childrenOf(whole)) {
    if (node instanceof Text && node.data.trim() && sight.shows(whole)) yield node;
    if (!(node instanceof Element) || !node.checkVisibility() || node.matches(ENTRIES)) continue;
    let isEmpty = true;
    if (!node.matches(PICTURES))
      for (const part of partsOf(node, sight)) {
        isEmpty = false;
        yield part;
      }
    // Boxes to tick and icons of a font are drawn by styles alone.
    const isPicture = node.matches(PICTURES) || (isEmpty && pressable(node));
    if (isPicture && sight.shows(node)) yield node;
  }
}

const listening = new WeakSet<Element>();
onListening((element, type) => {
  if (type === 'click') listening.add(element);
});
const isMadeClickable = (element: Element): boolean =>
  isCustomControl(element) || (listening.has(element) && showsHand(element));

const pressable = (element: Element): Element | null =>
  element instanceof HTMLLabelElement
    ? captioned(element)
    : isControl(element) || isMadeClickable(element)
      ? element
      : null;

/** The outermost one, as a button may hold an icon that can be pressed as well. */
export function pressableAround(part: Node, whole: Element): Element | undefined {
  let found: Element | undefined;
  for (
    let each = part instanceof Element ? part : parentOf(part);
    each && each !== whole;
    each = parentOf(each)
  )
    found = pressable(each) ?? found;
  return found;
}
