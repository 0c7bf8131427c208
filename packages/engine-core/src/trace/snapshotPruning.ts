// Page outlines are by far the longest part of a conversation. This file cuts them down to what a model still needs by
// their age: the newest page stays nearly whole, earlier ones in short.
import { resolvePositiveIntEnv } from '../ground/env.ts';
import { rememberPage } from './earlierPage.ts';
import {
  isBlank,
  leadingBlanks,
  REFERENCE,
  readLine,
  referenceIn,
  snapshotLineRole,
  walkWithAncestors,
} from './outlineLines.ts';
import { shortOutline } from './shortOutline.ts';

export const MAX_PAGE_SNAPSHOT_CHARS_IN_TRACE = resolvePositiveIntEnv('ZV_MAX_PAGE_SNAPSHOT_CHARS', 60_000);
/**
 * A tenth of the page limit, held between 500 and 12,000 but never above the page limit itself:
 * 60,000 gives 6,000, and 300 gives 300.
 */
export const MAX_PAGE_SNAPSHOT_OUTLINE_CHARS_IN_TRACE = Math.min(
  MAX_PAGE_SNAPSHOT_CHARS_IN_TRACE,
  Math.max(500, Math.min(12_000, Math.floor(MAX_PAGE_SNAPSHOT_CHARS_IN_TRACE / 10))),
);
export const SNAPSHOT_LINE_PREVIEW_CHARS = 360;

/** What an outline keeps. */
export const SNAPSHOT_IMPORTANT_ROLES: ReadonlySet<string> = new Set([
  ...['button', 'checkbox', 'combobox', 'heading', 'link', 'menuitem', 'option', 'radio'],
  ...['searchbox', 'slider', 'spinbutton', 'switch', 'tab', 'textbox'],
]);

/** Only the newest page is "current". */
export type SnapshotPosition = 'current' | 'prior';

/** An earlier page need not repeat what is `known` from elsewhere. */
export function prunePageSnapshotForTrace(
  snapshot: string,
  position: SnapshotPosition,
  known?: ReadonlySet<string>,
): string {
  if (position === 'prior') {
    // An earlier page is shortened even if it is small. The arrow function matters: `map` would
    // hand a bare `compactSnapshotLine` the index as its `maxChars`.
    const lines = rememberPage(shortOutline(snapshot), known).map(line => compactSnapshotLine(line));
    return capSnapshotOutline(lines.join('\n'), MAX_PAGE_SNAPSHOT_OUTLINE_CHARS_IN_TRACE);
  }
  if (snapshot.length <= MAX_PAGE_SNAPSHOT_CHARS_IN_TRACE) return snapshot;
  // An outline of a page with very many controls can still be over the limit, hence the second
  // cut.
  return capSnapshotOutline(buildPageSnapshotOutline(snapshot), MAX_PAGE_SNAPSHOT_CHARS_IN_TRACE);
}

/** Headings, controls and everything with a reference, each inside what encloses it. */
export function buildPageSnapshotOutline(snapshot: string): string {
  const lines = snapshot.split(/\r\n?|\n/).filter(line => !isBlank(line));
  const nodes = lines.map(readLine);
  // Lines that matter by themselves. `selected` holds these and all that encloses them, so the
  // difference of the two sizes is the number of mere containers.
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
    // Has to be asked first, as these lines are in `selected` too and would otherwise lose their
    // names and texts.
    if (direct.has(index)) return [compactSnapshotLine(line)];
    return selected.has(index) ? [compactSnapshotAncestorLine(line)] : [];
  });
  return [header, ...kept].join('\n');
}

const TRIMMED_LINE_NOTE = ' ... [line trimmed]';

export function compactSnapshotLine(line: string, maxChars = SNAPSHOT_LINE_PREVIEW_CHARS): string {
  if (line.length <= maxChars) return line;
  const indent = leadingBlanks(line);
  // Indent and note count towards the limit: with 360 and an indent of 4, 360 - 4 - 19 = 337
  // characters stay. At least 40 are kept, so a very deep line may exceed the limit.
  const kept = Math.max(40, maxChars - indent.length - TRIMMED_LINE_NOTE.length);
  return indent + line.trim().slice(0, kept) + TRIMMED_LINE_NOTE;
}

/**
 * Keeps indent, role and reference of a container; its name and text are dropped.
 */
export function compactSnapshotAncestorLine(line: string): string {
  const reference = referenceIn(line);
  return `${leadingBlanks(line)}- ${snapshotLineRole(line) ?? 'section'}${reference ? ` ${reference}` : ''}:`;
}

/** Cuts between lines, so that no line lies about its element. */
export function capSnapshotOutline(outline: string, maxChars: number): string {
  if (outline.length <= maxChars) return outline;
  const note = `\n[pageSnapshot outline capped from ${outline.length} to ${maxChars} chars for LLM context]`;
  // The note is paid for out of the limit. If not even the first line fits, the note stands alone,
  // and it is longer than a limit smaller than itself.
  const budget = Math.max(0, maxChars - note.length);
  const kept: string[] = [];
  let length = 0;
  for (const line of outline.split('\n')) {
    length += line.length + 1;
    // Stops at the first line that does not fit, so what is kept is an unbroken beginning of the
    // outline.
    if (length > budget) break;
    kept.push(line);
  }
  return kept.join('\n') + note;
}

const INTERACTIVE_ROLE_ATTRIBUTE =
  /\brole=["']?(?:button|checkbox|combobox|link|menuitem|option|radio|searchbox|slider|spinbutton|switch|tab|textbox)\b/i;

/**
 * A role outside the set still counts if the line has a reference or a `role=` attribute of a
 * control. Without a role passed in, it is read from the line.
 */
export function isImportantSnapshotLine(line: string, role = snapshotLineRole(line)): boolean {
  if (role && SNAPSHOT_IMPORTANT_ROLES.has(role)) return true;
  return REFERENCE.test(line) || INTERACTIVE_ROLE_ATTRIBUTE.test(line);
}
