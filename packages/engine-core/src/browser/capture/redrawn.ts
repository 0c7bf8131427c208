// Apps draw parts of a page anew with the same things on it. To an agent they are the same things, so they keep the
// references that it knows: it can go on using them, and is told only what is other.
import { contentWords, holdsWord } from '../../evidence/claims/sharedWords.ts';
import { childrenOf, type OutlineElement, type OutlineNode, textsIn } from './outline.ts';
import { byKey, haveSameNodes, unwrap } from './outlineChanges.ts';

/** What they hold is no part of what they are. */
const FIELDS = new Set(['textbox', 'searchbox', 'combobox', 'spinbutton', 'slider']);
/** Boxes around much of a page, such as a whole table. What is in smaller ones is soon told again. */
const FEWEST_TEXTS = 8;
const MOSTLY = 0.75;

/** The driver's own reference for each that an agent knows, where the two differ. Empty for what nobody can reach now. */
export type KeptReferences = Map<string, string>;

/** Puts the references of `before` into `after`. `replaced` learns what stands where something else has gone. */
export function keepReferences(
  before: readonly OutlineNode[],
  after: OutlineNode[],
  kept: KeptReferences,
  replaced = new Map<string, string>(),
): void {
  leaveOutBoxes(after);
  renameAgain(after, kept);
  const earlier = new Set(allIn(before).map(({ ref }) => ref));
  const living = new Set(allIn(after).map(({ ref }) => ref));
  // Nearly always nothing was drawn anew. What lies behind a dialog may have no reference at all.
  const hasCome = [...living].some(ref => !ref || !earlier.has(ref));
  const hasGone = [...earlier].some(ref => ref && !living.has(ref));
  const isNameless = allIn(after).some(hasLostName);
  const behind = nodesBehind(after, isNameless, ({ ariaHidden, ref }) => ariaHidden === true || !ref);
  if (behind.size === 0 && !(hasCome && hasGone)) return;
  const unheard = nodesBehind(after, isNameless, ({ ariaHidden }) => ariaHidden === true);
  const signatures = new Signatures();

  const rename = (old: OutlineElement, node: OutlineElement): void => {
    if (old.cursor && behind.has(node)) node.cursor = old.cursor;
    if (unheard.has(node)) recall(old, node);
    if (!old.ref || old.ref === node.ref || living.has(old.ref)) return;
    // It may have another name already, and that one is free now.
    const own = kept.get(node.ref ?? '') ?? node.ref ?? '';
    if (node.ref) kept.delete(node.ref);
    kept.set(old.ref, own);
    living.add(old.ref);
    node.ref = old.ref;
  };
  const renameAll = (old: OutlineElement, node: OutlineElement): void => {
    rename(old, node);
    const inside = elementsOf(old.children);
    for (const [index, child] of elementsOf(node.children).entries()) renameAll(inside[index]!, child);
  };
  const follow = (earlier: readonly OutlineNode[], later: readonly OutlineNode[]): void => {
    if (haveSameNodes(earlier, later)) {
      for (const [index, node] of later.entries()) compare(earlier[index]!, node);
      return;
    }
    const covered = coveredPairs(earlier, later);
    if (covered.length > 0) {
      for (const [old, node] of covered) compare(old, node);
      const done = new Set<OutlineNode>(covered.flat());
      const isLeft = (node: OutlineNode) => !done.has(node);
      follow(earlier.filter(isLeft), later.filter(isLeft));
      return;
    }
    const [known, now] = [byKey(unwrap(earlier, later)), byKey(unwrap(later, earlier))];
    for (const [key, node] of now) compare(known.get(key) ?? '', node);
    const come = elementsOf([...now].flatMap(([key, node]) => (known.has(key) ? [] : [node])));
    const gone = elementsOf([...known].flatMap(([key, node]) => (now.has(key) ? [] : [node]))).filter(
      ({ ref }) => !living.has(ref),
    );
    if (gone.length === 0 || come.length === 0) return;

    const [olds, news] = [gone, come].map(nodes => Map.groupBy(nodes, node => signatures.of(node)));
    const isSame = (old: OutlineElement, node: OutlineElement): boolean =>
      signatures.of(old) === signatures.of(node) ||
      (behind.has(node) && old.role === node.role && saysNothingElse(old, node));
    if (gone.length === come.length && gone.every((old, index) => isSame(old, come[index]!))) {
      for (const [index, node] of come.entries()) compare(gone[index]!, node);
      return;
    }
    const left = { olds: new Set(gone), news: new Set(come) };
    for (const [signature, nodes] of news!) {
      const same = olds!.get(signature) ?? [];
      // Of several equal buttons among other changes, nobody knows which has taken whose place.
      const isClear = nodes.length === 1 || textsIn(nodes[0]!).length > 1;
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
      compare(old, node);
    }
    const [oldRoles, newRoles] = [left.olds, left.news].map(nodes => Map.groupBy(nodes, ({ role }) => role));
    for (const [role, nodes] of newRoles!) {
      const counting = stillCounting(oldRoles!.get(role) ?? [], nodes);
      for (const [old, node] of counting) compare(old, node);
      const [node, ...others] = nodes;
      const [old, ...more] = oldRoles!.get(role) ?? [];
      if (!old || !node || others.length + more.length > 0) continue;
      const isSame = behind.has(node)
        ? saysNothingElse(old, node)
        : isMostly(old, node) || isReworded(old, node) || holdsCounting(old, node);
      if (!isSame) {
        if (old.ref && node.ref) replaced.set(old.ref, node.ref);
        continue;
      }
      compare(old, node);
    }
  };
  /** What something has come over, as long as it says one by one what it said before. */
  const coveredPairs = (
    earlier: readonly OutlineNode[],
    later: readonly OutlineNode[],
  ): [OutlineElement, OutlineElement][] => {
    const known = new Set(elementsOf(earlier).map(({ ref }) => ref));
    // What is still there under its own reference has not taken another one's place.
    const covered = elementsOf(later).filter(node => behind.has(node) && !(node.ref && known.has(node.ref)));
    // A dialog that lay on top of another one may have gone.
    const mayBeThere = ({ role }: OutlineElement) =>
      !ON_TOP.has(role) || covered.some(node => node.role === role);
    const unreached = elementsOf(earlier).filter(node => !living.has(node.ref) && mayBeThere(node));
    const isStillThere = (node: OutlineElement, index: number) => {
      const old = unreached[index]!;
      // A new box around the page and the dialog is not the page.
      const isWholeBehind = elementsOf(node.children).every(child => behind.has(child));
      return old.role === node.role && (saysNothingElse(old, node) || (isWholeBehind && isMostly(old, node)));
    };
    return covered.length === unreached.length && covered.every(isStillThere)
      ? covered.map((node, index) => [unreached[index]!, node])
      : [];
  };
  const compare = (old: OutlineNode, node: OutlineNode): void => {
    if (typeof old !== 'string' && typeof node !== 'string') rename(old, node);
    follow(childrenOf(old), childrenOf(node));
  };
  follow(before, after);
}

