// An outline in fewer lines: each record of a table or a list on its own one, as people read it. A model then sees whose
// value it is, and pays for a third of the text.

/** They hold what belongs together. */
const RECORD = /^\s*- (?:row|listitem|article|gridcell|cell|group|radiogroup|tablist|combobox|listbox)\b.*:$/;
/** Marks of what is plain text inside a record. */
const PLAIN = /^(?:(?:text|paragraph|generic): |cell (?="))/;
/** Boxes without a name, and addresses that lead nowhere. Of what may be clicked the handle stays. */
const EMPTY =
  /^(?:\w+:|(?:generic|paragraph|(?:grid)?cell|row|rowgroup|table|list|listitem|group) \[ref=[^\]]*\]:|\/url: #)$/;
/** By which agents name what they use. */
const MARKS = / \[(?:ref|cursor)=[^\]]*\]/g;
const LONGEST_RECORD = 300;

const depthOf = (line: string): number => line.length - line.trimStart().length;

export function foldRecords(lines: readonly string[]): string[] {
  const folded: string[] = [];
  for (let index = 0; index < lines.length; index += 1) {
    const record = RECORD.test(lines[index]!) ? readRecord(lines, index) : undefined;
    folded.push(record?.line ?? lines[index]!);
    if (record) index = record.last;
  }
  return folded;
}

/** Nothing when it is too long to be read at a glance. */
function readRecord(lines: readonly string[], start: number): { line: string; last: number } | undefined {
  const depth = depthOf(lines[start]!);
  const parts: string[] = [];
  let length = 0;
  let last = start;
  let hasInner = false;
  while (last + 1 < lines.length && depthOf(lines[last + 1]!) > depth) {
    last += 1;
    if (ENTRY.test(lines[last]!)) {
      // On one line, those of a menu in a menu would seem to lie side by side.
      if (hasInner) return undefined;
      hasInner = true;
    }
    const part = lines[last]!.trim().replace(/^- /, '');
    if (EMPTY.test(part)) continue;
    parts.push(part.replace(PLAIN, '').replace(/:$/, ''));
    length += parts.at(-1)!.replace(MARKS, '').length;
    if (length > LONGEST_RECORD) return undefined;
  }
  return { line: `${lines[start]} ${parts.join(' | ')}`.trimEnd(), last };
}

// ---- Tables that are made of plain boxes

const BOX = /^\s*- generic(?: \[[^\]]*\])*:$/;
/** A mere box, or an address. */
const SILENT = /^\s*- (?:(?:generic|text)(?: \[[^\]]*\])*:?|\/url: .*)$/;
const ENTRY = /^\s*- (?:row|listitem|article)\b/;
/** So many alike make a table. */
const LEAST_ROWS = 3;

interface Box {
  depth: number;
  start: number;
  parent: string;
  texts: number;
  length: number;
  /** On one line with each other, nobody could tell whose box is ticked. */
  holdsRecords?: boolean;
}

/** Calls their rows "group", so that they are records, too: of boxes without a role nothing else tells where one ends. */
export function markRows(outline: string): string {
  const lines = outline.split('\n');
  const rows = new Map<string, number[]>();
  /** The boxes that are still open, outermost first. */
  const open: Box[] = [];
  const close = (depth: number) => {
    while ((open.at(-1)?.depth ?? -1) >= depth) {
      const { start, parent, texts, length, holdsRecords } = open.pop()!;
      if (texts > 1 && ENTRY.test(lines[start]!)) for (const box of open) box.holdsRecords = true;
      const isRow = BOX.test(lines[start]!) && texts > 1 && length <= LONGEST_RECORD && !holdsRecords;
      if (isRow) rows.set(parent, [...(rows.get(parent) ?? []), start]);
    }
  };
  for (const [index, line] of lines.entries()) {
    const depth = depthOf(line);
    close(depth);
    if (!SILENT.test(line)) {
      const { length } = line.trim().replace(MARKS, '');
      for (const box of open) {
        box.texts += 1;
        box.length += length;
      }
    }
    if (line.endsWith(':')) {
      open.push({ depth, start: index, parent: `${open.at(-1)?.start}`, texts: 0, length: 0 });
    }
  }
  close(0);
  for (const starts of rows.values()) {
    if (starts.length < LEAST_ROWS) continue;
    for (const start of starts) lines[start] = lines[start]!.replace('- generic', '- group');
  }
  return lines.join('\n');
}
