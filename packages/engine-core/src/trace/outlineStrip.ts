// What every outline loses: endless texts, endless lists, and on giant pages whatever is only text.
import { resolvePositiveIntEnv } from '../ground/env.ts';
import {
  isBlank,
  isInside,
  leadingBlanks,
  type OutlineNode,
  readLine,
  referenceIn,
  snapshotLineIndent,
  snapshotLineRole,
  walkWithAncestors,
} from './outlineLines.ts';

export const MAX_NODE_TEXT_CHARS = resolvePositiveIntEnv('ZV_MAX_NODE_TEXT_CHARS', 600);
export const MAX_SIBLING_RUN = resolvePositiveIntEnv('ZV_MAX_SIBLING_RUN', 30);
export const PAGE_SNAPSHOT_SOFT_BUDGET_CHARS = resolvePositiveIntEnv(
  'ZV_PAGE_SNAPSHOT_SOFT_BUDGET_CHARS',
  120_000,
);

/** However long a page is, a subtree with one of these stays. */
export const SNAPSHOT_NEVER_DROP_ROLES: ReadonlySet<string> = new Set([
  ...['button', 'link', 'textbox', 'combobox', 'checkbox', 'radio', 'slider', 'menuitem', 'tab'],
  ...['heading', 'landmark', 'list', 'navigation', 'main', 'region', 'banner', 'complementary'],
  ...['form', 'search', 'alert', 'dialog'],
]);

export const SNAPSHOT_SOFT_DROPPABLE_ROLES: ReadonlySet<string> = new Set([
  'generic',
  'paragraph',
  'text',
  'none',
]);

export interface StructuralStripStats {
  originalLen: number;
  finalLen: number;
  /** Texts that were cut, and lines that the budget took. */
  droppedNodeCount: number;
  foldedRunCount: number;
  /** The outline was so long that whole parts of it had to go. */
  capHit: boolean;
}

export function structuralStripSnapshot(
  snapshot: string,
  isNamed?: IsNamed,
): { stripped: string; meta: StructuralStripStats } {
  let droppedNodeCount = 0;
  const capped = snapshot.split('\n').map(original => {
    const { line, charsElided } = capSnapshotNodeText(original, MAX_NODE_TEXT_CHARS);
    if (charsElided > 0) droppedNodeCount++;
    return line;
  });
  const { lines, foldedRunCount } = foldSnapshotSiblingRuns(capped, MAX_SIBLING_RUN, isNamed);
  let stripped = lines.join('\n');
  const capHit = stripped.length > PAGE_SNAPSHOT_SOFT_BUDGET_CHARS;
  if (capHit) {
    const { result, dropped } = softBudgetDropSnapshot(stripped, PAGE_SNAPSHOT_SOFT_BUDGET_CHARS);
    stripped = result;
    droppedNodeCount += dropped;
  }
  const lengths = { originalLen: snapshot.length, finalLen: stripped.length };
  return { stripped, meta: { ...lengths, droppedNodeCount, foldedRunCount, capHit } };
}

const ELISION_NOTE = /…\(\+\d+ chars elided(?:, \[ref=[^\]]*\])?\)$/;

/** The node's text stands between the first and the last quotation mark. */
export function capSnapshotNodeText(line: string, maxChars: number): { line: string; charsElided: number } {
  const start = line.indexOf('"') + 1;
  const end = line.lastIndexOf('"');
  if (start === 0 || end - start <= maxChars) return { line, charsElided: 0 };
  // A text that was cut before keeps its note, which counts what the page had.
  const noteLength = ELISION_NOTE.exec(line.slice(Math.max(start, end - 200), end))?.[0].length ?? 0;
  if (end - start - noteLength <= maxChars) return { line, charsElided: 0 };

  const charsElided = end - start - maxChars;
  const reference = referenceIn(line.slice(end));
  const note = `…(+${charsElided} chars elided${reference ? `, ${reference}` : ''})`;
  return { line: line.slice(0, start + maxChars) + note + line.slice(end), charsElided };
}

