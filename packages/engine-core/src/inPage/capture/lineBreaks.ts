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
/** How wide a blank is at least, for letters of size 1. */
const BLANK = 0.2;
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
  // Styles are asked for once for all that are called alike in a place of its kind.
  const apart = new Map<string, boolean>();
  for (const [before, next] of neighbours()) {
    const kind = [before.parentElement, before, next].map(kindOf).join();
    if (!apart.has(kind)) apart.set(kind, isApart(before, next));
    if (apart.get(kind)) note(textFrom(before, 'previous'), textFrom(next, 'next'));
  }
  return [...found.values()];
}

type Inline = Element | Text;

const isInline = (node: Node | null): node is Inline =>
  node instanceof Text || (node instanceof Element && INLINE.includes(node.localName));

const kindOf = (node: Inline | null): string =>
  node instanceof Element ? `${node.localName} ${node.className}` : '';

/** Without even a space between them. */
function* neighbours(): Generator<[before: Inline, next: Inline]> {
  let compared = 0;
  for (const name of INLINE)
    for (const element of document.getElementsByTagName(name)) {
      const { previousSibling: before, nextSibling: next } = element;
      if (compared > MOST_COMPARED) return;
      compared += 1;
      if (isInline(before)) yield [before, element];
      if (next instanceof Text) yield [element, next];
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
function isApart(before: Inline, next: Inline): boolean {
  const [one, other] = [before, next].map(node =>
    node instanceof Text ? undefined : getComputedStyle(node),
  );
  if ([one, other].some(style => style && style.display !== 'inline')) return false;
  const sum = (...sizes: (string | undefined)[]): number =>
    sizes.reduce((total, size) => total + Number.parseFloat(size ?? '0'), 0);
  const margins = sum(one?.marginRight, other?.marginLeft);
  if (one && other) return margins + sum(one.paddingRight, other.paddingLeft) >= GAP_PX;
  // Within a text, a part of a word may be marked, with some of its colour on both sides, or a first letter stand out.
  return margins >= BLANK * sum(one?.fontSize, other?.fontSize);
}
