// The one reader of page outlines. Rules that look for a text on a page have to go by what people read there: the marks
// of the format itself, such as "[active]", the words of an address or "button", are on every page.
import { remembering } from './remembering.ts';

export interface OutlineNode {
  /** In lower case; '' for a line that is no node of an outline, and then all of it is `text`. */
  role: string;
  /** What the element is called. */
  name: string;
  /** The text of a paragraph, or what a field holds. */
  value: string;
  /** Name and value, as people read them one after the other. */
  text: string;
  /** Such as "checked", "disabled" or "level=2"; never what changes with the focus or the pointer. */
  states: readonly string[];
  url?: string;
  placeholder?: string;
  depth: number;
}

/** A message that came and went between two pictures. Nobody sees it now; its state tells when that was. */
export const PASSING_MESSAGE_ROLE = 'transient';
const PASSING_MESSAGE = /^\u26a1 transient: "([^"]*)" ?(.*)$/;

/** Who cuts outlines, or tells only what changed, says so in brackets. */
const NOTE = /^(?:- )?\[.*\]$/;
/** How the page was left since the last picture: words of addresses, and none of the page. */
const STEP = /^(?:navigated to |hash changed to |scrolled by )/;
/** Nearly all lines are: neither a note, nor a property of the node above. */
const PLAIN_NODE = /^- [a-z]/i;
const PROPERTY = /^- \/(\w+): ?(.*)$/;
const ROLE = /^[a-z][\w-]*(?=[ :]|$)/i;
// Without quotation marks inside, so that a line of nothing but marks is read once and not once for each of them.
const STATES = '(?: \\[[^"[\\]]{1,200}\\])';
const ENDING = '(?::(?: (.*))?)?$';
const BEHIND_NAME = new RegExp(`"(${STATES}*)${ENDING}`, 'y');
const BEHIND_NAME_WITH_STATES = new RegExp(`"(${STATES}+)${ENDING}`, 'y');
const BEHIND_ROLE = new RegExp(`(${STATES}*)${ENDING}`, 'y');
const PASSING_STATE = /^(?:ref=|cursor=|active$)/;
/** Most elements have no state but these. */
const HANDLES = /^(?: \[ref=\w*\])?(?: \[cursor=\w*\])?$/;

/** Every claim looks at the same few screens again. This holds ten long ones. */
const REMEMBERED_CHARS = 800_000;

/** Its nodes from top to bottom. Lines that are not part of an outline come as nodes without a role. */
export const readOutline: (outline: string) => readonly OutlineNode[] = remembering(
  REMEMBERED_CHARS,
  readLines,
);

// ---- Reading

function readLines(outline: string): OutlineNode[] {
  const nodes: OutlineNode[] = [];
  for (const line of outline.split(outline.includes('\r') ? /\r\n?|\n/ : '\n')) {
    const content = line.trim();
    if (content === '') continue;
    const isNode = PLAIN_NODE.test(content);
    if (!isNode && (NOTE.test(content) || STEP.test(content))) continue;
    const depth = depthOf(line);
    const [, property, value = ''] = (!isNode && PROPERTY.exec(content)) || [];
    if (!property) {
      const node = readNode(content, depth);
      if (!raiseCents(nodes, node)) nodes.push(node);
    } else if (property === 'url' || property === 'placeholder') {
      const owner = nodes.at(-1);
      if (owner && owner.depth < depth) owner[property] = unquote(value);
    }
  }
  const seen = withoutUnseen(nodes);
  const told: OutlineNode[] = [];
  let isTold = false;
  for (const [index, node] of seen.entries()) {
    const hasText = isOnlyText(seen, index + 1);
    if (!isTold) told.push(hasText ? withValue(node, seen[index + 1]!.value) : node);
    isTold = hasText;
  }
  return told;
}

/** Closed drawers and dialogs, and messages that have faded, with all that is in them. */
function withoutUnseen(nodes: readonly OutlineNode[]): readonly OutlineNode[] {
  let unseen = Number.POSITIVE_INFINITY;
  return nodes.filter(({ depth, states }) => {
    if (depth <= unseen) unseen = states.includes('looks=hidden') ? depth : Number.POSITIVE_INFINITY;
    return unseen === Number.POSITIVE_INFINITY;
  });
}

