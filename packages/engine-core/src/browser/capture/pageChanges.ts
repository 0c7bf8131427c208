// What is other on a page than when it was last looked at, thing by thing. The outline's own changes are written for an
// agent that knows the rest; these stand for themselves, so that a rule can hold them against what an agent claims.
import type { PageChange } from '../../contracts/browserService.ts';
import { firstChanges } from '../../evidence/claims/changes.ts';
import { contentWords } from '../../evidence/claims/sharedWords.ts';
import { childrenOf, type OutlineElement, type OutlineNode } from './outline.ts';
import { numberOfNameless } from './references.ts';

/** Focus is no change: whatever is clicked gets it. */
const STATES = ['checked', 'pressed', 'selected', 'current', 'expanded', 'disabled', 'invalid'];
const FIELDS = new Set(['textbox', 'searchbox', 'combobox', 'spinbutton', 'slider']);
/** In a list they often have no name: the entry says what they are for. */
const BOXES = new Set(['checkbox', 'radio', 'switch']);
/** They come and go as a whole. */
const WHOLES = new Set([
  'row',
  'listitem',
  'treeitem',
  'article',
  'dialog',
  'alertdialog',
  'alert',
  'status',
]);
/** Their names only repeat what stands in them. */
const NAMED_BY_CONTENT = new Set(['row', 'cell', 'gridcell', 'listitem', 'treeitem', 'article', 'option']);

const MOST_CHANGES = 30;
const LONGEST_TEXT = 160;
const MOST_TOLD_IN_ORDER = 6;

interface Whole {
  role: string;
  texts: string[];
}

interface Thing {
  role: string;
  name: string;
  /** What a field holds. */
  value?: string;
  states: string;
  ref?: string;
  whole?: Whole;
  /** It is called so, and does not say so. */
  isTitled?: boolean;
}

interface Pair {
  before: number;
  after: number;
}

/** `isSameDocument` says that the references of both outlines mean the same elements. */
export function findChanges(
  before: readonly OutlineNode[],
  after: readonly OutlineNode[],
  isSameDocument: boolean,
): PageChange[] {
  const [earlier, later] = withoutEnds(thingsIn(before), thingsIn(after));
  const pairs = pairUp(earlier, later, isSameDocument);
  const gone = leftOver(
    earlier,
    pairs.map(pair => pair.before),
  );
  const came = leftOver(
    later,
    pairs.map(pair => pair.after),
  );
  const [uncovered, covered] = [takeOutHidden(came, before), takeOutHidden(gone, after)];
  const replaced = findReplaced(gone, came, pairs);
  const changes = [
    ...asChanges(came, 'came'),
    ...replaced.map(([old, thing]) => became('text', thing, old.name, thing.name)),
    ...pairs.flatMap(pair => compare(earlier[pair.before]!, later[pair.after]!)),
    ...asChanges(gone, 'gone'),
    ...findMoved(pairs, later),
    // Where a view closes that filled the window, all of the page comes back, and its news must not get lost in that.
    ...asChanges(uncovered, 'came'),
    ...asChanges(covered, 'gone'),
  ];
  return firstChanges(changes, MOST_CHANGES);
}

// ---- The things on a page ----

/** Each outline is compared twice: with the one before it, and with the next. */
function thingsIn(nodes: readonly OutlineNode[]): Thing[] {
  const known = thingsOf.get(nodes);
  if (known) return known;
  const things: Thing[] = [];
  thingsOf.set(nodes, things);
  const read = (node: OutlineNode, whole: Whole | undefined): void => {
    if (typeof node === 'string') {
      add({ role: 'text', name: node, states: '', whole });
      return;
    }
    const { role, ref } = node;
    // A drawer beside the page comes when it slides in.
    if (node.looks === 'hidden') return;
    // They are called by their classes, which come and go with every look.
    if (ref && numberOfNameless(ref) !== undefined) return;
    const inside = WHOLES.has(role) ? { role, texts: [] } : whole;
    const isField = FIELDS.has(role);
    const name = nameOf(node, isField);
    let states = '';
    for (const state of STATES) if (node[state]) states += states ? ` ${state}` : state;
    const value = isField ? { value: cut(String(node.text ?? '')) } : {};
    const isTitled = role === 'generic' && Boolean(node.name);
    if (name || states || isField || BOXES.has(role))
      add({ role, name, states, ref, whole: inside, isTitled, ...value });
    for (const child of childrenOf(node)) read(child, inside);
  };
  const add = (thing: Thing): void => {
    thing.name = cut(thing.name);
    things.push(thing);
    if (thing.name) thing.whole?.texts.push(thing.name);
  };
  for (const node of nodes) read(node, undefined);
  return things;
}

