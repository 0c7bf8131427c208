// Many pages tell the chosen entry by its colours alone, and call them by nothing that says so. What they mean shows as soon
// as a click takes a class from one entry and gives it to another.
import { latestPress } from '../clicking/pressGuard.ts';
import { onDocumentChange } from '../domObserver.ts';
import { entryAround, isWithin } from '../elements/tree.ts';

const MOST_NOTED = 500;
/**
 * These go wherever somebody presses, chosen or not. What is folded open says so itself, and the stripes of a table change
 * with its order.
 */
const MEANS_OTHER = /focus|hover|ripple|press|open|expand|collaps|odd|even|strip|first|last|error|invalid/i;
/** What is around one is marked while somebody writes there. */
const FIELDS = 'input:not([type=checkbox], [type=radio]), textarea, select';

/** What the elements were called that have changed since the latest press. */
const before = new Map<Element, string>();
/** The classes that mean a choice, by the box around its entries. */
const marks = new Map<Element, string[]>();

addEventListener('pointerdown', () => before.clear(), true);
onDocumentChange(changes => {
  for (const { attributeName, target, oldValue } of changes)
    if (attributeName === 'class' && target instanceof Element && !before.has(target))
      if (before.size < MOST_NOTED) before.set(target, oldValue ?? '');
});

export function* entriesWithMovedMark(): Generator<Element> {
  learn();
  for (const [around, names] of marks) {
    if (!around.isConnected) marks.delete(around);
    const marked = markedIn(around, names);
    // Where all have it, it means something else by now.
    if (marked.length < around.childElementCount) yield* marked;
  }
}

const markedIn = (around: Element, names: string[]): Element[] =>
  [...around.getElementsByClassName(names.join(' '))].filter(
    each => entryAround(each).parentElement === around,
  );

function learn(): void {
  const pressed = latestPress()?.control;
  if (!pressed) return;
  for (const [element, old] of before) {
    if (!isWithin(pressed, element) && !isWithin(element, pressed)) continue;
    const around = entryAround(element).parentElement;
    const gained = missingIn(old, classOf(element));
    if (!around || gained.length === 0 || element.querySelector(FIELDS)) continue;
    for (const [other, otherOld] of before) {
      if (other === element || entryAround(other).parentElement !== around) continue;
      const lost = missingIn(classOf(other), otherOld);
      const moved = gained.filter(name => lost.includes(name) && !MEANS_OTHER.test(name));
      const entries = new Set(moved.length > 0 ? markedIn(around, moved).map(entryAround) : []);
      if (entries.size === 1) marks.set(around, moved);
    }
  }
}

const classOf = (element: Element): string => element.getAttribute('class') ?? '';

function missingIn(some: string, others: string): string[] {
  const known = new Set(some.split(/\s+/));
  return others.split(/\s+/).filter(name => name && !known.has(name));
}