/** Whether the conversation speaks of what a line shows. */
export type IsNamed = (line: string) => boolean;

/**
 * Of a long run of like lines the first and the last ones stay, and those that the conversation names: an agent would
 * take them for gone. One line tells how many stood in each gap.
 */
export function foldSnapshotSiblingRuns(
  lines: string[],
  maxRun: number,
  isNamed: IsNamed = () => false,
): { lines: string[]; foldedRunCount: number } {
  const folded: string[] = [];
  let foldedRunCount = 0;
  let start = 0;
  while (start < lines.length) {
    const first = lines[start] as string;
    const role = snapshotLineRole(first);
    let end = start + 1;
    if (role) {
      const indent = snapshotLineIndent(first);
      while (end < lines.length && isSibling(lines[end] as string, indent, role)) end++;
    }
    if (role && end - start >= maxRun) {
      const firstOfEnd = end - Math.floor(maxRun / 3);
      const endOfStart = start + maxRun - 1 - (end - firstOfEnd);
      const parent = enclosingLine(lines, start);
      const place = parent && (referenceIn(parent) ?? snapshotLineRole(parent));
      let elided = 0;
      for (let index = start; index < end; index++) {
        const line = lines[index] as string;
        const isElided = index >= endOfStart && index < firstOfEnd && !isNamed(line);
        if (!isElided && elided > 0)
          folded.push(
            `${leadingBlanks(first)}- [${elided} ${role} items elided${place ? ` under ${place}` : ''}]`,
          );
        elided = isElided ? elided + 1 : 0;
        if (!isElided) folded.push(line);
      }
      foldedRunCount++;
    } else {
      for (let index = start; index < end; index++) folded.push(lines[index] as string);
    }
    start = end;
  }
  return { lines: folded, foldedRunCount };
}

const isSibling = (line: string, indent: number, role: string): boolean =>
  snapshotLineRole(line) === role && snapshotLineIndent(line) === indent;

function enclosingLine(lines: string[], index: number): string | undefined {
  const indent = snapshotLineIndent(lines[index] as string);
  for (let above = index - 1; above >= 0; above--) {
    const line = lines[above] as string;
    if (!isBlank(line) && snapshotLineIndent(line) < indent) return line;
  }
  return undefined;
}

/** Drops subtrees of mere text, the deepest first, until the outline fits. */
export function softBudgetDropSnapshot(
  snapshot: string,
  softBudget: number,
): { result: string; dropped: number } {
  if (snapshot.length <= softBudget) return { result: snapshot, dropped: 0 };
  const lines = snapshot.split('\n');
  const nodes = lines.map(readLine);
  const kept = protectedLines(nodes);
  const candidates = nodes
    .filter(({ index, role }) => role && SNAPSHOT_SOFT_DROPPABLE_ROLES.has(role) && !kept.has(index))
    .sort((a, b) => b.indent - a.indent);

  const dropped = new Set<number>();
  let length = snapshot.length;
  for (const { index, indent } of candidates) {
    if (length <= softBudget) break;
    if (dropped.has(index)) continue;
    for (let next = index; next === index || isInside(nodes[next], indent); next++) {
      if (dropped.has(next)) continue;
      dropped.add(next);
      length -= (lines[next] as string).length + 1;
    }
  }
  return { result: lines.filter((_line, index) => !dropped.has(index)).join('\n'), dropped: dropped.size };
}

/** Lines that an agent works with, and all that encloses them. */
function protectedLines(nodes: OutlineNode[]): Set<number> {
  const kept = new Set<number>();
  walkWithAncestors(nodes, (node, ancestors) => {
    if (!node.role || !SNAPSHOT_NEVER_DROP_ROLES.has(node.role)) return;
    for (const { index } of [...ancestors, node]) kept.add(index);
  });
  return kept;
}
