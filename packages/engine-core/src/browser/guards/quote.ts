const LONGEST_QUOTE = 120;
const HIDDEN = '•••';

/** A page's own words for people to read: one short line without the secrets that the page may repeat. */
export function quote(text: string, secrets: Iterable<string>): string {
  let line = inOneLine(text);
  for (const secret of secrets) {
    line = withoutPart(withoutPart(line, inOneLine(secret)), encodeURIComponent(secret));
  }
  return line.length > LONGEST_QUOTE ? `${line.slice(0, LONGEST_QUOTE - 1).trimEnd()}…` : line;
}

/** Pages also change the letter case. */
function withoutPart(line: string, part: string): string {
  const place = part === '' ? -1 : line.toLowerCase().indexOf(part.toLowerCase());
  if (place < 0) return line;
  return line.slice(0, place) + HIDDEN + withoutPart(line.slice(place + part.length), part);
}

/**
 * Ready to stand between quotation marks in a sentence of the service, which the text must neither end nor continue.
 * Characters that do not show, or that turn the direction of what follows, are left out.
 */
export const inOneLine = (text: string): string =>
  text
    .replace(/[\p{Cc}\p{Zl}\p{Zp}\s]+/gu, ' ')
    .replace(/\p{C}/gu, '')
    .replace(/["“”„]/g, "'")
    .trim();
