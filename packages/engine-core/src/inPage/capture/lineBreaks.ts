// Where people see a new line or a gap, the driver may tell the words at both ends as one: "Main St 1Berlin", "NewUrgent".
import { collapse } from '../elements/names.ts';

/** The texts before and behind the break, as far as they are needed to find the place. */
export type LineBreak = [before: string, behind: string];

const MOST_BREAKS = 200;
const MOST_COMPARED = 300;
const LONGEST_SIDE = 40;
/** Anything shorter may stand elsewhere as a word or a number of its own. */
const LEAST_LENGTH = 5;
const GAP_PX = 2;
/** The cents of a price often stand a little apart from it, and the year from its month. */
const BELONGS_BEFORE = /^[\s.,:;/%)]/;

const INLINE = ['span', 'b', 'strong', 'i', 'em', 'small', 'code', 'label'];

export function lineBreaks(): LineBreak[] {
  const breaks = [...document.querySelectorAll('br')].slice(0, MOST_BREAKS);
  const found = new Map<string, LineBreak>();
  const note = (before: string, behind: string): void => {
    if (/\s$/.test(before) || BELONGS_BEFORE.test(behind) || !before || !behind) return;
    const sides: LineBreak = [collapse(before.slice(-LONGEST_SIDE)), collapse(behind.slice(0, LONGEST_SIDE))];
    if (sides.join('').length >= LEAST_LENGTH && found.size < MOST_BREAKS) found.set(sides.join(), sides);
  };
  for (const br of breaks) note(textFrom(br.previousSibling, 'previous'), textFrom(br.nextSibling, 'next'));
  // Styles are asked for once for all that are called alike.
  const apart = new Map<string, boolean>();
  for (const [before, next] of neighbours()) {
    const kind = [before, next].map(({ localName, className }) => `${localName} ${className}`).join();
    if (!apart.has(kind)) apart.set(kind, isApart(before, next));
    if (apart.get(kind)) note(textFrom(before, 'previous'), textFrom(next, 'next'));
  }
  return [...found.values()];
}

/** Without even a space between them. */
function* neighbours(): Generator<[before: Element, next: Element]> {
  let compared = 0;
  for (const name of INLINE)
    for (const next of document.getElementsByTagName(name)) {
      const before = next.previousSibling;
      if (compared > MOST_COMPARED) return;
      compared += 1;
      if (before instanceof Element && INLINE.includes(before.localName)) yield [before, next];
    }
}

function textFrom(start: Node | null, side: 'previous' | 'next'): string {
  let node = start;
  while (node && !(node instanceof Text)) {
    const isEmpty = node instanceof HTMLBRElement || node instanceof Comment;
    node = isEmpty ? node[`${side}Sibling`] : side === 'next' ? node.firstChild : node.lastChild;
  }
  return node?.data ?? '';
}

/** Labels of an entry often have no space between them, but a margin. The driver itself parts those that are boxes. */
function isApart(before: Element, next: Element): boolean {
  const [one, other] = [getComputedStyle(before), getComputedStyle(next)];
  if (one.display !== 'inline' || other.display !== 'inline') return false;
  const sizes = [one.marginRight, one.paddingRight, other.marginLeft, other.paddingLeft];
  return sizes.reduce((sum, size) => sum + Number.parseFloat(size), 0) >= GAP_PX;
}
