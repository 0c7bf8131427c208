import type { ShownState } from '../../inPage/capture/shownStates.ts';
import { childrenOf, type OutlineElement, type OutlineNode, textsIn } from './outline.ts';

type Box = Record<'x' | 'y' | 'width' | 'height', number>;

/** A look says nothing new where the page tells the state itself. */
const TOLD = ['disabled', 'selected', 'pressed', 'checked', 'current'];

const CONTROLS = new Set(['link', 'button', 'menuitem', 'option', 'tab']);

/** Adds what people see to the nodes of the main document, which come with their boxes. */
export function addShownStates(nodes: readonly OutlineNode[], shown: readonly ShownState[]): void {
  if (shown.length === 0) return;
  const byBox = new Map<string, OutlineElement[]>();
  const parents = new Map<OutlineNode, OutlineElement>();
  const note = (node: OutlineNode): void => {
    if (typeof node === 'string') return;
    for (const child of childrenOf(node)) parents.set(child, node);
    if (node.box) {
      const { x, y, width, height } = node.box as Box;
      const key = [x, y, width, height].join(' ');
      byBox.set(key, [...(byBox.get(key) ?? []), node]);
    }
    // The boxes of another document start at its own corner.
    if (node.role !== 'iframe') childrenOf(node).forEach(note);
  };
  nodes.forEach(note);
  for (const { places, states, texts, words } of shown) {
    if (states.isOrder) {
      orderAsSeen(
        places.flatMap(({ box }) => byBox.get(box) ?? []),
        parents,
      );
      continue;
    }
    const found = places.flatMap(({ role, box }) => {
      const same = byBox.get(box) ?? [];
      const telling = thatSay(texts, same);
      // Nobody outside knows what a frame says.
      const frames = texts.trim() ? [] : same.filter(node => node.role === 'iframe');
      const fitting = telling.length > 0 ? telling : states.looks === 'hidden' ? frames : same;
      // The box around it may also hold things without a text.
      return fitting.findLast(node => node.role === role) ?? fitting.at(-1) ?? [];
    });
    // People use the control, and not the text in it.
    const node = found.find(({ role }) => CONTROLS.has(role)) ?? found[0];
    if (!node && words)
      for (const around of byBox.get(words.around) ?? [])
        around.children = around.children?.map(each =>
          each === words.text ? { role: 'generic', text: each, ...states } : each,
        );
    if (!node || (states.looks && TOLD.some(state => node[state]))) continue;
    for (const [name, value] of Object.entries(states)) node[name] ??= value;
    // The driver knows a button by the sign on it, "✕". People point at it and read what it does.
    if (states.name && states.name !== node.name) node.title = inBrackets(states.name);
  }
}

const LONGEST_TITLE = 40;
const inBrackets = (text: unknown): string => `${text}`.replace(/["[\]\s]+/g, ' ').slice(0, LONGEST_TITLE);

/** Whatever else is beside them keeps its place. */
function orderAsSeen(
  parts: readonly OutlineElement[],
  parents: ReadonlyMap<OutlineNode, OutlineElement>,
): void {
  for (const [around, inside] of Map.groupBy(new Set(parts), part => parents.get(part))) {
    const children = around?.children ?? [];
    const places = inside.map(part => children.indexOf(part)).sort((one, other) => one - other);
    inside.forEach((part, index) => {
      children[places[index]!] = part;
    });
  }
}

const squeeze = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, '').toLowerCase();

/** So much worse is a word too many than one that is missing. Numbers and marks that styles add stand in no text. */
const FOREIGN = 5;

/**
 * Pages lay slides, steps and notes on top of one another, and on what is around them. Only these words tell them apart.
 * Those that say the most of them come first.
 */
function thatSay(texts: string, nodes: readonly OutlineElement[]): OutlineElement[] {
  if (nodes.length === 0) return [];
  const whole = squeeze(texts);
  const weigh = (part: string) => part.length * (whole.includes(part) ? 1 : -FOREIGN);
  // Lists that pages draw themselves repeat what the real one below them has chosen.
  const wordsOf = (node: OutlineElement) => [...new Set(textsIn(node).map(squeeze))];
  const fits = nodes.map(node => wordsOf(node).reduce((sum, part) => sum + weigh(part), 0));
  const best = Math.max(whole ? 1 : 0, ...fits);
  return nodes.filter((_, index) => fits[index] === best);
}
