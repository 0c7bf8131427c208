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
  entry: OutlineElement;
  /** All that stands beside it, and itself. */
  besides: readonly OutlineNode[];
  /** Counted from 1, as lists number their entries. */
  number: number;
  /** What stands before it and is no entry. Of a cell, how many its row has: with a column less, it is that of another one. */
  caption: string;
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
  const placeIn = (
    path: readonly OutlineElement[],
    height: number,
    outline: readonly OutlineNode[],
  ): Place => {
    const entry = path.at(-height)!;
    const besides = path.length > height ? childrenOf(path.at(-height - 1)!) : outline;
    const captions = besides.slice(0, besides.indexOf(entry)).filter(each => !holdsTwin(each));
    const caption = CELLS.has(entry.role)
      ? String(besides.length)
      : String(captions.map(textsIn).findLast(texts => texts.length > 0) ?? '');
    return { entry, besides, number: besides.filter(holdsTwin).indexOf(entry) + 1, caption };
  };
  for (let height = 1; height <= Math.min(then.length, today.length); height += 1) {
    const [was, is] = [placeIn(then, height, read), placeIn(today, height, now)];
    const isOneOfSeveral = [was, is].some(({ besides }) => besides.filter(holdsTwin).length > 1);
    if (!isOneOfSeveral) continue;
    if (textsIn(was.entry).length > MOST_TEXTS) break;
    if (!isSame(was, is, written)) return { was: inShort(was), is: inShort(is) };
  }
  return undefined;
}

/**
 * An entry is where most of what told it from the others is. It has moved when another place says more of that than this one,
 * and is gone when little of it is left here, unless the agent itself has written something else.
 */
function isSame(was: Place, is: Place, written: readonly string[]): boolean {
  const own = ownMarks(was);
  const keptIn = (marks: readonly string[]) => own.filter(mark => marks.includes(mark));
  const kept = keptIn(ownMarks(is));
  const isFirstLeft = kept.length > 0 && kept[0] === own[0];
  // A column stays what it is called when the agent moves its cards to another. "Question 4" may only say which place it is.
  if (isFirstLeft && !/[#\d]/.test(own[0]!)) return true;
  const keptBy = (node: OutlineNode) => keptIn(marksOf(node)).length;
  const hasIt = (node: OutlineNode) => keptBy(node) > keptBy(is.entry) && !hasOnlyGained(node, was, is);
  if (othersOf(is).some(hasIt)) return false;
  return (
    (wordsOf(was.entry) === wordsOf(is.entry) &&
      (was.caption === is.caption || ![was, is].some(hasDouble))) ||
    isFirstLeft ||
    kept.length * 2 > own.length ||
    isWritten(was, is, written)
  );
}

/** "Default" may go from one card to another, and both are still themselves. */
function hasOnlyGained(node: OutlineNode, was: Place, is: Place): boolean {
  const before = was.besides[is.besides.indexOf(node)];
  const own = typeof before === 'object' ? ownMarks({ ...was, entry: before }) : [];
  return own.length > 0 && own.every(mark => marksOf(node).includes(mark));
}

/** The agent has written into it, and all others stand as they were, but for what it has written there. */
function isWritten(was: Place, is: Place, written: readonly string[]): boolean {
  const isKept = (node: OutlineNode, index: number) => {
    const [before, after] = [marksOf(node), marksOf(is.besides[index] ?? '')];
    const isNew = after.some(mark => written.includes(mark) && !before.includes(mark));
    return isNew || (node !== was.entry && before.every(mark => after.includes(mark)));
  };
  return was.besides.indexOf(was.entry) === is.besides.indexOf(is.entry) && was.besides.every(isKept);
}

const wordsOf = (node: OutlineNode): string => String(textsIn(node));

/** Then only the caption before it tells which of them it is. */
const hasDouble = (place: Place): boolean =>
  othersOf(place).some(each => wordsOf(each) === wordsOf(place.entry));

const othersOf = ({ entry, besides }: Place): OutlineNode[] => besides.filter(each => each !== entry);

/** What nothing beside it says. Beside a name, mere numbers may only say which place it is: a room, or the row of a list. */
function ownMarks({ entry, besides, number }: Place): string[] {
  const known = new Set(besides.filter(each => each !== entry).flatMap(marksOf));
  const own = marksOf(entry).filter(mark => !known.has(mark) && mark !== String(number));
  const names = own.filter(mark => LETTER.test(mark));
  const at = besides.indexOf(entry);
  const says = (index: number, wanted: number) => marksOf(besides[index] ?? '').includes(String(wanted));
  const goesUp = (mark: string) => says(at - 1, Number(mark) - 1) || says(at + 1, Number(mark) + 1);
  const isNamed = names.some(name => !/\d/.test(name)) || (names.length > 0 && own.some(goesUp));
  return isNamed ? names : own;
}

/** Numbers count on, or only say which place it is, so what tells entries apart without them counts twice. */
const marksOf = (node: OutlineNode): string[] =>
  [...textsIn(node), ...heldIn(node)].flatMap(text => [text.replace(/\d+/g, '#'), text]);

/** Forms keep the names of their entries in fields. */
const heldIn = (node: OutlineNode): string[] =>
  typeof node !== 'string' && FIELDS.has(node.role)
    ? withoutMarks(node.text ?? '')
    : childrenOf(node).flatMap(heldIn);

const inShort = (place: Place): string => {
  const own = ownMarks(place).filter(mark => !mark.includes('#'));
  return [...new Set(own.length > 0 ? own : textsIn(place.entry))].slice(0, 2).join(' ');
};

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
