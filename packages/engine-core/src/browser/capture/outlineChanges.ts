// What changed from one outline to the next, for an agent that has read the first: the changed nodes, below the lines
// that lead to them. Where nodes came or went, notes in brackets tell their place among those that stayed.
import { childrenOf, isMisleading, type OutlineNode, writeNode, writeOutline } from './outline.ts';

type Nodes = readonly OutlineNode[];
type Lines = readonly string[];

interface Pair {
  before?: OutlineNode;
  after?: OutlineNode;
}

const NO_LINES: Lines = [];

/** No lines when nothing changed. */
export const writeChanges = (before: Nodes, after: Nodes): Lines => compareLists(before, after, 0, after);

/** `page` is all that there is now. */
function compareLists(old: Nodes, now: Nodes, depth: number, page: Nodes): Lines {
  const [before, after] = [old, now].map(withoutSpacers) as [Nodes, Nodes];
  if (haveSameNodes(before, after)) {
    // Nearly all of a large page passes through here, so nothing is made for what stayed as it was.
    let lines = NO_LINES;
    let last = -1;
    for (let index = 0; index < after.length; index += 1) {
      const changes = compareNodes(before[index]!, after[index]!, depth, page);
      if (changes.length === 0) continue;
      const caption = index === last + 1 ? NO_LINES : captionOf(after[index]!, after[index - 1], depth);
      const hidden = index - last - 1 - caption.length;
      // Lines of a text that are told without those between them read as if these had gone.
      const isText =
        last >= 0 && [after[last]!, after[index]!].every(node => plainTextOf(node) !== undefined);
      const note = hidden > 0 && isText ? [noteAt(depth, `${hidden} unchanged`)] : NO_LINES;
      lines = lines.concat(note, caption, changes);
      last = index;
    }
    return lines;
  }
  const earlier = byKey(unwrap(before, after));
  const later = byKey(after);
  if (isReordered(earlier, later)) {
    // Two things that nobody can name may have changed places, or not be the same ones.
    for (const [key, node] of earlier) if (!refOf(node)) earlier.delete(key);
    // The new order can be all that matters, and only the whole list shows it.
    if (isReordered(earlier, later)) return writeOutline(after, depth);
  }
  const stayed = [...earlier.keys()].filter(key => later.has(key));
  // What a search has left, nobody wants to find out from what has gone.
  const gone = earlier.size - stayed.length;
  const isSearched = stayed.length > 0 && gone > Math.max(after.length, FEW_GONE);
  if (isSearched && after.every(node => ENTRIES.has(roleOf(node)))) return writeOutline(after, depth);

  const lines: string[] = [];
  let run: Pair[] = [];
  const endRun = (): void => {
    lines.push(...writeRun(run, after, depth, page));
    run = [];
  };
  for (const pair of pairUp(earlier, later)) {
    pair.before ??= pair.after && wrap(before, pair.after);
    const changes = writePair(pair, depth, page);
    const caption = changes.length > 0 ? captionOf(pair.after!, run.at(-1)?.after, depth) : NO_LINES;
    if (caption.length > 0) run.pop();
    // Neighbours that went share a line, and so do neighbours that stayed as they were.
    if (changes.length > 0 || !pair.after !== !run[0]?.after) endRun();
    if (changes.length === 0) run.push(pair);
    lines.push(...caption);
    for (const line of changes) lines.push(line);
  }
  endRun();
  // Where only the box around them is another one, there is nothing to tell.
  return lines.every(line => SAYS_UNCHANGED.test(line)) ? NO_LINES : lines;
}

function isReordered(earlier: Map<string, OutlineNode>, later: Map<string, OutlineNode>): boolean {
  const inNewOrder = [...later.keys()].filter(key => earlier.has(key));
  return [...earlier.keys()].filter(key => later.has(key)).some((key, index) => key !== inNewOrder[index]);
}

const SAYS_UNCHANGED = /^ *- \[\d+ unchanged\]$/;
const FEW_GONE = 3;
const ENTRIES = new Set(['row', 'listitem', 'article', 'option', 'treeitem', 'menuitem', 'link']);

