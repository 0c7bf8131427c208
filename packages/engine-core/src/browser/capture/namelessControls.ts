import type { NamelessControl } from '../../inPage/capture/namelessControls.ts';
import { childrenOf, type OutlineElement, type OutlineNode } from './outline.ts';

type Box = NamelessControl['box'];

/**
 * Puts controls without a text where they lie in the outline of the main document. `nodes` come with their boxes, which
 * are taken out again.
 */
export function addNamelessControls(nodes: OutlineNode[], controls: readonly NamelessControl[]): void {
  for (const control of controls) place(control, nodes);
  removeBoxes(nodes);
}

function place(control: NamelessControl, siblings: OutlineNode[]): void {
  const { id, name, box, around: boxes } = control;
  const elements = siblings.filter(node => typeof node !== 'string');
  const same = elements.find(node => (isBare(node) || node.name === name) && isSameBox(boxOf(node), box));
  if (same) {
    same.name = name;
    return;
  }
  const distances = elements.map(node => distanceTo(node, boxes));
  const nearest = Math.min(...distances);
  const around = Number.isFinite(nearest) ? elements[distances.indexOf(nearest)] : undefined;
  if (around) {
    // A text beside it stands in the element itself until it has company.
    around.children ??= [];
    place(control, around.children);
    return;
  }
  const next = siblings.findIndex(node => typeof node !== 'string' && isAfter(boxOf(node), box));
  const node: OutlineElement = { role: 'generic', name, ref: `i${id}`, cursor: 'pointer' };
  siblings.splice(next < 0 ? siblings.length : next, 0, node);
}

const boxOf = (node: OutlineElement): Box | undefined => node.box as Box | undefined;

const isBare = (node: OutlineElement): boolean => !node.name && !node.text && childrenOf(node).length === 0;

/** The driver rounds them. */
const isSameBox = (one: Box | undefined, other: Box): boolean =>
  one !== undefined &&
  (['x', 'y', 'width', 'height'] as const).every(side => Math.abs(one[side] - other[side]) <= 1);

/** How many boxes lie between the control and the nearest one around it that this element or one in it stands for. */
function distanceTo(node: OutlineElement, boxes: readonly Box[]): number {
  if (node.role === 'iframe') return Number.POSITIVE_INFINITY;
  const own = boxes.findIndex(box => isSameBox(boxOf(node), box));
  const inside = childrenOf(node).map(child =>
    typeof child === 'string' ? Number.POSITIVE_INFINITY : distanceTo(child, boxes),
  );
  return Math.min(own < 0 ? Number.POSITIVE_INFINITY : own, ...inside);
}

/** In the order in which people read. */
const isAfter = (one: Box | undefined, { x, y, height }: Box): boolean =>
  one !== undefined && (one.y >= y + height || (one.y + one.height > y && one.x > x));

function removeBoxes(nodes: readonly OutlineNode[]): void {
  for (const node of nodes) {
    if (typeof node === 'string') continue;
    delete node.box;
    removeBoxes(childrenOf(node));
  }
}
