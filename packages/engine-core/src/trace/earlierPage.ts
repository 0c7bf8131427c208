// A page that the agent has left, as it remembers it: all that stood there, without the handles of its controls, which are
// dead, and without the boxes around them.

const NODE = /^(\s*)- (.*)$/;
const HANDLES = / \[(?:ref=[^\]]*|cursor=pointer|active)\]/g;
/** Boxes without a name or a text of their own, but for those that tell one item of a list from the next. */
const BARE_BOX = /^(?:generic|paragraph|text|none|main|list|group|rowgroup|tablist|tabpanel):?$/;
const ADDRESS = /^\/\w+:/;
/** Where changes were told, these speak of nodes that only their handles name. */
const NOTE_ON_CHANGES = /^\[(?:\d+ unchanged|removed: .*|moved away: .*)\]$/;

export function rememberPage(outline: string): string[] {
  /** How far each node was indented that encloses the next line and is still there. */
  const enclosing: number[] = [];
  return outline.split('\n').flatMap(line => {
    const [, blanks = '', node] = NODE.exec(line) ?? [];
    if (node === undefined) return line.trim() === '' ? [] : [line];
    while ((enclosing.at(-1) ?? -1) >= blanks.length) enclosing.pop();
    const told = node.replace(HANDLES, '');
    if ([BARE_BOX, ADDRESS, NOTE_ON_CHANGES].some(idle => idle.test(told))) return [];
    const indent = '  '.repeat(enclosing.length);
    enclosing.push(blanks.length);
    return [`${indent}- ${told}`];
  });
}
