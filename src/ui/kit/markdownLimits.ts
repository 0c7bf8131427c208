/** Marks that can open or close something inside a paragraph, and quotes in quotes. */
const MARKS = /[*_~![\]>]/g;
const MOST_MARKS = 1000;
const LISTS_IN_LISTS = /(?:[-+*][ \t]){200}/;

/**
 * Parsing time grows with the cube of the nesting, and deep nesting overflows the stack: a line of asterisks that an
 * agent copied from a page could freeze the window for minutes. Such a text is better shown as it is.
 */
function nestsTooDeep(text: string): boolean {
  if (text.length < MOST_MARKS / 2) return false;
  if (LISTS_IN_LISTS.test(text)) return true;
  // Marks pair up inside one paragraph, and inside one row of a table.
  return text.split(/\n(?=\||[ \t]*\n)/).some(part => (part.match(MARKS)?.length ?? 0) > MOST_MARKS);
}

const MOST_CELLS = 4000;
/** Also inside quotations and lists. */
const LINE_UNDER_HEADER = /^[\s|:>*+\d.-]+$/;

/** Every row gets as many cells as the header has, so that a few thousand letters can ask for a million of them. */
function hasHugeTable(text: string): boolean {
  let cells = 0;
  let columns = 0;
  for (const line of text.split('\n')) {
    if (line.trim() === '') columns = 0;
    else if (LINE_UNDER_HEADER.test(line) && line.includes('-')) columns = line.split('|').length;
    cells += columns;
    if (cells > MOST_CELLS) return true;
  }
  return false;
}

/** A list of a million letters takes more than a minute to draw. */
const MOST_LETTERS = 100_000;

/** Whether a text would freeze the window if it were shown as what it says it is. */
export const isTooHeavy = (text: string): boolean =>
  text.length > MOST_LETTERS || nestsTooDeep(text) || hasHugeTable(text);
