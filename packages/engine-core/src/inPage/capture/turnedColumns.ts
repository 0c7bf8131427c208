// Many chats are drawn from the bottom up, and style sheets sort lists. What comes first in such a document is seen elsewhere.

const known = new Set<Element>();

/** Boxes whose parts stand below one another in another order than in the document. */
export function turnedColumns(changed: Iterable<Element>): Element[] {
  const boxes = new Set<Element>();
  for (const element of changed) {
    for (const box of [element, element.parentElement]) {
      // To count the parts of a long list takes as long as to walk through it.
      if (box && box.firstElementChild !== box.lastElementChild) boxes.add(box);
    }
  }
  for (const box of boxes) {
    if (isTurned(box)) known.add(box);
    else known.delete(box);
  }
  for (const box of known) if (!box.isConnected) known.delete(box);
  return [...known];
}

function isTurned(box: Element): boolean {
  const { display, flexDirection } = getComputedStyle(box);
  if (!display.endsWith('flex') || !flexDirection.startsWith('column')) return false;
  return (
    flexDirection === 'column-reverse' ||
    [...box.children].some(child => getComputedStyle(child).order !== '0')
  );
}