function nameOf(node: OutlineElement, isField: boolean): string {
  const { role, name = '', text = '' } = node;
  const isRepeated = NAMED_BY_CONTENT.has(role) && childrenOf(node).length > 0;
  return [isRepeated ? '' : name, isField ? '' : text].filter(Boolean).join(' ');
}

const cut = (text: string): string => (text.length > LONGEST_TEXT ? text.slice(0, LONGEST_TEXT) : text);

const thingsOf = new WeakMap<readonly OutlineNode[], Thing[]>();

/** Nearly all of a large page stays as it is, and what changes stands together. */
function withoutEnds(
  before: readonly Thing[],
  after: readonly Thing[],
): [readonly Thing[], readonly Thing[]] {
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && isEqual(before[start]!, after[start]!)) start += 1;
  let end = 0;
  while (end < most - start && isEqual(before.at(-1 - end)!, after.at(-1 - end)!)) end += 1;
  // A row is compared as a whole: the button at its end looks like that of any other.
  const isInside = (things: readonly Thing[], index: number): boolean =>
    things[index]?.whole !== undefined && things[index]?.whole === things[index - 1]?.whole;
  while (start > 0 && (isInside(before, start) || isInside(after, start))) start -= 1;
  while (end > 0 && (isInside(before, before.length - end) || isInside(after, after.length - end))) end -= 1;
  return [before.slice(start, before.length - end), after.slice(start, after.length - end)];
}

const isEqual = (one: Thing, other: Thing): boolean =>
  one.role === other.role &&
  one.name === other.name &&
  one.value === other.value &&
  one.states === other.states;

// ---- Which of them are the same ----

function pairUp(earlier: readonly Thing[], later: readonly Thing[], isSameDocument: boolean): Pair[] {
  const textOf = ({ role, name }: Thing) => `${role} ${name}`;
  const titles = new Map([...titlesOf(earlier), ...titlesOf(later)]);
  const keys: ((thing: Thing) => string | undefined)[] = [
    // Of several equal buttons, the one in the same row is the same.
    thing => thing.whole && `${textOf(thing)} ${thing.whole.texts.join(' ')}`,
    // What is equal in other rows is not the same, or each page of a list would seem to rewrite the last one.
    thing => textOf(thing) + (thing.whole ? ` ${titles.get(thing.whole)}` : ''),
  ];
  if (isSameDocument) keys.unshift(({ ref }) => ref);
  const pairs: Pair[] = [];
  let [left, right] = [[...earlier.keys()], [...later.keys()]];
  for (const keyOf of keys) {
    const waiting = Map.groupBy(left, index => keyOf(earlier[index]!));
    for (const after of right) {
      const key = keyOf(later[after]!);
      const before = key === undefined ? undefined : waiting.get(key)?.shift();
      if (before !== undefined) pairs.push({ before, after });
    }
    const taken = [new Set(pairs.map(pair => pair.before)), new Set(pairs.map(pair => pair.after))];
    left = left.filter(index => !taken[0]!.has(index));
    right = right.filter(index => !taken[1]!.has(index));
  }
  return pairs.toSorted((one, other) => one.after - other.after);
}

/** What sets each row apart from the others. */
function titlesOf(things: readonly Thing[]): Map<Whole, string | undefined> {
  const wholes = [...new Set(things.flatMap(({ whole }) => whole ?? []))];
  const counts = new Map<string, number>();
  for (const text of wholes.flatMap(({ texts }) => [...new Set(texts)]))
    counts.set(text, (counts.get(text) ?? 0) + 1);
  return new Map(wholes.map(whole => [whole, whole.texts.find(text => counts.get(text) === 1)]));
}

type Indexed = [index: number, thing: Thing];

function leftOver(things: readonly Thing[], paired: number[]): Indexed[] {
  const known = new Set(paired);
  return [...things.entries()].filter(([index]) => !known.has(index));
}

/** Takes out of the list what the other outline has as well, where nobody sees it. */
function takeOutHidden(things: Indexed[], other: readonly OutlineNode[]): Indexed[] {
  if (things.length === 0) return [];
  const hidden = new Set<string>();
  const read = (node: OutlineNode, isAroundHidden: boolean): void => {
    const isHidden = isAroundHidden || (typeof node !== 'string' && node.looks === 'hidden');
    if (isHidden) hidden.add(typeof node === 'string' ? node : cut(nameOf(node, FIELDS.has(node.role))));
    for (const child of childrenOf(node)) read(child, isHidden);
  };
  for (const node of other) read(node, false);
  const isHidden = ([, { name }]: Indexed) => name !== '' && hidden.has(name);
  const taken = things.filter(isHidden);
  if (taken.length > 0) things.splice(0, things.length, ...things.filter(each => !isHidden(each)));
  return taken;
}

