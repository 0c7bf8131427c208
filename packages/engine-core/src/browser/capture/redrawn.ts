// Apps draw parts of a page anew with the same things on it. To an agent they are the same things, so they keep the
// references that it knows: it can go on using them, and is told only what is other.
import { childrenOf, type OutlineElement, type OutlineNode } from './outline.ts';
import { byKey } from './outlineChanges.ts';

/** What they hold is no part of what they are. */
const FIELDS = new Set(['textbox', 'searchbox', 'combobox', 'spinbutton', 'slider']);
/** Boxes around much of a page, such as a whole table. What is in smaller ones is soon told again. */
const FEWEST_TEXTS = 8;
const MOSTLY = 0.75;

/** The driver's own reference for each that an agent knows, where the two differ. */
export type KeptReferences = Map<string, string>;

/** Puts the references of `before` into `after`. */
export function keepReferences(
  before: readonly OutlineNode[],
  after: readonly OutlineNode[],
  kept: KeptReferences,
): void {
  renameAgain(after, kept);
  const earlier = new Set(allIn(before).map(({ ref }) => ref));
  const living = new Set(allIn(after).map(({ ref }) => ref));
  // Nearly always nothing was drawn anew.
  if ([...living].every(ref => earlier.has(ref))) return;
  const signatures = new Signatures();

  const rename = (old: OutlineElement, node: OutlineElement): void => {
    if (old.ref && node.ref && old.ref !== node.ref && !living.has(old.ref)) {
      kept.set(old.ref, node.ref);
      living.add(old.ref);
      node.ref = old.ref;
    }
  };
  const renameAll = (old: OutlineElement, node: OutlineElement): void => {
    rename(old, node);
    const inside = elementsOf(old.children);
    for (const [index, child] of elementsOf(node.children).entries()) renameAll(inside[index]!, child);
  };
  const follow = (earlier: readonly OutlineNode[], later: readonly OutlineNode[]): void => {
    const [known, now] = [byKey(earlier), byKey(later)];
    for (const [key, node] of now) follow(childrenOf(known.get(key) ?? ''), childrenOf(node));
    const come = elementsOf([...now].flatMap(([key, node]) => (known.has(key) ? [] : [node])));
    const gone = elementsOf([...known].flatMap(([key, node]) => (now.has(key) ? [] : [node]))).filter(
      ({ ref }) => !living.has(ref),
    );
    if (gone.length === 0 || come.length === 0) return;

    const [olds, news] = [gone, come].map(nodes => Map.groupBy(nodes, node => signatures.of(node)));
    const isSameList =
      gone.length === come.length &&
      gone.every((old, index) => signatures.of(old) === signatures.of(come[index]!));
    const left = { olds: new Set(gone), news: new Set(come) };
    for (const [signature, nodes] of news!) {
      const same = olds!.get(signature) ?? [];
      // Of several equal buttons among other changes, nobody knows which has taken whose place.
      const isClear = isSameList || nodes.length === 1 || textsIn(nodes[0]!).length > 1;
      if (same.length !== nodes.length || !isClear) continue;
      for (const [index, node] of nodes.entries()) {
        renameAll(same[index]!, node);
        left.olds.delete(same[index]!);
        left.news.delete(node);
      }
    }
    const ownerOf = new Map<string | undefined, OutlineElement>();
    for (const old of left.olds) for (const { ref } of allIn(childrenOf(old))) ownerOf.set(ref, old);
    for (const node of left.news) {
      // To the driver, a row is another one as soon as a cell in it says something else.
      const part = allIn(childrenOf(node)).find(({ ref }) => ref && ownerOf.has(ref));
      const old = part && ownerOf.get(part.ref);
      if (old?.role !== node.role || !left.olds.delete(old)) continue;
      left.news.delete(node);
      rename(old, node);
      follow(childrenOf(old), childrenOf(node));
    }
    const [oldRoles, newRoles] = [left.olds, left.news].map(nodes => Map.groupBy(nodes, ({ role }) => role));
    for (const [role, [node, ...others]] of newRoles!) {
      const [old, ...more] = oldRoles!.get(role) ?? [];
      if (!old || !node || others.length + more.length > 0 || !isMostly(old, node)) continue;
      rename(old, node);
      follow(childrenOf(old), childrenOf(node));
    }
  };
  follow(before, after);
}

/** What was renamed before is known by that name, unless the first one of that name is back. */
function renameAgain(outline: readonly OutlineNode[], kept: KeptReferences): void {
  if (kept.size === 0) return;
  const all = allIn(outline);
  const living = new Set(all.map(({ ref }) => ref));
  for (const [known, own] of kept) if (living.has(known) || !living.has(own)) kept.delete(known);
  const names = new Map([...kept].map(([known, own]) => [own, known]));
  for (const node of all) if (node.ref) node.ref = names.get(node.ref) ?? node.ref;
}

const elementsOf = (nodes: readonly OutlineNode[] = []): OutlineElement[] =>
  nodes.filter(node => typeof node !== 'string');

function allIn(nodes: readonly OutlineNode[], found: OutlineElement[] = []): OutlineElement[] {
  for (const node of nodes) {
    if (typeof node === 'string') continue;
    found.push(node);
    allIn(childrenOf(node), found);
  }
  return found;
}

const textsIn = ({ name, text, children }: OutlineElement): string[] => [
  ...[name, text].flatMap(each => each || []),
  ...childrenOf({ role: '', children }).flatMap(child =>
    typeof child === 'string' ? [child] : textsIn(child),
  ),
];

function isMostly(old: OutlineElement, node: OutlineElement): boolean {
  const [before, after] = [new Set(textsIn(old)), new Set(textsIn(node))];
  const shared = [...before].filter(text => after.has(text)).length;
  const all = before.size + after.size - shared;
  return all >= FEWEST_TEXTS && shared >= all * MOSTLY;
}

/** Equal for elements that say the same, whatever state they are in. */
class Signatures {
  readonly #numbers = new Map<string, number>();
  readonly #known = new Map<OutlineNode, number>();

  of(node: OutlineNode): number {
    const known = this.#known.get(node);
    if (known !== undefined) return known;
    const content =
      typeof node === 'string'
        ? [node]
        : [
            [node.role, node.name, FIELDS.has(node.role) ? '' : node.text, node.url],
            ...childrenOf(node).map(child => this.of(child)),
          ];
    const key = JSON.stringify(content);
    const number = this.#numbers.get(key) ?? this.#numbers.size;
    this.#numbers.set(key, number);
    this.#known.set(node, number);
    return number;
  }
}