/** Nothing tells one from the next, and so one more would seem to change all that come after it. */
const withoutSpacers = (nodes: Nodes): Nodes =>
  nodes.some(isSpacer) ? nodes.filter(node => !isSpacer(node)) : nodes;

const isSpacer = (node: OutlineNode): boolean =>
  typeof node !== 'string' &&
  SPACERS.has(node.role) &&
  !node.ref &&
  childrenOf(node).length === 0 &&
  writeNode(node, 0).join() === `- ${node.role}`;
const SPACERS = new Set(['row', 'rowgroup', 'generic', 'listitem']);

const LONGEST_CAPTION = 60;
const WORD = /\p{L}{2}/u;

/** An amount says little without the unchanged text before it, such as "Total". */
function captionOf(node: OutlineNode, before: OutlineNode | undefined, depth: number): Lines {
  const [value, caption] = [node, before].map(each => each && plainTextOf(each));
  if (!value || !caption || !WORD.test(caption) || caption.length > LONGEST_CAPTION) return NO_LINES;
  return roleOf(node) === 'definition' || !WORD.test(value) ? writeNode(before!, depth) : NO_LINES;
}

const plainTextOf = (node: OutlineNode): string | undefined =>
  typeof node === 'string' || node.name || node.cursor || childrenOf(node).length > 0 ? undefined : node.text;

/**
 * The driver leaves out boxes that hold a single node. So whenever something comes beside the application, such as a
 * dialog, all of it gets a box around it, and it loses that box when the dialog goes. Neither is a change to tell of.
 */
export function unwrap(before: Nodes, after: Nodes): Nodes {
  const here = new Set(after.map(refOf));
  const isBoxOfSome = (node: OutlineNode) =>
    roleOf(node) === 'generic' &&
    childrenOf(node).length > 0 &&
    !here.has(refOf(node)) &&
    (!refOf(node) || holdsOneOf(here, node));
  return before.some(isBoxOfSome)
    ? before.flatMap(node => (isBoxOfSome(node) ? childrenOf(node) : [node]))
    : before;
}

/** The new box as if it had been there before. */
function wrap(before: Nodes, box: OutlineNode): OutlineNode | undefined {
  if (typeof box === 'string' || box.role !== 'generic') return undefined;
  const inside = new Set(childrenOf(box).map(refOf));
  const children = before.filter(node => refOf(node) && inside.has(refOf(node)));
  return children.length > 0 ? { ...box, children } : undefined;
}

const holdsOneOf = (refs: Set<string | undefined>, node: OutlineNode): boolean =>
  childrenOf(node).some(child => refOf(child) !== undefined && refs.has(refOf(child)));

function compareNodes(before: OutlineNode, after: OutlineNode, depth: number, page: Nodes): Lines {
  const inner = compareLists(childrenOf(before), childrenOf(after), depth + 1, page);
  if (inner.length > 0) return [...writeNode(withEnded(before, after), depth), ...inner];
  return saySame(before, after)
    ? NO_LINES
    : [...writeNode(withEnded(before, after), depth), ...tellChosen(after, depth + 1)];
}

/** How an outline tells that a state is over. */
const ENDED: Record<string, string> = {
  selected: 'not selected',
  current: 'not current',
  checked: 'not checked',
  pressed: 'not pressed',
  expanded: 'not expanded',
  disabled: 'enabled',
  hidden: 'shown',
  'cut-off': 'shown',
  'covered-by-bar': 'shown',
};

/** A row that is told again without a word of what it has lost says nothing. */
function withEnded(before: OutlineNode, after: OutlineNode): OutlineNode {
  if (typeof before === 'string' || typeof after === 'string') return after;
  const ended = Object.keys(ENDED).filter(state => before[state] && !after[state]);
  const looks = String(before.looks);
  // The page may say now what only showed before.
  if (before.looks && before.looks !== after.looks && !after[looks]) ended.push(looks);
  return {
    ...after,
    // Often this is all that tells of a thing which is greyed out.
    ...(before.cursor && !after.cursor && { cursor: 'default' }),
    ...Object.fromEntries(ended.map(state => [ENDED[state], true])),
  };
}

