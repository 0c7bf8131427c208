/** Marks that can open or close something inside a paragraph, and quotes in quotes. */
const MARKS = /[*_~![\]>]/g;
const MOST_MARKS = 1000;
const LISTS_IN_LISTS = /(?:[-+*][ \t]){200}/;

/**
 * Parsing time grows with the cube of the nesting, and deep nesting overflows the stack: a line of asterisks that an
 * agent copied from a page could freeze the window for minutes. Such a text is better shown as it is.
 */
export function nestsTooDeep(text: string): boolean {
  if (text.length < MOST_MARKS / 2) return false;
  if (LISTS_IN_LISTS.test(text)) return true;
  // Marks pair up inside one paragraph, and inside one row of a table.
  return text.split(/\n(?=\||[ \t]*\n)/).some(part => (part.match(MARKS)?.length ?? 0) > MOST_MARKS);
}
