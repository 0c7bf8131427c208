// An outline as models read it: every line is paid for with every request, and browsers tell much of a page twice.
import { remembering } from '../reading/remembering.ts';

interface OutlineLine {
  text: string;
  indent: number;
  /** What a control is called; empty without a name. */
  name: string;
  isControl: boolean;
}

/** Of notes in brackets, which stand among nodes, only the place matters. */
const NODE = /^(\s*)- (?:'?(\w+|\/\w+:)(?: "((?:[^"\\]|\\.)*)")?)?/;
const CONTROL =
  /^(?:button|link|menuitem\w*|tab|option|checkbox|radio|switch|combobox|searchbox|textbox|spinbutton|slider)$/;
/** Holds others, and says nothing itself. */
const BARE_BOX = /^\s*- generic(?: \[ref=[^\]]*\])?:$/;
const ROW_GROUP = /^\s*- rowgroup(?: \[ref=[^\]]*\])?:$/;
const SPACER = /^\s*- (?:row|rowgroup|generic|listitem|generic \[ref=[^\]]*\])$/;
/** What is drawn on a control that has a name. */
const ICON = /^\s*- img "(?:icon|image)"(?: \[ref=[^\]]*\])?$/i;
const EMPTY_ADDRESS = /^\s*- \/url: (?:""|"?#"?|javascript:.*)?\s*$/;
const PLAIN_TEXT = /^\s*- (?:text|generic|strong|emphasis|paragraph)(?: \[ref=[^\]]*\])?: (.+)$/;

/** A page is shortened when it comes, and once more when the agent leaves it. */
const CHARS_REMEMBERED = 250_000;

export const shortOutline = remembering(CHARS_REMEMBERED, outline => {
  const lines = outline.split('\n').map(readLine);
  const kept: string[] = [];
  /** Those that enclose the next line. `shift` is how far it moves to the left. */
  const open: (OutlineLine & { shift: number })[] = [];
  for (const [index, line] of lines.entries()) {
    if (line.indent < 0) {
      open.length = 0;
      kept.push(line.text);
      continue;
    }
    while ((open.at(-1)?.indent ?? -1) >= line.indent) open.pop();
    const parent = open.at(-1);
    const shift = parent?.shift ?? 0;
    if (EMPTY_ADDRESS.test(line.text) || SPACER.test(line.text) || isSaidBy(open, line)) continue;
    if (parent?.name && ICON.test(line.text)) continue;
    if (isCaptionOf(line, lines[index - 1]) || isCaptionOf(line, lines[index + 1])) continue;
    const isIdle =
      ROW_GROUP.test(line.text) ||
      ((BARE_BOX.test(line.text) || isEcho(line, lines[index + 1])) && hasOneChild(lines, index));
    open.push({ ...line, shift: isIdle ? shift + 2 : shift });
    if (isIdle) continue;
    const text = line.isControl ? line.text.replace(' [cursor=pointer]', '') : line.text;
    kept.push(text.slice(Math.min(shift, line.indent)));
  }
  const told: string[] = [];
  for (const line of kept.toReversed()) {
    // All that it held was left out.
    const isEmpty = HEAD.test(line) && depthOf(told.at(-1) ?? '') <= depthOf(line);
    const left = isEmpty ? line.slice(0, -1) : line;
    if (!isEmpty || !SPACER.test(left)) told.push(left);
  }
  return told.reverse().join('\n');
});

const HEAD = /^\s*- \w+(?: "(?:[^"\\]|\\.)*")?(?: \[[^\]]*\])*:$/;
const depthOf = (line: string): number => line.length - line.trimStart().length;

function readLine(text: string): OutlineLine {
  const [, blanks, role = '', name = ''] = NODE.exec(text) ?? [];
  return { text, name, indent: blanks?.length ?? -1, isControl: CONTROL.test(role) };
}

/** The name of a control is mostly made of the texts in it. */
function isSaidBy(enclosing: readonly OutlineLine[], { text }: OutlineLine): boolean {
  const [, said] = PLAIN_TEXT.exec(text) ?? [];
  if (!said) return false;
  const { name = '' } = enclosing.findLast(({ isControl }) => isControl) ?? {};
  // Whole words: a "1" beside a name with "10" in it is news.
  return ` ${name} `.includes(` ${said.replace(/^"(.*)"$/, '$1')} `);
}

/** Toolbars give the box around a button the button's name. */
function isEcho({ text, name, isControl }: OutlineLine, inner: OutlineLine | undefined): boolean {
  if (!name || isControl || !inner?.isControl || inner.name !== name) return false;
  return (text.match(STATE) ?? []).every(state => inner.text.includes(state));
}
const STATE = / \[(?!ref=|cursor=)[^\]]*\]/g;

const CAPTION = /^\s*- (?:generic|text)(?: \[(?:ref|cursor)=[^\]]*\])*: (.+)$/;

/** Forms have the name of a field beside it. */
function isCaptionOf({ text, indent }: OutlineLine, beside: OutlineLine | undefined): boolean {
  if (!beside?.isControl || !beside.name || beside.indent !== indent) return false;
  return CAPTION.exec(text)?.[1] === beside.name;
}

function hasOneChild(lines: readonly OutlineLine[], index: number): boolean {
  const { indent } = lines[index]!;
  let children = 0;
  for (let next = index + 1; next < lines.length && lines[next]!.indent > indent; next++) {
    if (lines[next]!.indent === lines[index + 1]!.indent && ++children > 1) return false;
  }
  return children === 1;
}
