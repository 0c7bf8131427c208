// The page as an outline for agents and for the rules that read their evidence: one line for each node.

/** An element as the driver describes it. */
export interface OutlineElement {
  role: string;
  name?: string;
  /** Its whole content, when that is nothing but text. */
  text?: string;
  /** Stays with its element while neither its role nor its name changes. */
  ref?: string;
  cursor?: string;
  children?: OutlineNode[];
  /** Its states, and the properties below. */
  [attribute: string]: unknown;
}

export type OutlineNode = OutlineElement | string;

/** They stand in lines of their own. */
const PROPERTIES = ['url', 'placeholder', 'baseURI'];
const NO_STATES = [...PROPERTIES, 'role', 'name', 'text', 'ref', 'children', 'cursor'];

export function writeOutline(nodes: readonly OutlineNode[], depth = 0): string[] {
  const lines: string[] = [];
  const write = (node: OutlineNode, level: number): void => {
    lines.push(...writeNode(node, level));
    for (const child of childrenOf(node)) write(child, level + 1);
  };
  for (const node of nodes) write(node, depth);
  return lines;
}

/** The node without the nodes in it. */
export function writeNode(node: OutlineNode, depth: number): string[] {
  const indent = '  '.repeat(depth);
  if (typeof node === 'string') return [`${indent}- text: ${node}`];
  const { role, name, text, ref, cursor } = node;
  let line = `${indent}- ${role}`;
  if (name) line += ` "${onOneLine(name)}"`;
  for (const state in node) {
    if (NO_STATES.includes(state) || isMisleading(state)) continue;
    line += node[state] === true ? ` [${state}]` : ` [${state}=${node[state]}]`;
  }
  if (ref) line += ` [ref=${ref}]`;
  if (cursor) line += ` [cursor=${cursor}]`;
  const inner = PROPERTIES.filter(property => node[property]).map(
    property => `${indent}  - /${property}: ${onOneLine(String(node[property]))}`,
  );
  if (inner.length === 0 && childrenOf(node).length === 0) return [text ? `${line}: ${text}` : line];
  if (text) inner.push(`${indent}  - text: ${text}`);
  return [`${line}:`, ...inner];
}

/** Readers take a line that says "hidden" for one that nobody sees, but these elements do show. */
export const isMisleading = (state: string): boolean => state === 'ariaHidden';

const NOTHING: readonly OutlineNode[] = [];
export const childrenOf = (node: OutlineNode): readonly OutlineNode[] =>
  typeof node === 'string' ? NOTHING : (node.children ?? NOTHING);

/** All that an element is called and says, in the order of the page. */
export const textsIn = ({ name, text, children }: OutlineElement): string[] => [
  ...[name, text].flatMap(each => each || []),
  ...childrenOf({ role: '', children }).flatMap(child =>
    typeof child === 'string' ? [child] : textsIn(child),
  ),
];

const onOneLine = (text: string): string => text.replace(/\s*\n\s*/g, ' ');
