/** Models write lists in one line; Markdown only sees a list whose items begin a paragraph. */
export function spaceNumberedItems(text: string): string {
  return text.replace(/(?<=\S)\s+(?=\d{1,2}\.\s)/g, '\n\n');
}

/** True as well for a text of nothing but the model's control tokens. */
export function isBlankModelText(text: string | undefined): boolean {
  return !text?.replace(/<ctrl\d+>/gi, '').trim();
}

/** An answer as it is read aloud: without the signs of Markdown, which a voice would spell out. */
export function spokenText(markdown: string): string {
  return markdown
    .replace(/^[|: -]+$/gm, '')
    .replace(/^[ \t]*(?:#+|>|[-*])[ \t]+/gm, '')
    .replace(/[*`|]+/g, ' ');
}
