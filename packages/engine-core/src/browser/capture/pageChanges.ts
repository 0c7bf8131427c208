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
  /** Of what it is. Lists use the same elements for other entries, so what stands in one is a part of it. */
  key?: string;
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
  const [gone, came] = leftOver(earlier, later, pairs);
  const [uncovered, covered] = [takeOutHidden(came, before), takeOutHidden(gone, after)];
  const replaced = findReplaced(earlier, later, pairs, [gone, came]);
  const known = new Set(replaced.flatMap(pair => [earlier[pair.before], later[pair.after]]));
  const isLeft = ([, thing]: Indexed) => !known.has(thing);
  const changes = [
    ...asChanges(came.filter(isLeft), 'came'),
    ...[...replaced, ...pairs].flatMap(pair => compare(earlier[pair.before]!, later[pair.after]!)),
    ...asChanges(gone.filter(isLeft), 'gone'),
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
  const read = (node: OutlineNode, whole: Whole | undefined, around?: string): void => {
    if (typeof node === 'string') {
      add({ role: 'text', name: node, states: '', whole, key: around && `${around} ${node}` });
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
    const key = ref && node.text && !isField ? `${ref} ${node.text}` : ref;
    if (name || states || isField || BOXES.has(role))
      add({ role, name, states, key, whole: inside, isTitled, ...value });
    for (const child of childrenOf(node)) read(child, inside, ref);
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

const textOf = ({ role, name }: Thing): string => `${role} ${name}`;

function pairUp(earlier: readonly Thing[], later: readonly Thing[], isSameDocument: boolean): Pair[] {
  const titles = new Map([...titlesOf(earlier), ...titlesOf(later)]);
  const pairs: Pair[] = [];
  const pairBy = (keyOf: (thing: Thing) => string | undefined): void => {
    const [left, right] = leftOver(earlier, later, pairs);
    const waiting = Map.groupBy(left, ([, thing]) => keyOf(thing));
    for (const [after, thing] of right) {
      const key = keyOf(thing);
      const [before] = (key !== undefined && waiting.get(key)?.shift()) || [];
      if (before !== undefined) pairs.push({ before, after });
    }
  };
  if (isSameDocument) {
    pairBy(({ key }) => key);
    // Two counters may now show what the other one did. Words that stand elsewhere have been moved there.
    const isValue = ({ before }: Pair) => contentWords(earlier[before]!.name).length === 0;
    pairs.push(...findReplaced(earlier, later, pairs, leftOver(earlier, later, pairs)).filter(isValue));
  }
  // Of several equal buttons, the one in the same row is the same.
  pairBy(thing => thing.whole && `${textOf(thing)} ${thing.whole.texts.join(' ')}`);
  // What is equal in other rows is not the same, or each page of a list would seem to rewrite the last one.
  pairBy(thing => textOf(thing) + (thing.whole ? ` ${titles.get(thing.whole)}` : ''));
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

function leftOver(
  earlier: readonly Thing[],
  later: readonly Thing[],
  pairs: readonly Pair[],
): [gone: Indexed[], came: Indexed[]] {
  const [old, now] = [new Set(pairs.map(({ before }) => before)), new Set(pairs.map(({ after }) => after))];
  return [
    [...earlier.entries()].filter(([index]) => !old.has(index)),
    [...later.entries()].filter(([index]) => !now.has(index)),
  ];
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

/**
 * A text that stands where another of its kind has gone: "Cart 1" for "Cart 0". Judges take it for a fact that one became the
 * other, so the place must be certain: nothing else came or went there, or it is a cell of a row that has stayed.
 */
function findReplaced(
  earlier: readonly Thing[],
  later: readonly Thing[],
  pairs: readonly Pair[],
  [gone, came]: readonly [Indexed[], Indexed[]],
): Pair[] {
  const counts = [earlier, later].map(things => Map.groupBy(things, textOf));
  // A button that each entry has says nothing of where one stands.
  const landmarks = pairs.filter(({ after }) =>
    counts.every(each => each.get(textOf(later[after]!))?.length === 1),
  );
  const rows = new Map<Whole, Whole>();
  for (const { before, after } of landmarks) {
    const [old, row] = [earlier[before]!.whole, later[after]!.whole];
    if (old?.role === 'row' && row?.role === 'row') rows.set(old, old).set(row, old);
  }
  const byPlace = (left: readonly Indexed[], things: readonly Thing[], side: keyof Pair) => {
    const marks = new Map(landmarks.map(pair => [pair[side], pair.before]));
    let last: number | undefined;
    const places = things.map(({ whole }, index) => {
      last = marks.get(index) ?? last;
      return (whole && rows.get(whole)) ?? last;
    });
    return Map.groupBy(
      // Wherever the pointer rests, a tooltip may come.
      left.filter(([, { name, role }]) => name && role !== 'tooltip'),
      ([index]) => places[index],
    );
  };
  const places = byPlace(gone, earlier, 'before');
  return [...byPlace(came, later, 'after')].flatMap(([place, news]) => {
    const olds = places.get(place) ?? [];
    const isCertain = olds.length === news.length && (news.length === 1 || typeof place === 'object');
    const said = Map.groupBy(olds, countedIn);
    const says = Map.groupBy(news, countedIn);
    return news.flatMap((each, index) => {
      const [after, thing] = each;
      const words = countedIn(each);
      const [alike, ...others] = (words && said.get(words)) || [];
      const isOnlyOne = others.length === 0 && says.get(words)!.length === 1;
      const [before, old] = (isCertain ? olds[index] : isOnlyOne ? alike : undefined) ?? [];
      return old?.role === thing.role && !areOther(old, thing) ? [{ before: before!, after }] : [];
    });
  });
}

/** What a text counts, be it "1 item" or "2 items". The number of an entry with several texts may be its name. */
function countedIn([, { name, whole }]: Indexed): string | undefined {
  const isEntry = whole !== undefined && whole.texts.length > 1;
  if (isEntry || !/\d/.test(name) || contentWords(name).length === 0) return undefined;
  return name.replace(/\d[\d.,]*/g, '0').replace(/(\p{L}{4})\p{L}+/gu, '$1');
}

/** "Align right" does not become "Blur": these are two tools or fields, one after the other in the same place. */
const areOther = (old: Thing, thing: Thing): boolean =>
  [old, thing].every(({ role, isTitled }) => isTitled || role === 'button' || FIELDS.has(role)) &&
  !contentWords(old.name).some(word => contentWords(thing.name).includes(word));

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
