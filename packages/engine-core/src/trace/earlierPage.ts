// A page that the agent has left, as it remembers it: all that stood there, without the handles of its controls, which are
// dead, and without the boxes around them.

import { remembering } from '../reading/remembering.ts';

export const EARLIER_PAGE_NOTE = '[Earlier page, in short]';

interface Line {
  told: string;
  isNode: boolean;
  indent: number;
  /** The line that encloses it. */
  box?: Line;
  stays: boolean;
}

const NODE = /^(\s*)- (.*)$/;
const HANDLES = / \[(?:ref=[^\]]*|cursor=pointer|active)\]/g;
/** Boxes without a name or a text of their own, but for those that tell one item of a list from the next. */
const BARE_BOX = /^(?:generic|paragraph|text|none|main|list|group|rowgroup|tablist|tabpanel):?$/;
const ADDRESS = /^\/\w+:/;
/** Where changes were told, these speak of nodes that only their handles name. */
const NOTE_ON_CHANGES = /^\[(?:\d+ unchanged|removed: .*|moved away: .*)\]$/;
/** Tells one item from the next, and nothing else. */
const SEPARATOR = /^\w+:?$/;
/** "cell: 12.50" and the like. */
const BARE_VALUE = /^\w+(?: \[[^\]]*\])*:? [^\p{L}]*\d[^\p{L}]*$/u;

/** Without what is `known` from elsewhere. */
export function rememberPage(outline: string, known?: ReadonlySet<string>): string[] {
  const lines = linesOf(outline);
  if (known) leaveOut(known, lines);
  return lines.filter(({ stays }) => stays).map(toText);
}

function leaveOut(known: ReadonlySet<string>, lines: readonly Line[]): void {
  const boxesWithNews = new Set<Line | undefined>();
  for (const [index, line] of lines.entries()) {
    const { told, isNode, box } = line;
    const isValue = BARE_VALUE.test(told);
    if (known.has(told)) {
      // The same amount may stand anywhere. What it means, the lines around it tell.
      line.stays = isValue && boxesWithNews.has(box);
    } else if (SEPARATOR.test(told)) {
      line.stays = false;
    } else if (isNode) {
      boxesWithNews.add(box);
      if (isValue) keepLabel(lines, index);
    }
  }
  for (const line of lines) {
    if (line.stays) for (let { box } = line; box; box = box.box) box.stays ||= SEPARATOR.test(box.told);
  }
}

function keepLabel(lines: readonly Line[], value: number): void {
  for (let index = value - 1; index >= 0; index--) {
    const line = lines[index]!;
    if (line.stays) return;
    line.stays = true;
    if (!BARE_VALUE.test(line.told)) return;
  }
}

/** Each page is compared with the next ten. */
const CHARS_COMPARED = 200_000;

/** What an earlier page need not repeat. */
export const linesOnPage = remembering(CHARS_COMPARED, (outline): string[] =>
  outline.split('\n').map(text => text.slice(text.indexOf('- ') + 2).replace(HANDLES, '')),
);

function linesOf(outline: string): Line[] {
  const lines: Line[] = [];
  /** The innermost one that may enclose the next line. */
  let box: Line | undefined;
  for (const text of outline.split('\n')) {
    const [, blanks = '', node] = NODE.exec(text) ?? [];
    if (node === undefined) {
      if (text.trim() !== '') lines.push({ told: text, isNode: false, indent: 0, stays: true });
      continue;
    }
    while (box && box.indent >= blanks.length) box = box.box;
    const told = node.replace(HANDLES, '');
    if (BARE_BOX.test(told) || ADDRESS.test(told) || NOTE_ON_CHANGES.test(told)) continue;
    box = { told, isNode: true, indent: blanks.length, box, stays: true };
    lines.push(box);
  }
  return lines;
}

function toText({ told, isNode, box }: Line): string {
  let depth = 0;
  for (let each = box; each; each = each.box) if (each.stays) depth += 1;
  return isNode ? `${'  '.repeat(depth)}- ${told}` : told;
}