/** Shops write "€12" and small cents behind it in an element of their own. Apart, both would be other amounts. */
function raiseCents(nodes: OutlineNode[], { role, value }: OutlineNode): boolean {
  const last = nodes.at(-1);
  if (role !== 'superscript' || !/^\d\d$/.test(value) || !last || !/\d[.,]?$/.test(last.value)) return false;
  const raised = value.replace(/\d/g, digit => '⁰¹²³⁴⁵⁶⁷⁸⁹'[Number(digit)]!);
  nodes[nodes.length - 1] = withValue(last, last.value + raised);
  return true;
}

function depthOf(line: string): number {
  const blanks = line.slice(0, line.length - line.trimStart().length);
  const width = blanks.includes('\t') ? blanks.replaceAll('\t', '  ').length : blanks.length;
  return Math.floor(width / 2);
}

/** An element with an address or a placeholder has its text in a line below, though nothing else is in it. */
function isOnlyText(nodes: readonly OutlineNode[], index: number): boolean {
  const [parent, node, next] = [nodes[index - 1], nodes[index], nodes[index + 1]];
  if (node?.role !== 'text' || !parent?.role || parent.value || parent.depth >= node.depth) return false;
  return !next || next.depth < node.depth;
}

function readNode(content: string, depth: number): OutlineNode {
  const parts = content.startsWith('- ') ? readParts(withoutQuotedKey(content.slice(2))) : undefined;
  if (parts) {
    const { role, name, states, value } = parts;
    return { role: role.toLowerCase(), name, value, text: inWords(name, value), states, depth };
  }
  const [, passing, history] = PASSING_MESSAGE.exec(content) ?? [];
  const [role, value] = passing === undefined ? ['', content] : [PASSING_MESSAGE_ROLE, passing];
  return { role, name: '', value, text: value, states: history ? [history] : [], depth };
}

const withValue = (node: OutlineNode, value: string): OutlineNode => ({
  ...node,
  value,
  text: inWords(node.name, value),
});

const inWords = (name: string, value: string): string =>
  name === value || !name ? value : value ? `${name} ${value}` : name;

function readParts(content: string) {
  const role = ROLE.exec(content)?.[0];
  if (!role) return undefined;
  const start = role.length + 2;
  if (!content.startsWith(' "', role.length)) {
    const match = matchAt(BEHIND_ROLE, content, role.length);
    return match && { role, name: '', ...match };
  }
  // A name may hold quotation marks and colons itself. Only the format has states behind one.
  for (const pattern of [BEHIND_NAME_WITH_STATES, BEHIND_NAME]) {
    for (let end = content.indexOf('"', start); end >= 0; end = content.indexOf('"', end + 1)) {
      const match = matchAt(pattern, content, end);
      if (match) return { role, name: unescapeQuotes(content.slice(start, end)), ...match };
    }
  }
  return undefined;
}

function matchAt(pattern: RegExp, content: string, position: number) {
  pattern.lastIndex = position;
  const match = pattern.exec(content);
  if (!match) return undefined;
  const [, states = '', value = ''] = match;
  return { states: HANDLES.test(states) ? [] : statesIn(states), value: unquote(value) };
}

const statesIn = (marks: string): string[] =>
  marks
    .slice(2, -1)
    .split('] [')
    .filter(state => !PASSING_STATE.test(state));

// ---- Quoting

/** Some writers put all before the colon into single quotation marks, once it holds a colon itself. */
function withoutQuotedKey(content: string): string {
  if (!content.startsWith("'")) return content;
  const key = /^'((?:[^']|'')*)'(?=:|$)/.exec(content);
  return key ? key[1]!.replaceAll("''", "'") + content.slice(key[0].length) : content;
}

/** Only when the marks enclose all of it: not `"Fast" and "cheap"`. */
function unquote(value: string): string {
  const text = value.trim();
  const inside = text.startsWith('"') ? /^"((?:[^"\\]|\\.)*)"$/.exec(text)?.[1] : undefined;
  return inside === undefined ? text : unescapeQuotes(inside);
}

/** Who escapes quotation marks escapes backslashes, too; without either, a backslash is the page's own. */
const unescapeQuotes = (text: string): string =>
  text.includes('\\"') ? text.replace(/\\(["\\])/g, '$1') : text;
