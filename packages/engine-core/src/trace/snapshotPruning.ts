// Page outlines are by far the longest part of a conversation. This file cuts them down to what a model still needs:
// the newest page nearly whole, earlier ones in short.
import { resolvePositiveIntEnv } from '../env.ts';
import { rememberPage } from './earlierPage.ts';
import { shortOutline } from './shortOutline.ts';
import { getTransientDomAnnotationLines } from './transientAnnotations.ts';

export const MAX_PAGE_SNAPSHOT_CHARS_IN_TRACE = resolvePositiveIntEnv('ZV_MAX_PAGE_SNAPSHOT_CHARS', 60_000);
export const MAX_PAGE_SNAPSHOT_OUTLINE_CHARS_IN_TRACE = Math.min(
  MAX_PAGE_SNAPSHOT_CHARS_IN_TRACE,
  Math.max(500, Math.min(12_000, Math.floor(MAX_PAGE_SNAPSHOT_CHARS_IN_TRACE / 10))),
);
export const MAX_NODE_TEXT_CHARS = resolvePositiveIntEnv('ZV_MAX_NODE_TEXT_CHARS', 600);
export const MAX_SIBLING_RUN = resolvePositiveIntEnv('ZV_MAX_SIBLING_RUN', 30);
export const PAGE_SNAPSHOT_SOFT_BUDGET_CHARS = resolvePositiveIntEnv(
  'ZV_PAGE_SNAPSHOT_SOFT_BUDGET_CHARS',
  120_000,
);
export const SNAPSHOT_LINE_PREVIEW_CHARS = 360;
export const VERIFICATION_WAIT_EVIDENCE_SNAPSHOT_LIMIT = 8000;

/** What an outline keeps. */
export const SNAPSHOT_IMPORTANT_ROLES: ReadonlySet<string> = new Set([
  ...['button', 'checkbox', 'combobox', 'heading', 'link', 'menuitem', 'option', 'radio'],
  ...['searchbox', 'slider', 'spinbutton', 'switch', 'tab', 'textbox'],
]);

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

/** Only the newest page is "current". */
export type SnapshotPosition = 'current' | 'prior';

// ---- Lines of an outline

