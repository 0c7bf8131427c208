// A page that the agent has left, as it remembers it: all that stood there, without the handles of its controls, which are
// dead, and without the boxes around them.

import { remembering } from '../reading/remembering.ts';

export const EARLIER_PAGE_NOTE = '[Earlier page, in short]';

interface Line {
  told: string;
  isNode: boolean;
  enclosing: Line[];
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
    const { told, isNode, enclosing } = line;
    const isValue = BARE_VALUE.test(told);
    if (known.has(told)) {
      // The same amount may stand anywhere. What it means, the lines around it tell.
      line.stays = isValue && boxesWithNews.has(enclosing.at(-1));
    } else if (SEPARATOR.test(told)) {
      line.stays = false;
    } else if (isNode) {
      boxesWithNews.add(enclosing.at(-1));
      if (isValue) keepLabel(lines, index);
    }
  }
  for (const { stays, enclosing } of lines) {
    if (stays) for (const box of enclosing) box.stays ||= SEPARATOR.test(box.told);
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
  /** Boxes that enclose the next line, with how far they were indented. */
  const open: { indent: number; line: Line }[] = [];
  return outline.split('\n').flatMap((text): Line[] => {
    const [, blanks = '', node] = NODE.exec(text) ?? [];
    if (node === undefined) {
      return text.trim() === '' ? [] : [{ told: text, isNode: false, enclosing: [], stays: true }];
    }
    while ((open.at(-1)?.indent ?? -1) >= blanks.length) open.pop();
    const told = node.replace(HANDLES, '');
    if ([BARE_BOX, ADDRESS, NOTE_ON_CHANGES].some(idle => idle.test(told))) return [];
    const line = { told, isNode: true, enclosing: open.map(box => box.line), stays: true };
    open.push({ indent: blanks.length, line });
    return [line];
  });
}

const toText = ({ told, enclosing, isNode }: Line): string =>
  !isNode ? told : `${'  '.repeat(enclosing.filter(({ stays }) => stays).length)}- ${told}`;
