// The outline of a page as an inventory, and which checks it can decide. An outline shows what is there; that it lacks
// something never proves it gone.
import type { AssertionKind, Frames, GroundedStateFacts } from '../../contracts/grading.ts';
import { type OutlineNode, PASSING_MESSAGE_ROLE, readOutline } from '../../reading/outline.ts';
import { findCount, parseCountTarget } from './changes.ts';
import { comparePresence } from './presence.ts';

const CONTROL_ROLES: ReadonlySet<string> = new Set(
  'button link textbox searchbox checkbox radio combobox listbox option menuitem menuitemcheckbox menuitemradio tab switch slider spinbutton heading cell columnheader rowheader'.split(
    ' ',
  ),
);

export function extractStateFromAriaSnapshot(snapshot: string): GroundedStateFacts {
  const nodes = readOutline(snapshot).filter(({ role }) => role !== PASSING_MESSAGE_ROLE);
  const named = nodes.filter(({ text }) => text);
  return {
    objects: named.map(({ role, text }) => `${role} ${text}`.trim()),
    text: named.map(({ text }) => text),
    labels: named.filter(({ role }) => CONTROL_ROLES.has(role)).map(({ text }) => text),
    counts: countSiblings(nodes),
  };
}

/**
 * How many elements of a kind stand side by side, which is what people count: the rows of a table without its head.
 * Where a page has such elements in several places, only its author knows which of them are meant.
 */
function countSiblings(nodes: readonly OutlineNode[]): Record<string, number> {
  const parents = parentsOf(nodes);
  const headRows = new Set(
    nodes.flatMap(({ role }, index) => (role === 'columnheader' ? [parents[index]] : [])),
  );
  const groups = new Map<string, Map<OutlineNode | undefined, number>>();
  nodes.forEach((node, index) => {
    if (!node.role || node.role === 'text' || headRows.has(node)) return;
    // Without a marked head, the first row may be one.
    if (node.role === 'row' && headRows.size === 0) return;
    const ofRole = groups.get(node.role) ?? new Map<OutlineNode | undefined, number>();
    ofRole.set(parents[index], (ofRole.get(parents[index]) ?? 0) + 1);
    groups.set(node.role, ofRole);
  });
  return Object.fromEntries(
    [...groups].flatMap(([role, ofRole]) => {
      const [count = 0, ...others] = ofRole.values();
      return others.length === 0 && count > 1 ? [[role, count]] : [];
    }),
  );
}

function parentsOf(nodes: readonly OutlineNode[]): (OutlineNode | undefined)[] {
  const ancestors: OutlineNode[] = [];
  return nodes.map(node => {
    while (ancestors.length > 0 && ancestors.at(-1)!.depth >= node.depth) ancestors.pop();
    const parent = ancestors.at(-1);
    ancestors.push(node);
    return parent;
  });
}

// ---- Which checks it can decide

export type DomRoutingReason =
  | 'no_dom_snapshot'
  | 'canvas_dominant'
  | 'no_target'
  | 'count_target_unparseable'
  | 'count_not_derivable'
  | 'count_derivable'
  | 'target_not_in_dom'
  | 'target_in_dom';

export type DomRouting =
  | { domResolvable: true; domGrounded: true; reason: DomRoutingReason; frames: Frames }
  | { domResolvable: false; domGrounded: false; reason: DomRoutingReason; frames?: undefined };

/** A page with less text has not been drawn yet, or draws its content itself. */
const SMALLEST_OUTLINE = 40;

const isSubstantive = (snapshot = ''): boolean =>
  snapshot.replace(/\s+/g, ' ').trim().length >= SMALLEST_OUTLINE;

export function routeDomVerify({
  assertionKind,
  target,
  afterSnapshot,
  beforeSnapshot,
  canvas,
}: {
  assertionKind: AssertionKind;
  target: string;
  afterSnapshot?: string;
  beforeSnapshot?: string;
  canvas?: boolean;
}): DomRouting {
  if (!afterSnapshot || !isSubstantive(afterSnapshot)) return abstain('no_dom_snapshot');
  if (canvas) return abstain('canvas_dominant');
  if (!target.trim()) return abstain('no_target');
  const after = extractStateFromAriaSnapshot(afterSnapshot);
  if (assertionKind === 'count') {
    const wanted = parseCountTarget(target);
    if (!wanted) return abstain('count_target_unparseable');
    return findCount(after, wanted.kindTokens) === undefined
      ? abstain('count_not_derivable')
      : resolve('count_derivable', { after });
  }
  const isIn = (facts: GroundedStateFacts) => comparePresence(facts, target).verdict === 'present';
  if (!isIn(after)) return abstain('target_not_in_dom');
  if (assertionKind === 'presence') return resolve('target_in_dom', { after });
  const before =
    beforeSnapshot && isSubstantive(beforeSnapshot) ? extractStateFromAriaSnapshot(beforeSnapshot) : after;
  return resolve('target_in_dom', { before: isIn(before) ? before : after, after });
}

const abstain = (reason: DomRoutingReason): DomRouting => ({
  domResolvable: false,
  domGrounded: false,
  reason,
});
const resolve = (reason: DomRoutingReason, frames: Frames): DomRouting => ({
  domResolvable: true,
  domGrounded: true,
  reason,
  frames,
});

/** Failures that only say that the outline lacks something. */
export const isBlindAbsenceFail = (denotationReason: string | undefined): boolean =>
  denotationReason === 'absent' || denotationReason === 'appeared_absent';
