/** Keeps each short word on one line with the word after it. */
export const bindShortWords = (text: string): string =>
  text.replace(/(?<=^|[\s(«"'])(\p{L}{1,3})[ \t]+/gu, '$1\u00a0');
