/** The commands that a shell would run, each as its words: an argument that nobody quoted may well hold one of its own. */
export function readShellLine(line: string): string[][] {
  const commands: string[][] = [[]];
  let word: string | undefined;
  const endWord = () => {
    if (word !== undefined) commands.at(-1)!.push(word);
    word = undefined;
  };
  for (const [part] of line.matchAll(/'[^']*'?|"(?:\\.|[^"\\])*"?|\\.|[;&|\n]|\s+|./gs)) {
    if (/^[;&|\n]$/.test(part)) {
      endWord();
      commands.push([]);
    } else if (/^\s/.test(part)) endWord();
    else word = (word ?? '') + unquote(part);
  }
  endWord();
  return commands.filter(words => words.length);
}

function unquote(part: string): string {
  if (part[0] === "'") return part.replaceAll("'", '');
  if (part[0] === '"')
    return part
      .slice(1)
      .replace(/"$/, '')
      .replace(/\\(["\\$`])/g, '$1');
  return part.length > 1 ? part.slice(1) : part;
}
