// Tables, galleries and chats often place their parts by styles alone. Who sorts one sees another order than the document's.
import { LONGEST_TRANSITION_MS } from '../changes/motion.ts';

/** Borders of neighbours may share a pixel. */
const SHARED = 2;
/** Texts for screen readers alone are cut down to it, and stand anywhere. */
const PIXEL = 1;

const known = new Set<Element>();

/** The parts of each box that people see in another order than the document has them in. */
export function partsAsSeen(changed: Iterable<Element>): Element[][] {
  bringToTheirPlaces();
  const boxes = new Set<Element>();
  for (const element of changed) {
    for (const box of [element, element.parentElement]) {
      // To measure the parts of a long list takes as long as to walk through it.
      if (box && box.firstElementChild !== box.lastElementChild) boxes.add(box);
    }
  }
  for (const box of boxes) {
    if (isTurned(box)) known.add(box);
    else known.delete(box);
  }
  return [...known].flatMap(box => {
    if (!box.isConnected) known.delete(box);
    const lines = linesIn(box);
    return lines ? [lines.flat().map(({ part }) => part)] : [];
  });
}

const MOVES = ['top', 'left', 'transform', 'translate'];

/** On a busy machine rows begin late to slide to their new places, and only there they stand in their order. */
function bringToTheirPlaces(): void {
  const sliding = document.getAnimations().filter(({ effect, playState, playbackRate }) => {
    // One that stands still has no end.
    if (!(effect instanceof KeyframeEffect) || playState !== 'running' || playbackRate === 0) return false;
    const moves = effect.getKeyframes().some(frame => MOVES.some(property => property in frame));
    return moves && Number(effect.getComputedTiming().endTime) <= LONGEST_TRANSITION_MS;
  });
  const around = ({ effect }: Animation) => (effect as KeyframeEffect).target?.parentElement;
  for (const together of Map.groupBy(sliding, around).values())
    if (together.length > 1) for (const animation of together) animation.finish();
}

const hasPlace = ({ width, height }: DOMRect): boolean => width > PIXEL && height > PIXEL;

/** Also in columns, people read on below or beside what they have read. */
function isTurned(around: Element): boolean {
  let before: DOMRect | undefined;
  for (const part of around.children) {
    const box = part.getBoundingClientRect();
    if (!hasPlace(box)) continue;
    const goesOn = !before || box.top >= before.bottom - SHARED || box.left >= before.right - SHARED;
    if (!goesOn) {
      const goesLeft = box.right <= before!.left + SHARED;
      const goesUp = box.bottom <= before!.top + SHARED;
      if (goesLeft ? !readsLeftward(around) : goesUp) return true;
    }
    before = box;
  }
  return false;
}

const readsLeftward = (element: Element): boolean => getComputedStyle(element).direction === 'rtl';

interface Placed {
  part: Element;
  box: DOMRect;
}

/** Nothing where parts lie on top of one another: only the document tells which of them comes first. */
function linesIn(around: Element): Placed[][] | undefined {
  const placed = [...around.children]
    .filter(part => part.checkVisibility({ opacityProperty: true, visibilityProperty: true }))
    .map(part => ({ part, box: part.getBoundingClientRect() }))
    .filter(({ box }) => hasPlace(box))
    .sort((one, other) => one.box.top - other.box.top);
  const lines: Placed[][] = [];
  let end = -Infinity;
  for (const each of placed) {
    if (each.box.top >= end - SHARED) lines.push([]);
    lines.at(-1)!.push(each);
    end = Math.max(end, each.box.bottom);
  }
  for (const line of lines) {
    line.sort((one, other) => one.box.left - other.box.left);
    if (line.some(({ box }, index) => box.right > (line[index + 1]?.box.left ?? Infinity) + SHARED))
      return undefined;
    if (readsLeftward(around)) line.reverse();
  }
  return lines;
}
