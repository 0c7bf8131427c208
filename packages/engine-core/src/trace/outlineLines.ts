// The lines of an outline, and how they lie in each other.
const ROLE = /^\s*-\s+([a-z][\w-]*)/i;
export const REFERENCE = /\[ref=[^\]]*\]/;

export const isBlank = (line: string): boolean => line.trim() === '';
export const leadingBlanks = (line: string): string => line.slice(0, line.length - line.trimStart().length);
export const referenceIn = (line: string): string | undefined => REFERENCE.exec(line)?.[0];

/** A tab counts as two. */
export function snapshotLineIndent(line: string): number {
  const blanks = leadingBlanks(line);
  return blanks.includes('\t') ? blanks.replaceAll('\t', '  ').length : blanks.length;
}

/** In lower case; none for lines that are no node, such as a link's address. */
export const snapshotLineRole = (line: string): string | undefined => ROLE.exec(line)?.[1]?.toLowerCase();

export interface OutlineNode {
  index: number;
  blank: boolean;
  indent: number;
  role: string | undefined;
}

export const readLine = (line: string, index: number): OutlineNode => ({
  index,
  blank: isBlank(line),
  indent: snapshotLineIndent(line),
  role: snapshotLineRole(line),
});

export const isInside = (node: OutlineNode | undefined, indent: number): boolean =>
  node !== undefined && (node.blank || node.indent > indent);

export function walkWithAncestors(
  nodes: OutlineNode[],
  visit: (node: OutlineNode, ancestors: readonly OutlineNode[]) => void,
): void {
  const ancestors: OutlineNode[] = [];
  for (const node of nodes) {
    if (node.blank) continue;
    while ((ancestors.at(-1)?.indent ?? -1) >= node.indent) ancestors.pop();
    visit(node, ancestors);
    ancestors.push(node);
  }
}
