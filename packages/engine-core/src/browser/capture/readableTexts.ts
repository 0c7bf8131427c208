import type { LineBreak } from '../../inPage/capture/lineBreaks.ts';
import type { OutlineNode } from './outline.ts';

/** Fonts draw icons for these letters. Nobody can read them, or name a thing by them. */
const ICONS = /\p{Co}/gu;

/** The driver tells the letters of icons as texts, and the words at both ends of a line break as one. */
export function makeReadable(nodes: readonly OutlineNode[], breaks: readonly LineBreak[]): OutlineNode[] {
  const read = (text: string): string => {
    let words = text.replace(ICONS, '');
    if (words !== text) words = words.trim();
    for (const sides of breaks) words = words.replaceAll(sides.join(''), () => sides.join(' '));
    return words;
  };
  const readNode = (node: OutlineNode): OutlineNode[] => {
    if (typeof node === 'string') return read(node) ? [read(node)] : [];
    for (const part of ['name', 'text'] as const) {
      if (node[part] === undefined) continue;
      node[part] = read(node[part]);
      if (!node[part]) delete node[part];
    }
    if (node.children) node.children = node.children.flatMap(readNode);
    return [node];
  };
  return nodes.flatMap(readNode);
}