/** Without them, a list that only got the focus would look empty. */
function tellChosen(node: OutlineNode, depth: number): Lines {
  const all = childrenOf(node);
  const chosen = all.filter(child => typeof child !== 'string' && child.role === 'option' && child.selected);
  const others = all.length - chosen.length;
  if (chosen.length === 0) return NO_LINES;
  return [...writeOutline(chosen, depth), ...(others > 0 ? [noteAt(depth, `${others} unchanged`)] : [])];
}

function saySame(before: OutlineNode, after: OutlineNode): boolean {
  if (typeof before === 'string' || typeof after === 'string') return before === after;
  for (const name in after) if (before[name] !== after[name] && !saysNothing(name, after)) return false;
  for (const name in before) if (!(name in after) && !saysNothing(name, after)) return false;
  return true;
}

/** Rows show a hand only while the pointer is over them. */
const saysNothing = (name: string, node: OutlineNode): boolean =>
  name === 'children' || isMisleading(name) || (name === 'cursor' && childrenOf(node).length > 0);

/** What went stands where it was. */
function pairUp(earlier: Map<string, OutlineNode>, later: Map<string, OutlineNode>): Pair[] {
  const pairs: Pair[] = [];
  const waiting = earlier.entries();
  const passUntil = (wanted?: string): Pair | undefined => {
    for (let next = waiting.next(); !next.done; next = waiting.next()) {
      const [key, before] = next.value;
      if (key === wanted) return { before };
      pairs.push({ before });
    }
    return undefined;
  };
  for (const [key, after] of later) {
    const pair = earlier.has(key) ? passUntil(key) : undefined;
    pairs.push({ ...pair, after });
  }
  passUntil();
  return pairs;
}

function writePair({ before, after }: Pair, depth: number, page: Nodes): Lines {
  if (!after) return NO_LINES;
  return before ? compareNodes(before, after, depth, page) : writeOutline([after], depth);
}

const noteAt = (depth: number, text: string): string => `${'  '.repeat(depth)}- [${text}]`;

function writeRun(run: Pair[], list: Nodes, depth: number, page: Nodes): Lines {
  if (run.length === 0) return NO_LINES;
  const note = (text: string) => noteAt(depth, text);
  if (run[0]!.after) return [note(`${run.length} unchanged`)];
  // What only got another element around it is still to be seen here.
  const here = refsIn(list);
  const gone = run.map(({ before }) => before!).filter(node => !here.has(refOf(node)));
  const elsewhere = gone.length > 0 ? refsIn(page) : here;
  const moved = gone.filter(node => elsewhere.has(refOf(node)));
  const removed = gone.filter(node => !moved.includes(node));
  return [
    ...(removed.length > 0 ? [note(`removed: ${removed.map(label).join(', ')}`)] : []),
    ...(moved.length > 0 ? [note(`moved away: ${moved.map(label).join(', ')}`)] : []),
  ];
}

const roleOf = (node: OutlineNode): string => (typeof node === 'string' ? 'text' : node.role);
const refOf = (node: OutlineNode): string | undefined => (typeof node === 'string' ? undefined : node.ref);

/** Not its text: whoever looks for a text in the outline must not find one that is gone. */
const label = (node: OutlineNode): string => [roleOf(node), refOf(node)].filter(Boolean).join(' ');

export function haveSameNodes(before: Nodes, after: Nodes): boolean {
  if (before.length !== after.length) return false;
  for (let index = 0; index < after.length; index += 1) {
    const [old, node] = [before[index]!, after[index]!];
    if (refOf(old) !== refOf(node) || roleOf(old) !== roleOf(node)) return false;
  }
  return true;
}

/** A node without a reference is known by its role and its place among those of the same role. */
export function byKey(nodes: Nodes): Map<string, OutlineNode> {
  const counts = new Map<string, number>();
  return new Map(
    nodes.map(node => {
      const role = roleOf(node);
      const count = (counts.get(role) ?? 0) + 1;
      counts.set(role, count);
      return [refOf(node) ?? `${role} ${count}`, node];
    }),
  );
}

function refsIn(nodes: Nodes, refs = new Set<string | undefined>()): Set<string | undefined> {
  for (const node of nodes) {
    const ref = refOf(node);
    if (ref) refs.add(ref);
    refsIn(childrenOf(node), refs);
  }
  return refs;
}
