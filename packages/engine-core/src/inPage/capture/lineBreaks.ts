// Of a line that the page breaks, the driver tells the words at both ends as one: "Main St 1Berlin".
import { collapse } from '../elements/names.ts';

/** The texts before and behind the break, as far as they are needed to find the place. */
export type LineBreak = [before: string, behind: string];

const MOST_BREAKS = 200;
const LONGEST_SIDE = 40;

export function lineBreaks(): LineBreak[] {
  return [...document.querySelectorAll('br')].slice(0, MOST_BREAKS).flatMap(br => {
    const [before, behind] = [textBeside(br, 'previous'), textBeside(br, 'next')];
    const isGlued = /\S$/.test(before) && /^\S/.test(behind);
    return isGlued ? [[collapse(before.slice(-LONGEST_SIDE)), collapse(behind.slice(0, LONGEST_SIDE))]] : [];
  });
}

function textBeside(br: Element, side: 'previous' | 'next'): string {
  let node: Node | null = br[`${side}Sibling`];
  while (node && !(node instanceof Text)) {
    const isEmpty = node instanceof HTMLBRElement || node instanceof Comment;
    node = isEmpty ? node[`${side}Sibling`] : side === 'next' ? node.firstChild : node.lastChild;
  }
  return node?.data ?? '';
}