/** The driver leaves them out as well, but for those that nobody can reach. */
function leaveOutBoxes(nodes: OutlineNode[]): void {
  for (const [index, node] of nodes.entries()) {
    if (typeof node === 'string') continue;
    const { role, name, text, ref, looks, children = [] } = node;
    leaveOutBoxes(children);
    const isBare = role === 'generic' && !name && !text && !ref && !looks;
    if (isBare && children.length === 1) nodes[index] = children[0]!;
  }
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

/** What lies behind a dialog: the driver says no longer how to reach it, or how screen readers call it. */
function nodesBehind(
  nodes: readonly OutlineNode[],
  isBehind: boolean,
  isHidden: (node: OutlineElement) => boolean,
  found = new Set<OutlineNode>(),
) {
  for (const node of nodes) {
    if (typeof node === 'string') continue;
    const isThisBehind = (isBehind && !ON_TOP.has(node.role)) || isHidden(node);
    if (isThisBehind) found.add(node);
    nodesBehind(childrenOf(node), isThisBehind, isHidden, found);
  }
  return found;
}

/** Otherwise their text is their name. The box that is hidden from screen readers may itself be left out. */
const hasLostName = ({ role, name, text }: OutlineElement): boolean =>
  (role === 'button' || role === 'link' || role === 'heading') && !name && Boolean(text);

const ON_TOP = new Set(['dialog', 'alertdialog', 'menu', 'listbox', 'alert', 'status']);

/** The driver leaves out the names of what is hidden from screen readers, as most pages behind a dialog are. */
function recall(old: OutlineElement, node: OutlineElement): void {
  // And the options of a list.
  if (old.role === 'combobox' && childrenOf(node).length === 0 && old.children) node.children = old.children;
  if (!old.name || node.name) return;
  if (!FIELDS.has(node.role) && ![undefined, old.name, old.text].includes(node.text)) return;
  if (!old.text && textsIn(node).join(' ') === old.name) {
    delete node.text;
    delete node.children;
  }
  node.name = old.name;
  if (!old.placeholder) delete node.placeholder;
}

/** The names of icons are missing there. */
function saysNothingElse(old: OutlineElement, node: OutlineElement): boolean {
  const before = new Set(textsIn(old));
  return textsIn(node).every(text => before.has(text));
}

const PLACE = /^(?!#|javascript:)/;
/** One in brackets at the end only counts: "Delete selected (2)". */
const numbersIn = (text: string): string =>
  text
    .replace(/\(\d+\)$/, '')
    .replace(/\D+/g, ' ')
    .trim();

/** "Save" is "Saved" now, and "Cart 1" leads where "Cart 0" led. But "Delete Bo" is another button than "Delete Ann". */
function isReworded(old: OutlineElement, node: OutlineElement): boolean {
  if (!old.name || !node.name || childrenOf(old).length + childrenOf(node).length > 0) return false;
  if (typeof old.url === 'string' && PLACE.test(old.url)) return old.url === node.url;
  const [before, now] = [old.name, node.name].map(contentWords) as [string[], string[]];
  const isSaidOtherwise = before.length === now.length && before.every(word => holdsWord(now, word));
  return before.length > 0 && isSaidOtherwise && numbersIn(old.name) === numbersIn(node.name);
}

const withoutDigits = (text = ''): string => text.replace(/\d+/g, '0');

/**
 * The rows of a list that is drawn anew whenever its numbers go on, such as the minutes of orders. Each is told by its words,
 * and a number either changes in all rows or in none: the one of an order is another order's as soon as it alone changes.
 */
function stillCounting(
  olds: readonly OutlineElement[],
  news: readonly OutlineElement[],
): [OutlineElement, OutlineElement][] {
  if (olds.length < 2 || olds.length !== news.length) return [];
  const wordsOf = (node: OutlineElement) => withoutDigits(textsIn(node).join('\n'));
  const known = new Map(olds.map(old => [wordsOf(old), old]));
  const pairs = news.flatMap((node): [OutlineElement, OutlineElement][] => {
    const old = known.get(wordsOf(node));
    return old ? [[old, node]] : [];
  });
  if (known.size !== olds.length || new Set(pairs.map(([old]) => old)).size !== olds.length) return [];
  const changes = pairs.map(([old, node]) => {
    const before = textsIn(old);
    return textsIn(node)
      .map((text, index) => Number(text !== before[index]))
      .join('');
  });
  return new Set(changes).size === 1 ? pairs : [];
}

/** Whether such rows are all that is other in a list. */
function holdsCounting(old: OutlineElement, node: OutlineElement): boolean {
  const [before, now] = [old, node].map(each => elementsOf(each.children)) as [
    OutlineElement[],
    OutlineElement[],
  ];
  const sayOther = (some: OutlineElement[], others: OutlineElement[]) => {
    const said = new Set(others.map(each => textsIn(each).join('\n')));
    return some.filter(each => !said.has(textsIn(each).join('\n')));
  };
  const [gone, come] = [sayOther(before, now), sayOther(now, before)];
  const [part, other] = [gone[0], come[0]];
  if (gone.length !== 1 || come.length !== 1 || !part || !other) return stillCounting(gone, come).length > 0;
  return part.role === other.role && holdsCounting(part, other);
}

/** A list is the same one when a filter leaves less of it, or brings back the rest. */
function isMostly(old: OutlineElement, node: OutlineElement): boolean {
  const [before, after] = [new Set(textsIn(old)), new Set(textsIn(node))];
  const shared = [...before].filter(text => after.has(text)).length;
  const least = Math.min(before.size, after.size);
  return least >= FEWEST_TEXTS && shared >= least * MOSTLY;
}

/** Behind a dialog, what was the name of a control is only its text. */
const captionOf = ({ name, text }: OutlineElement): string =>
  [...new Set([name, text].filter(Boolean))].join(': ');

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
            [node.role, FIELDS.has(node.role) ? node.name : captionOf(node), node.url],
            ...childrenOf(node).map(child => this.of(child)),
          ];
    const key = JSON.stringify(content);
    const number = this.#numbers.get(key) ?? this.#numbers.size;
    this.#numbers.set(key, number);
    this.#known.set(node, number);
    return number;
  }
}
