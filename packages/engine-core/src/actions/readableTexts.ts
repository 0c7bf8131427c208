import { snapshotLineIndent, snapshotLineRole } from '../trace/snapshotPruning.ts';
import { containsTransientDomAnnotation, transientAnnotationText } from '../trace/transientAnnotations.ts';

const FIELDS: ReadonlySet<string> = new Set(['textbox', 'searchbox', 'spinbutton', 'combobox', 'slider']);

/** Lines that tell of changes, of addresses or of the way here, and of no text on the page. */
const NO_TEXT =
  /^\s*(?:- \[.*\]$|- \/\w+:|\[Between screenshots\]|(?:navigated|hash changed) to |scrolled by )/;
const ROLE = /^- '?[a-z]+(?=[ :]|$)/;

/**
 * What people read on a screen, line by line. Neither references and focus nor what somebody filled in, so that a
 * screen stays the same after a reload and while an agent fills in its form.
 */
export function readableTexts(outline: string): string[] {
  const texts: string[] = [];
  let fieldIndent = Number.POSITIVE_INFINITY;
  for (const line of outline.split('\n')) {
    const indent = snapshotLineIndent(line);
    if (indent > fieldIndent) continue;
    const isField = FIELDS.has(snapshotLineRole(line) ?? '');
    fieldIndent = isField ? indent : Number.POSITIVE_INFINITY;
    if (NO_TEXT.test(line)) continue;
    const text = textOfLine(isField ? withoutValue(line) : line);
    if (text) texts.push(text);
  }
  return texts;
}

function textOfLine(line: string): string {
  // A message that has gone meanwhile may have been read before.
  if (containsTransientDomAnnotation(line)) return transientAnnotationText(line);
  return line
    .trim()
    .replace(ROLE, '')
    .replace(/\[[^[\]]*\]|"/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/^[ :]+/, '')
    .replace(/ ?:?'?$/, '');
}

function withoutValue(line: string): string {
  const end = line.lastIndexOf(']:');
  return end < 0 ? line : line.slice(0, end + 1);
}
