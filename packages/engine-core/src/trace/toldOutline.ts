// An outline as agents read it, each record of a table or a list on a line of its own.
import { foldRecords } from '../reading/foldedOutline.ts';
import { shortOutline } from './shortOutline.ts';

/** Their words name them, if anybody wants to click them at all. */
const TEXT =
  /^\s*- (?:(?:generic|paragraph|strong|emphasis|superscript|time|code|term|definition)(?: \[[^\]]*\])*: .*[\p{L}\p{N}]|'?heading )/u;
const CELL = /^\s*- '?(?:cell|gridcell|columnheader|rowheader) ("(?:[^"\\]|\\.)*")/;
const NAME = /^\s*- '?\w+ ("(?:[^"\\]|\\.)*")/;
const HANDLE = / \[ref=[^\]]*\](?=:|'|$)/;
/** With nothing else in it. */
const LINK = /^(( *)- .*):\n\2 {2}- \/url: (.*)$(?!\n\2 {2})/gm;

/** What only tells of changes names by its handles what they happened to. */
export function tellOutline(outline: string, isWhole: boolean): string {
  const lines = shortOutline(outline).replace(LINK, '$1 → $3').split('\n');
  return foldRecords(isWhole ? withoutIdleHandles(lines) : lines).join('\n');
}

function withoutIdleHandles(lines: readonly string[]): string[] {
  const named = new Map<string, number>();
  for (const line of lines) {
    const [, name] = NAME.exec(line) ?? [];
    if (name) named.set(name, (named.get(name) ?? 0) + 1);
  }
  const isIdle = (line: string) => TEXT.test(line) || named.get(CELL.exec(line)?.[1] ?? '') === 1;
  return lines.map(line => (isIdle(line) ? line.replace(HANDLE, '') : line));
}
