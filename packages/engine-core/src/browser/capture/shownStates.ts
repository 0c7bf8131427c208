import type { ShownState } from '../../inPage/capture/shownStates.ts';
import { childrenOf, type OutlineElement, type OutlineNode } from './outline.ts';

type Box = Record<'x' | 'y' | 'width' | 'height', number>;

/** A look says nothing new where the page tells the state itself. */
const TOLD = ['disabled', 'selected', 'pressed', 'checked', 'current'];

const CONTROLS = new Set(['link', 'button', 'menuitem', 'option', 'tab']);

/** Adds what people see to the nodes of the main document, which come with their boxes. */
export function addShownStates(nodes: readonly OutlineNode[], shown: readonly ShownState[]): void {
  if (shown.length === 0) return;
  const byBox = new Map<string, OutlineElement[]>();
  const note = (node: OutlineNode): void => {
    if (typeof node === 'string') return;
    if (node.box) {
      const { x, y, width, height } = node.box as Box;
      const key = [x, y, width, height].join(' ');
      byBox.set(key, [...(byBox.get(key) ?? []), node]);
    }
    // The boxes of another document start at its own corner.
    if (node.role !== 'iframe') childrenOf(node).forEach(note);
  };
  nodes.forEach(note);
  for (const { places, states } of shown) {
    const found = places.flatMap(({ role, box }) => {
      const same = byBox.get(box) ?? [];
      return same.find(node => node.role === role) ?? same[0] ?? [];
    });
    // People use the control, and not the text in it.
    const node = found.find(({ role }) => CONTROLS.has(role)) ?? found[0];
    if (!node || (states.looks && TOLD.some(state => node[state]))) continue;
    for (const [name, value] of Object.entries(states)) node[name] ??= value;
  }
}