/** A text that stands where another of its kind has gone: "Cart 1" for "Cart 0". They are taken out of both lists. */
function findReplaced(gone: Indexed[], came: Indexed[], pairs: readonly Pair[]): [Thing, Thing][] {
  const neighbours = new Map(pairs.map(({ before, after }) => [after, before]));
  const placeOf = (index: number, role: string, earlierIndexOf: (index: number) => number | undefined) => {
    let at = index - 1;
    while (at >= 0 && earlierIndexOf(at) === undefined) at -= 1;
    return `${role} ${at < 0 ? -1 : earlierIndexOf(at)}`;
  };
  const stayed = new Set(pairs.map(({ before }) => before));
  const places = Map.groupBy(gone, ([index, { role }]) =>
    placeOf(index, role, at => (stayed.has(at) ? at : undefined)),
  );
  const news = Map.groupBy(
    came.filter(([, thing]) => !isWhollyNew(thing, came)),
    ([index, { role }]) => placeOf(index, role, at => neighbours.get(at)),
  );
  const replaced: [Thing, Thing][] = [];
  for (const [place, things] of news) {
    const old = places.get(place) ?? [];
    // Where eleven went and one came, nobody can say whose place it took.
    if (old.length === things.length) {
      for (const [index, [, thing]] of things.entries()) {
        const before = old[index]![1];
        if (thing.name && !areOther(before, thing)) replaced.push([before, thing]);
      }
    }
  }
  const isReplaced = new Set(replaced.flat());
  for (const list of [gone, came]) {
    list.splice(0, list.length, ...list.filter(([, thing]) => !isReplaced.has(thing)));
  }
  return replaced;
}

/** "Align right" does not become "Blur": these are two tools or fields, one after the other in the same place. */
const areOther = (old: Thing, thing: Thing): boolean =>
  [old, thing].every(({ role, isTitled }) => isTitled || role === 'button' || FIELDS.has(role)) &&
  !contentWords(old.name).some(word => contentWords(thing.name).includes(word));

/** A row that is new takes nobody's place, though another has gone there. */
function isWhollyNew({ whole }: Thing, came: readonly Indexed[]): boolean {
  return whole !== undefined && whole.texts.length > 1 && countOf(whole, came) === whole.texts.length;
}

const countOf = (whole: Whole, things: readonly Indexed[]): number =>
  things.filter(([, thing]) => thing.whole === whole && thing.name).length;

// ---- In what they differ ----

function asChanges(things: readonly Indexed[], what: 'came' | 'gone'): PageChange[] {
  const changes = new Map<unknown, PageChange>();
  for (const [, thing] of things) {
    const { whole, role, name } = thing;
    if (!name) continue;
    const isWhole = whole && countOf(whole, things) === whole.texts.length;
    if (isWhole) changes.set(whole, { what, role: whole.role, name: cut(whole.texts.join(' ')) });
    else changes.set(thing, { what, role, name });
  }
  return [...changes.values()];
}

function compare(before: Thing, after: Thing): PageChange[] {
  const changes: PageChange[] = [];
  if (before.name !== after.name) changes.push(became('text', after, before.name, after.name));
  if (before.value !== after.value)
    changes.push(became('value', after, before.value ?? '', after.value ?? ''));
  if (before.states !== after.states) {
    const [old, now] = [before.states.split(' '), after.states.split(' ')];
    const isNow = now.filter(state => state && !old.includes(state));
    const wasOnly = old.filter(state => state && !now.includes(state)).map(state => `not ${state}`);
    const { role } = after;
    const name = after.name || (after.whole?.texts.join(' ') ?? '');
    changes.push({ what: 'state', role, name, after: [...isNow, ...wasOnly].join(', ') });
  }
  return changes;
}

const became = (
  what: 'text' | 'value',
  { role, name }: Thing,
  before: string,
  after: string,
): PageChange => ({ what, role, name, before, after });

/** The new order, from the first thing that stands elsewhere. */
function findMoved(pairs: readonly Pair[], later: readonly Thing[]): PageChange[] {
  let lowest = Number.POSITIVE_INFINITY;
  let first = -1;
  for (let index = pairs.length - 1; index >= 0; index -= 1) {
    const { before } = pairs[index]!;
    if (before > lowest) first = index;
    lowest = Math.min(lowest, before);
  }
  if (first < 0) return [];
  const order = pairs.slice(first).flatMap(({ after }) => later[after]!.name || []);
  return [{ what: 'order', role: 'list', name: cut(order.slice(0, MOST_TOLD_IN_ORDER).join(', ')) }];
}