const ROLE = /^\s*-\s+([a-z][\w-]*)/i;
const REFERENCE = /\[ref=[^\]]*\]/;
const INTERACTIVE_ROLE_ATTRIBUTE =
  /\brole=["']?(?:button|checkbox|combobox|link|menuitem|option|radio|searchbox|slider|spinbutton|switch|tab|textbox)\b/i;

const isBlank = (line: string): boolean => line.trim() === '';
const leadingBlanks = (line: string): string => line.slice(0, line.length - line.trimStart().length);
const referenceIn = (line: string): string | undefined => REFERENCE.exec(line)?.[0];

/** A tab counts as two. */
export function snapshotLineIndent(line: string): number {
  const blanks = leadingBlanks(line);
  return blanks.includes('\t') ? blanks.replaceAll('\t', '  ').length : blanks.length;
}

/** In lower case; none for lines that are no node, such as a link's address. */
export const snapshotLineRole = (line: string): string | undefined => ROLE.exec(line)?.[1]?.toLowerCase();

export function isImportantSnapshotLine(line: string, role = snapshotLineRole(line)): boolean {
  if (role && SNAPSHOT_IMPORTANT_ROLES.has(role)) return true;
  return REFERENCE.test(line) || INTERACTIVE_ROLE_ATTRIBUTE.test(line);
}

// ---- What every outline loses: endless texts, endless lists, and on giant pages whatever is only text

export interface StructuralStripStats {
  originalLen: number;
  finalLen: number;
  /** Texts that were cut, and lines that the budget took. */
  droppedNodeCount: number;
  foldedRunCount: number;
  /** The outline was so long that whole parts of it had to go. */
  capHit: boolean;
}

export function structuralStripSnapshot(snapshot: string): { stripped: string; meta: StructuralStripStats } {
  let droppedNodeCount = 0;
  const capped = snapshot.split('\n').map(original => {
    const { line, charsElided } = capSnapshotNodeText(original, MAX_NODE_TEXT_CHARS);
    if (charsElided > 0) droppedNodeCount++;
    return line;
  });
  const { lines, foldedRunCount } = foldSnapshotSiblingRuns(capped, MAX_SIBLING_RUN);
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

/**
 * Of a long run of like lines the first and the last ones stay, and one line tells how many stood between them: what an
 * agent adds to a list mostly comes last.
 */
export function foldSnapshotSiblingRuns(
  lines: string[],
  maxRun: number,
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
      const kept = maxRun - 1;
      const firstOfEnd = end - Math.floor(maxRun / 3);
      const elided = end - start - kept;
      const parent = enclosingLine(lines, start);
      const place = parent && (referenceIn(parent) ?? snapshotLineRole(parent));
      folded.push(
        ...lines.slice(start, firstOfEnd - elided),
        `${leadingBlanks(first)}- [${elided} ${role} items elided${place ? ` under ${place}` : ''}]`,
        ...lines.slice(firstOfEnd, end),
      );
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

interface OutlineNode {
  index: number;
  blank: boolean;
  indent: number;
  role: string | undefined;
}

const readLine = (line: string, index: number): OutlineNode => ({
  index,
  blank: isBlank(line),
  indent: snapshotLineIndent(line),
  role: snapshotLineRole(line),
});

const isInside = (node: OutlineNode | undefined, indent: number): boolean =>
  node !== undefined && (node.blank || node.indent > indent);

/** Lines that an agent works with, and all that encloses them. */
function protectedLines(nodes: OutlineNode[]): Set<number> {
  const kept = new Set<number>();
  walkWithAncestors(nodes, (node, ancestors) => {
    if (!node.role || !SNAPSHOT_NEVER_DROP_ROLES.has(node.role)) return;
    for (const { index } of [...ancestors, node]) kept.add(index);
  });
  return kept;
}

function walkWithAncestors(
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

// ---- The form an outline takes by its age

/** An earlier page need not repeat what is `known` from elsewhere. */
export function prunePageSnapshotForTrace(
  snapshot: string,
  position: SnapshotPosition,
  known?: ReadonlySet<string>,
): string {
  if (position === 'prior') {
    const lines = rememberPage(shortOutline(snapshot), known).map(line => compactSnapshotLine(line));
    return capSnapshotOutline(lines.join('\n'), MAX_PAGE_SNAPSHOT_OUTLINE_CHARS_IN_TRACE);
  }
  if (snapshot.length <= MAX_PAGE_SNAPSHOT_CHARS_IN_TRACE) return snapshot;
  return capSnapshotOutline(buildPageSnapshotOutline(snapshot), MAX_PAGE_SNAPSHOT_CHARS_IN_TRACE);
}

/** Headings, controls and everything with a reference, each inside what encloses it. */
export function buildPageSnapshotOutline(snapshot: string): string {
  const lines = snapshot.split(/\r\n?|\n/).filter(line => !isBlank(line));
  const nodes = lines.map(readLine);
  const direct = new Set<number>();
  const selected = new Set<number>();
  walkWithAncestors(nodes, (node, ancestors) => {
    if (!isImportantSnapshotLine(lines[node.index] as string, node.role)) return;
    direct.add(node.index);
    for (const { index } of [...ancestors, node]) selected.add(index);
  });

  const header = `[pageSnapshot structural spotlight: kept ${direct.size} headings/interactive/ref lines and ${selected.size - direct.size} containers; omitted ${lines.length - selected.size} low-priority lines from ${snapshot.length} chars]`;
  if (selected.size === 0) {
    return `${header}\n[No headings or interactive elements were present in the pruned snapshot.]`;
  }
  const kept = lines.flatMap((line, index) => {
    if (direct.has(index)) return [compactSnapshotLine(line)];
    return selected.has(index) ? [compactSnapshotAncestorLine(line)] : [];
  });
  return [header, ...kept].join('\n');
}

const TRIMMED_LINE_NOTE = ' ... [line trimmed]';

export function compactSnapshotLine(line: string, maxChars = SNAPSHOT_LINE_PREVIEW_CHARS): string {
  if (line.length <= maxChars) return line;
  const indent = leadingBlanks(line);
  const kept = Math.max(40, maxChars - indent.length - TRIMMED_LINE_NOTE.length);
  return indent + line.trim().slice(0, kept) + TRIMMED_LINE_NOTE;
}

export function compactSnapshotAncestorLine(line: string): string {
  const reference = referenceIn(line);
  return `${leadingBlanks(line)}- ${snapshotLineRole(line) ?? 'section'}${reference ? ` ${reference}` : ''}:`;
}

/** Cuts between lines, so that no line lies about its element. */
export function capSnapshotOutline(outline: string, maxChars: number): string {
  if (outline.length <= maxChars) return outline;
  const note = `\n[pageSnapshot outline capped from ${outline.length} to ${maxChars} chars for LLM context]`;
  const budget = Math.max(0, maxChars - note.length);
  const kept: string[] = [];
  let length = 0;
  for (const line of outline.split('\n')) {
    length += line.length + 1;
    if (length > budget) break;
    kept.push(line);
  }
  return kept.join('\n') + note;
}

// ---- Outlines inside other texts, and texts taken from outlines

/** In the order in which they are looked for. */
export const PAGE_SNAPSHOT_TEXT_MARKERS = ['\nPage snapshot:\n', 'Page snapshot:\n'] as const;

/** The outline that a turn's first message ends with; the marker belongs to the prefix. */
export function splitPageSnapshotTextSection(text: string): { prefix: string; snapshot: string } | undefined {
  const [inside, atStart] = PAGE_SNAPSHOT_TEXT_MARKERS;
  const found = text.indexOf(inside);
  if (found < 0 && !text.startsWith(atStart)) return undefined;
  const end = found < 0 ? atStart.length : found + inside.length;
  return { prefix: text.slice(0, end), snapshot: text.slice(end) };
}

/** What an action keeps of the page as evidence: the beginning, and every passing message further down. */
export function retainEvidencePageSnapshot(
  rawPageSnapshot: string | undefined,
  shouldRetain: boolean,
): string | undefined {
  if (!rawPageSnapshot || !shouldRetain) return undefined;
  if (rawPageSnapshot.length <= VERIFICATION_WAIT_EVIDENCE_SNAPSHOT_LIMIT) return rawPageSnapshot;
  const head = rawPageSnapshot.slice(0, VERIFICATION_WAIT_EVIDENCE_SNAPSHOT_LIMIT);
  const tail = getTransientDomAnnotationLines(rawPageSnapshot).filter(line => !head.includes(line));
  if (tail.length === 0) return head;
  return [head, '[evidence snapshot capped; retained transient annotations from tail]', ...tail].join('\n');
}

const CONTROL = /\b(?:button|link|menuitem|tab|checkbox|combobox|radio|searchbox|switch|textbox)\b/i;
const LABEL_ATTRIBUTE = /\b(?:name|label)=(["'])(.{1,120}?)\1/i;
const MAX_LABEL_CHARS = 120;

/** The labels of the first controls, each once. */
export function extractVisibleControlsFromSnapshot(snapshot: string | undefined, limit = 12): string[] {
  const labels = new Map<string, string>();
  for (const line of snapshot?.split('\n') ?? []) {
    if (labels.size >= limit) break;
    if (!CONTROL.test(line)) continue;
    const label = compactControlLabel(controlLabel(line.trim()));
    const key = label.toLowerCase();
    if (label && !labels.has(key)) labels.set(key, label);
  }
  return [...labels.values()];
}

function controlLabel(line: string): string {
  // Every second piece stood between quotation marks; the last piece has no closing one.
  const quoted = line.split('"').slice(0, -1);
  const label = quoted.find((piece, index) => index % 2 === 1 && isLabel(piece.trimStart()));
  if (label) return label;
  return (
    LABEL_ATTRIBUTE.exec(line)?.[2] ?? line.replace(/^-\s*/, '').replaceAll(new RegExp(REFERENCE, 'g'), '')
  );
}

const isLabel = (text: string): boolean => text.length > 0 && text.length <= MAX_LABEL_CHARS;

export const compactControlLabel = (label: string): string =>
  label.replace(/\s+/g, ' ').trim().slice(0, 80).trimEnd();
