// An outline as agents read it, each record of a table or a list on a line of its own.
import { foldRecords } from '../reading/foldedOutline.ts';
import { shortOutline } from './shortOutline.ts';

/** Their words name them, if anybody wants to click them at all. Those of an editor do not last. */
const TEXT =
  /^\s*- (?:(?:generic|paragraph|strong|emphasis|superscript|time|code|term|definition)(?: \[(?!editable)[^\]]*\])*: .*[\p{L}\p{N}]|'?heading )/u;
const CELL = /^\s*- '?(?:cell|gridcell|columnheader|rowheader) ("(?:[^"\\]|\\.)*")/;
const NAME = /^\s*- '?\w+ ("(?:[^"\\]|\\.)*")/;
/** Short enough for a label. Numbers are often the same, and nobody clicks them. */
const WORDS = /^\s*- \w+(?: \[[^\]]*\])*: (\D{1,30})$/;
const RECORD = /^\s*- (?:row|listitem|article)\b/;
const HANDLE = / \[ref=[^\]]*\](?=:|'|$)/;
/** With nothing else in it. */
const LINK = /^(( *)- .*):\n\2 {2}- \/url: (.*)$(?!\n\2 {2})/gm;

/** What only tells of changes names by its handles what they happened to: a message, or a record as a whole. */
export function tellOutline(outline: string, isWhole: boolean): string {
  const lines = shortOutline(outline).replace(LINK, '$1 → $3').split('\n');
  const told = foldRecords(withoutIdleHandles(lines, isWhole))
    .filter(line => !NOTHING.test(line))
    .map(line => line.replace(EMPTY_CELLS, tellRange))
    .join('\n');
  return told.replace(EMPTY_ROWS, tellRows);
}

/** The hours of a week. */
const EMPTY_ROW = String.raw`- row \[ref=\w+\]:(?: \|? ?(?:cell \[ref=\w+\]|\d+ cells, \[ref=\w+\] to \[ref=\w+\]))+`;
const EMPTY_ROWS = new RegExp(`^( *)${EMPTY_ROW}(?:\\n\\1${EMPTY_ROW}){7,}$`, 'gm');

function tellRows(lines: string, indent: string): string {
  const refs = [...lines.matchAll(/- row (\[ref=\w+\])/g)].map(([, ref]) => ref);
  return `${indent}- ${refs.length} rows of empty cells, ${refs[0]} to ${refs.at(-1)}`;
}

/** Calendars are full of them, and each is a place to put something. */
const EMPTY_CELLS = /(?:cell \[ref=\w+\] \| ){3,}cell \[ref=\w+\]/g;
const NOTHING = /^\s*- row: cell(?: \| cell)*$/;

function tellRange(cells: string): string {
  const refs = [...cells.matchAll(/(\w+?)(\d+)\]/g)].map(([, prefix, number]) => ({
    prefix,
    number: Number(number),
  }));
  const [first, last] = [refs[0]!, refs.at(-1)!];
  const isRow = refs.every(
    ({ prefix, number }, index) => prefix === first.prefix && number === first.number + index,
  );
  return isRow
    ? `${refs.length} cells, [ref=${first.prefix}${first.number}] to [ref=${last.prefix}${last.number}]`
    : cells;
}

function withoutIdleHandles(lines: readonly string[], isWhole: boolean): string[] {
  const named = new Map<string, number>();
  for (const line of lines) {
    const [, name] = NAME.exec(line) ?? WORDS.exec(line) ?? [];
    if (name) named.set(name, (named.get(name) ?? 0) + 1);
  }
  const isSaidTwice = (line: string) => (named.get(WORDS.exec(line)?.[1] ?? '') ?? 0) > 1;
  const isIdle = (line: string) =>
    TEXT.test(line) ? !isSaidTwice(line) : named.get(CELL.exec(line)?.[1] ?? '') === 1;
  let record = Number.POSITIVE_INFINITY;
  return lines.map(line => {
    const depth = line.length - line.trimStart().length;
    if (depth <= record) record = RECORD.test(line) ? depth : Number.POSITIVE_INFINITY;
    const isTold = isWhole || depth > record;
    return isTold && isIdle(line) ? line.replace(HANDLE, '') : line;
  });
}
