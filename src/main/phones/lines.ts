/** What a tool has printed, line by line. Windows ends them with two letters. */
export const linesOf = (text: string): string[] =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean);
