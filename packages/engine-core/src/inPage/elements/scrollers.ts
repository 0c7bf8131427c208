export type Axis = 'X' | 'Y';

export const hasMoreThanShows = (element: Element, axis: Axis): boolean =>
  axis === 'Y'
    ? element.scrollHeight > element.clientHeight + 1
    : element.scrollWidth > element.clientWidth + 1;

/** The window follows its outer element, or the body when that one says nothing. */
export function windowScrolls(axis: Axis): boolean {
  const overflowOf = (element: Element) => getComputedStyle(element)[`overflow${axis}`];
  const outer = overflowOf(document.documentElement);
  const overflow = outer === 'visible' && document.body ? overflowOf(document.body) : outer;
  return overflow !== 'hidden' && overflow !== 'clip';
}

/** Whether a part of the page does so by itself. */
export const scrolls = (element: Element, axis: Axis): boolean =>
  element !== document.documentElement &&
  hasMoreThanShows(element, axis) &&
  /auto|scroll/.test(getComputedStyle(element)[`overflow${axis}`]);

/** How far people can still scroll back. Chats begin at their end, and pages in Arabic on the right. */
export function wayBack(element: Element, axis: Axis): number {
  const [position, length] =
    axis === 'Y'
      ? [element.scrollTop, element.scrollHeight - element.clientHeight]
      : [element.scrollLeft, element.scrollWidth - element.clientWidth];
  const isReversed = length > 0 && beginsAtEnd(element, axis);
  const isUsable = () =>
    element === document.scrollingElement ? windowScrolls(axis) : scrolls(element, axis);
  return isReversed && isUsable() ? position + length : position;
}

function beginsAtEnd(element: Element, axis: Axis): boolean {
  const { display, direction, flexDirection, writingMode } = getComputedStyle(element);
  const turn = display.endsWith('flex') ? flexDirection : '';
  if (axis === 'Y') return turn === 'column-reverse';
  return writingMode === 'vertical-rl' || (direction === 'rtl') !== (turn === 'row-reverse');
}
