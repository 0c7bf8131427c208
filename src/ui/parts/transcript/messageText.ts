/** Models write lists in one line; Markdown only sees a list whose items begin a line. */
export function spaceNumberedItems(text: string): string {
  let last = 0;
  const breakLine = (line: string) =>
    line.replace(/(?:^\s*|(?<=\S)\s+)(\d{1,2})(?=\.\s)/g, (item, digits, position) => {
      // A sentence may end with a number, too.
      const isItem = Number(digits) === 1 || Number(digits) === last + 1;
      if (isItem) last = Number(digits);
      return isItem && hasWords(line.slice(0, position)) ? `\n\n${digits}` : item;
    });
  return text
    .split('\n')
    .map(line => (isTableRowOrHeading(line) ? line : breakLine(line)))
    .join('\n');
}

const isTableRowOrHeading = (line: string) => /^\s*[|#]/.test(line);
/** More than the signs of a bullet or a quotation. */
const hasWords = (text: string) => /[^\s>*+-]/.test(text);

/** True as well for a text of nothing but the model's control tokens. */
export function isBlankModelText(text: string | undefined): boolean {
  const hasTokens = text?.includes('<');
  return !(hasTokens ? text?.replace(/<ctrl\d+>/gi, '') : text)?.trim();
}

/** An answer without the signs of Markdown, which a voice would spell out and a search would stumble over. */
export function plainText(markdown: string): string {
  return markdown
    .replace(/^[|: -]+$/gm, '')
    .replace(/^[ \t]*(?:#+|>|[-*])[ \t]+/gm, '')
    .replace(/\[([^[\]\n]*)\]\([^()\s]*\)/g, '$1')
    .replace(/[*`]+/g, '')
    .replace(/\|/g, ' ');
}
