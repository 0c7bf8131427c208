import { isControl, isCustomControl } from '../elements/controls.ts';
import { Sight } from '../elements/sight.ts';
import { closest, elementsIn } from '../elements/tree.ts';

const isEntry = (element: Element): boolean => element.matches('li, [role=treeitem], [role=menuitem]');

export const hasWords = (text: string): boolean => /[\p{L}\p{N}]/u.test(text);

/** Folded menus, captions that come out under the pointer, and words for screen readers are no place to press. */
const isSeen = (element: Element): boolean =>
  element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
  new Sight().shows(element) === true;

/**
 * The first words of what holds others of its kind: of an entry over those below it in a tree, of a card over what can be clicked
 * in it. People press on its words, and in its middle may lie one of the others. Words of a link or a button in it are for
 * that, unless an entry has no others. Even then, a button that opens nothing may remove it.
 */
export function ownWordsOf(target: Element): Text | undefined {
  for (const isOfKind of [isEntry, isCustomControl]) {
    if (!isOfKind(target) || ![...elementsIn(target)].some(isOfKind)) continue;
    const texts = document.createTreeWalker(target, NodeFilter.SHOW_TEXT);
    let inControl: Text | undefined;
    while (texts.nextNode()) {
      const text = texts.currentNode as Text;
      const around = text.parentElement;
      const isOwn = hasWords(text.data) && around && closest(around, isOfKind) === target;
      if (!isOwn || !isSeen(around)) continue;
      if (closest(around, each => each === target || isControl(each) || each.matches('label')) === target)
        return text;
      if (!around.closest('button:not([aria-expanded])')) inControl ??= text;
    }
    if (inControl && isOfKind === isEntry) return inControl;
  }
  return undefined;
}
