import { isControl, isCustomControl } from '../elements/controls.ts';
import { closest, elementsIn } from '../elements/tree.ts';

const isEntry = (element: Element): boolean => element.matches('li, [role=treeitem], [role=menuitem]');

export const hasWords = (text: string): boolean => /[\p{L}\p{N}]/u.test(text);

/**
 * The first words of what holds others of its kind: of an entry over those below it in a tree, of a card over what can be clicked
 * in it. People press on its words, and in its middle may lie one of the others. Words of a link or a button in it are for
 * that, unless an entry has no others.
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
      if (!isOwn || !around.checkVisibility()) continue;
      if (closest(around, each => each === target || isControl(each) || each.matches('label')) === target)
        return text;
      inControl ??= text;
    }
    if (inControl && isOfKind === isEntry) return inControl;
  }
  return undefined;
}
