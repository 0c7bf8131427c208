// What people call the parts of an Android screen: some apps have the words of a control in its parts, others beside it.
import type { Rectangle, ScreenElement } from '@zorvanta/engine-core';
import { sizeOf } from '@zorvanta/engine-core/browser';

/** With the names and kinds that only the parts around them tell. */
export function withNames(all: readonly ScreenElement[]): ScreenElement[] {
  const elements = all.filter(element => !isMark(element));
  const kinds = new Map(all.filter(isMark).map(mark => [markedBy(mark, elements), mark.type]));
  // What stands in a button within a field is the button's.
  const owners = new Map(elements.map(part => [part, controlsAround(part.rect!, elements)[0]]));
  const named = elements.map(element => {
    const { type, text, label, checked, selected, clickable, enabled, inPage } = element;
    const isField = type!.endsWith('EditText') && !inPage;
    if (label || (text && !isField)) return element;
    const parts = elements.filter(part => part !== element && owners.get(part) === element);
    if (isField) return { ...element, label: nameOfField(element, parts) };
    const kind = kinds.get(element);
    const isState = checked !== undefined || (selected && clickable);
    if (isState && !kind) return { ...element, label: wordsInRow(element, elements) };
    if (!kind && !(clickable && enabled === false)) return element;
    const words = parts.flatMap(part => part.text || part.label || []);
    return { ...element, type: kind ?? type, label: words.join(', ') };
  });
  const isRepeated = ({ text, clickable, rect }: ScreenElement) =>
    text && !clickable && controlsAround(rect!, named).some(({ label }) => label === text);
  return named.filter(element => !isRepeated(element));
}

/** Apps made with Compose have the words of a control in its parts, and an empty part tells what kind it is of. */
const isMark = ({ type, text, label, clickable }: ScreenElement): boolean =>
  /\.(?:(?:Radio)?Button|CheckBox)$/.test(type!) && !text && !label && !clickable;

/** A small control within another one may lie in its middle, where the mark has its own. */
const markedBy = ({ rect }: ScreenElement, elements: readonly ScreenElement[]): ScreenElement | undefined =>
  controlsAround(rect!, elements).find(control => sizeOf(control.rect!) >= sizeOf(rect!));

/** Icons in a field are described, and below its middle stands what is wrong with it. */
function nameOfField({ rect }: ScreenElement, parts: readonly ScreenElement[]): string | undefined {
  const middle = rect!.y + rect!.height / 2;
  return parts.find(part => part.text && !part.label && part.rect!.y < middle)?.text;
}

/** The smallest one first. */
const controlsAround = (rect: Rectangle, elements: readonly ScreenElement[]): ScreenElement[] =>
  elements
    .filter(each => each.clickable && isMidIn(rect, each.rect!))
    .toSorted((one, other) => sizeOf(one.rect!) - sizeOf(other.rect!));

/** Many apps take taps on all of the screen, to put the keyboard away. No row is as many times as high as its box. */
const GROUND_HEIGHTS = 10;

/** A switch or a box mostly stands beside its words, and a tab around them. Nothing else tells it from the others. */
function wordsInRow(box: ScreenElement, elements: readonly ScreenElement[]): string {
  const { y, height } = box.rect!;
  const rows = controlsAround(box.rect!, elements)
    .map(({ rect }) => rect!)
    .filter(row => row.height < GROUND_HEIGHTS * height);
  for (const row of [...rows, { x: 0, y, width: Number.POSITIVE_INFINITY, height }]) {
    const parts = elements.filter(({ rect }) => isMidIn(rect!, row));
    const texts = parts.filter(({ text }) => text);
    // Beside the title of a task may stand "Delete".
    const own = texts.filter(part => !isOfAnother(part, box, elements));
    const words = (own.length > 0 ? own : texts).map(({ text }) => text);
    // Of several in a row nobody knows whose they are.
    const isShared = parts.some(part => part !== box && part.checked !== undefined);
    if (words.length > 0 && !isShared) return words.join(', ');
  }
  return '';
}

/** Whether it stands in a control beside the box. */
const isOfAnother = (part: ScreenElement, box: ScreenElement, elements: readonly ScreenElement[]): boolean =>
  controlsAround(part.rect!, elements).some(each => each !== part && !isMidIn(box.rect!, each.rect!));

const isMidIn = (inner: Rectangle, { x, y, width, height }: Rectangle): boolean => {
  const [midX, midY] = [inner.x + inner.width / 2, inner.y + inner.height / 2];
  return midX >= x && midX <= x + width && midY >= y && midY <= y + height;
};
