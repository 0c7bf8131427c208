// Many controls are called alike, such as "Edit" in each row, and people tell them apart by what stands around them. Apps
// sort and filter by writing other things into the rows that are there, and then the same control belongs to another thing.
import { childrenOf, type OutlineElement, type OutlineNode } from './outline.ts';

const CELLS = new Set(['cell', 'gridcell']);
const NAMED_BY_CONTENT = new Set([...CELLS, 'row']);
const FIELDS = new Set(['textbox', 'searchbox', 'combobox', 'spinbutton', 'slider']);
/** More than an entry of a list has. What stands in larger parts of a page may well be other, and they are the same. */
const MOST_TEXTS = 20;
const LETTER = /\p{L}/u;

interface Place {
  /** What it says and no place beside it, in order. */
  own: string[];
  texts: string[];
  /** No place beside it says just the same. */
  isUnique: boolean;
  /** What the places beside it say. */
  others: string[];
  index: number;
  /** What tells it from another that says the same: the caption before it, and of a cell where it stands. */
  before: string;
  isCell: boolean;
}

/**
 * Tells what a control is beside now, where that is another thing than it was beside when the agent read of it. What the
 * agent has written since then makes nothing another thing.
 */
export function otherPlaceOf(
  ref: string,
  read: readonly OutlineNode[],
  now: readonly OutlineNode[],
  written: readonly string[],
  /** Another one, where it was drawn anew. */
  refNow = ref,
): { was: string; is: string } | undefined {
  if (read === now) return undefined;
  const [then, today] = [pathTo(ref, read), pathTo(refNow, now)];
  if (!then || !today) return undefined;
  const { role, name } = then.at(-1)!;
  const isTwin = (node: OutlineNode): boolean =>
    typeof node !== 'string' && node.role === role && (node.name === name || NAMED_BY_CONTENT.has(role));
  const holdsTwin = (node: OutlineNode): boolean => isTwin(node) || childrenOf(node).some(holdsTwin);
  for (let height = 1; height <= Math.min(then.length, today.length); height += 1) {
    const [before, after] = [besidesOf(then, height, read), besidesOf(today, height, now)];
    const isOneOfSeveral = [before, after].some(besides => besides.filter(holdsTwin).length > 1);
    if (!isOneOfSeveral) continue;
    const [was, is] = [
      placeIn(before, then.at(-height)!, holdsTwin),
      placeIn(after, today.at(-height)!, holdsTwin),
    ];
    if (was.texts.length > MOST_TEXTS) break;
    if (!isSame(was, is) && !isWritten(was, is, written)) return { was: inShort(was), is: inShort(is) };
  }
  return undefined;
}

function isSame(was: Place, is: Place): boolean {
  if (was.isUnique && is.isUnique && String(was.texts) === String(is.texts)) return true;
  if (hasCounted(was, is)) return true;
  if (was.own.length === 0) return was.before === is.before && String(was.texts) === String(is.texts);
  const kept = was.own.filter(text => is.own.includes(text));
  return kept[0] === was.own[0] || kept.length * 2 > was.own.length;
}

/** "Ada, for 5 s" counts on, but is still Ada's. One number may change where the rest tells it from all beside it. */
function hasCounted(was: Place, is: Place): boolean {
  const [before, after] = [wordsOf(was.texts), wordsOf(is.texts)];
  const kept = before.filter((word, index) => word === after[index]);
  const [counted = '', ...more] = before.filter(word => !kept.includes(word));
  const shape = (word = '') => word.replace(/\d+/g, '0');
  if (before.length !== after.length || more.length > 0) return false;
  const isAlike = (text: string) => kept.every(word => wordsOf([text]).includes(word));
  return (
    /\d/.test(counted) &&
    shape(counted) === shape(after[before.indexOf(counted)]) &&
    ![...was.others, ...is.others].some(isAlike)
  );
}

const wordsOf = (texts: readonly string[]): string[] => String(texts).split(/[\s,]+/);

/** The agent itself has written into it, and all else stands as it was. */
function isWritten(was: Place, is: Place, written: readonly string[]): boolean {
  if (was.index !== is.index) return false;
  // What is written into one cell may change others of its row, but none of them moves.
  if (was.isCell && was.others.length === is.others.length)
    return is.others.some((texts, index) => texts !== was.others[index] && written.includes(texts));
  const isNew = (text: string) => is.texts.includes(text) && !was.texts.includes(text);
  // It may have written into several of them.
  const isKept = (texts: string, index: number) =>
    is.others[index]?.split(',').every(text => texts.split(',').includes(text) || written.includes(text));
  // What stood here stands elsewhere when new entries have come before it.
  const beside = is.others.join().split(',');
  const hasMoved = (text: string) => beside.includes(text) && !is.texts.includes(text);
  return written.some(isNew) && was.others.every(isKept) && !was.own.some(hasMoved);
}

const inShort = ({ own, texts }: Place): string => (own.length > 0 ? own : texts).slice(0, 2).join(' ');

const besidesOf = (path: readonly OutlineElement[], height: number, outline: readonly OutlineNode[]) =>
  path.length > height ? childrenOf(path.at(-height - 1)!) : outline;

function placeIn(
  besides: readonly OutlineNode[],
  place: OutlineElement,
  holdsTwin: (node: OutlineNode) => boolean,
): Place {
  const beside = besides.filter(each => each !== place).map(textsIn);
  const known = new Set(beside.flat());
  const texts = textsIn(place);
  const others = beside.map(String);
  const index = besides.indexOf(place);
  const isCell = CELLS.has(place.role);
  const captions = besides.slice(0, index).filter(each => !holdsTwin(each));
  return {
    own: texts.filter(text => LETTER.test(text) && !known.has(text)),
    texts,
    isUnique: !others.includes(String(texts)),
    others,
    index,
    isCell,
    before: String(
      isCell ? others.slice(0, index).filter(Boolean) : (captions.map(textsIn).findLast(hasText) ?? ''),
    ),
  };
}

const hasText = (texts: readonly string[]): boolean => texts.length > 0;

function pathTo(ref: string, nodes: readonly OutlineNode[]): OutlineElement[] | undefined {
  for (const node of nodes) {
    if (typeof node === 'string') continue;
    if (node.ref === ref) return [node];
    const path = pathTo(ref, childrenOf(node));
    if (path) return [node, ...path];
  }
  return undefined;
}

/** The names of boxes only repeat what is in them. Marks such as the arrow of a sorted column come and go. */
function textsIn(node: OutlineNode): string[] {
  if (typeof node === 'string') return withoutMarks(node);
  const { role, name = '', text = '' } = node;
  const children = childrenOf(node);
  if (FIELDS.has(role)) return withoutMarks(name);
  const own = children.length === 0 ? withoutMarks(name) : [];
  return [...own, ...withoutMarks(text), ...children.flatMap(textsIn)];
}

export const withoutMarks = (text: string): string[] => {
  const words = text.replace(/[^\p{L}\p{N}]+/gu, ' ').trim();
  return words ? [words] : [];
};
