/** Models write lists in one line; Markdown only sees a list whose items begin a line. */
export function spaceNumberedItems(text: string): string {
  let last = 0;
  let isCode = false;
  const breakLine = (line: string) =>
    line.replace(/(?:^\s*|(?<=\S)\s+)(\d{1,2})(?=\.\s)/g, (item, digits, position) => {
      const before = line.slice(0, position);
      const number = Number(digits);
      const isItem = number === 1 ? mayPrecedeList(before) : number === last + 1;
      if (isItem) last = number;
      return isItem && hasWords(before) ? `\n\n${digits}` : item;
    });
  return text
    .split('\n')
    .map(line => {
      if (/^\s*(```|~~~)/.test(line)) isCode = !isCode;
      return isCode || isTableRowOrHeading(line) ? line : breakLine(line);
    })
    .join('\n');
}

/** Sentences end with a number, too, and some languages write dates with a period: "am 1. Mai". */
const mayPrecedeList = (text: string) => !hasWords(text) || /[^\p{L}\p{N}\s*_][\s*_]*$/u.test(text);

const isTableRowOrHeading = (line: string) => /^\s*[|#]/.test(line);
/** More than the signs of a bullet or a quotation. */
const hasWords = (text: string) => /[^\s>*+-]/.test(text);

/** An answer without the signs of Markdown, which a voice would spell out and a search would stumble over. */
export function plainText(markdown: string): string {
  return markdown
    .replace(/^[|: -]+$/gm, '')
    .replace(/^[ \t]*(?:#+|>|[-*])[ \t]+/gm, '')
    .replace(/\[([^[\]\n]*)\]\([^()\s]*\)/g, '$1')
    .replace(/[*`]+/g, '')
    .replace(/\|/g, ' ');
}
