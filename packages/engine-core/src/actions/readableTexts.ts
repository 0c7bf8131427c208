import { readOutline } from '../reading/outline.ts';

const FIELDS: ReadonlySet<string> = new Set(['textbox', 'searchbox', 'spinbutton', 'combobox', 'slider']);

/**
 * What people read on a screen, line by line. Neither references and focus nor what somebody filled in, so that a
 * screen stays the same after a reload and while an agent fills in its form.
 */
export function readableTexts(outline: string): string[] {
  let fieldDepth = Number.POSITIVE_INFINITY;
  return readOutline(outline).flatMap(({ role, name, text, depth }) => {
    if (depth > fieldDepth) return [];
    const isField = FIELDS.has(role);
    fieldDepth = isField ? depth : Number.POSITIVE_INFINITY;
    return (isField ? name : text) || [];
  });
}
