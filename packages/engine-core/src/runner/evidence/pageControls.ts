// What a page tells of its controls, in short: all pages of a long run are asked for it again and again.
import { type OutlineNode, readOutline } from '../../reading/outline.ts';
import { remembering } from '../../reading/remembering.ts';

interface PageControls {
  /** What can be on, off or disabled; of equal ones only the first two. */
  controls: readonly OutlineNode[];
  /** Of any element, such as "disabled". */
  states: ReadonlySet<string>;
  /** What empty fields ask for. */
  placeholders: readonly string[];
}

const HAS_STATE = /^(?:button|checkbox|switch|radio|option|tab|menuitemcheckbox|menuitemradio)$/;
const REMEMBERED_CHARS = 10_000_000;

export const readControls = remembering(REMEMBERED_CHARS, (outline): PageControls => {
  const nodes = readOutline(outline);
  const alike = new Map<string, number>();
  const controls = nodes.filter(({ role, name, states }) => {
    if (!HAS_STATE.test(role)) return false;
    const key = [role, name, ...states].join('\n');
    alike.set(key, (alike.get(key) ?? 0) + 1);
    return alike.get(key)! <= 2;
  });
  return {
    controls,
    states: new Set(nodes.flatMap(({ states }) => states)),
    placeholders: nodes.flatMap(({ value, placeholder }) => (value === '' && placeholder) || []),
  };
});
