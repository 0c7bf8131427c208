/** More than a row has room for. */
const MOST_LETTERS = 300;

/** A title as lists show it: one of a million letters would hold up the window each time that it is drawn. */
export const rowText = (text: string): string =>
  text.length > MOST_LETTERS ? `${text.slice(0, MOST_LETTERS)}…` : text;
