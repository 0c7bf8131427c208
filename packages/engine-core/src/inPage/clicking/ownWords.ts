// Things that can be clicked may hold others, such as a card its buttons. Their own words tell them apart.
import { isControl, isCustomControl } from '../elements/controls.ts';
import { hasWords } from '../elements/names.ts';
import { Sight } from '../elements/sight.ts';
import { closest, elementsIn } from '../elements/tree.ts';
import { HEADING } from './nameFit.ts';

const isEntry = (element: Element): boolean => element.matches('li, [role=treeitem], [role=menuitem]');

/** As sections of a menu do, which are called by their button. */
const beginsWithControl = (entry: Element): boolean => {
  const first = [...elementsIn(entry)].find(each => !each.firstElementChild);
  return first !== undefined && closest(first, each => each === entry || isControl(each)) !== entry;
};

/**
 * The first words of what holds others of its kind: of an entry over those below it in a tree, of a card over what can be clicked
 * in it. People press on its words, and in its middle may lie one of the others. Words of a link or a button in it are for
 * that, unless an entry has no others. Even then, a button behind a picture may remove it.
 * Something is dropped on the words of a folder as well, but in the middle of a card or column, and not on its heading.
 */
export function ownWordsOf(target: Element, isForDrop = false): Text | undefined {
  const sight = new Sight();
  // Folded menus and words for screen readers are no place to press.
  const isSeen = (element: Element) => element.checkVisibility() && sight.shows(element) === true;
  for (const isOfKind of isForDrop ? [isEntry] : [isEntry, isCustomControl]) {
    if (!isOfKind(target) || ![...elementsIn(target)].some(isOfKind)) continue;
    const texts = document.createTreeWalker(target, NodeFilter.SHOW_TEXT);
    let inControl: Text | undefined;
    while (texts.nextNode()) {
      const text = texts.currentNode as Text;
      const around = text.parentElement;
      const isOwn = hasWords(text.data) && around && closest(around, isOfKind) === target;
      if (!isOwn || !isSeen(around)) continue;
      if (isForDrop && around.closest(HEADING)) return undefined;
      if (closest(around, each => each === target || isControl(each) || each.matches('label')) === target)
        return text;
      if (!around.closest('button:not([aria-expanded])') || beginsWithControl(target)) inControl ??= text;
    }
    if (inControl && isOfKind === isEntry) return inControl;
  }
  return undefined;
}
