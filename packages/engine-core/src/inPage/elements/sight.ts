// What people could get to see: by looking, or by scrolling as far as the page lets them.
import { frameworkHandlerOf, isControl } from './controls.ts';
import { onListening } from './listeners.ts';
import { type Axis, hasMoreThanShows, scrolls, wayBack, windowScrolls } from './scrollers.ts';
import { childrenOf, parentOf } from './tree.ts';

const AXES = ['X', 'Y'] as const;

type Span = readonly [start: number, end: number];

/** Where something shows or can be scrolled to, in pixels of the window. */
interface Room extends Readonly<Record<Axis, Span>> {
  /** The innermost box that cuts off what goes beyond it. */
  frame?: Element;
}

const NOWHERE: Span = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
const EVERYWHERE: Span = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY];
/** People have to see half of a line, and of anything larger at least this. */
const LEAST = 8;
/** Texts for screen readers are cut down to a single one. Many stand for an icon that everybody sees. */
const PIXEL = 1;
const FIELDS = 'input, textarea, select';
/** Without any text in it. */
const TOLD = `img, iframe, [aria-label], [title], ${FIELDS}`;
/** Pages draw another box in the place of these, and editors keep a text area for the keys. */
const REDRAWN = 'textarea, input:is([type=checkbox], [type=radio], [type=file], [type=range], [type=color])';

const wheeled = new WeakSet<Element>();
onListening((element, type, isPassive) => {
  // Open dialogs listen as well, to hold the page behind them still.
  const isForDialog = element === document.documentElement && navigator.userActivation.hasBeenActive;
  if (/wheel|mousescroll/i.test(type) && !isPassive && !isForDialog) wheeled.add(element);
});
const hearsWheel = (element: Element): boolean =>
  wheeled.has(element) ||
  Boolean((element as HTMLElement).onwheel) ||
  frameworkHandlerOf(element, 'onWheel') !== null;

/** Many pages hold them still while a dialog lies over everything. */
const scrolled = new WeakSet<Element>();

/** Of one moment: no box is measured twice. */
export class Sight {
  private readonly rooms = new Map<Element, Room>();
  private readonly answers = new Map<Element, boolean | undefined>();
  private readonly moved = new Map<Element, boolean>();
  private readonly wheels = new Map<Element, boolean>();
  private scrollers: Element[] | undefined;

  /** Whether people could see any part of it. Nothing where there is nothing to see. */
  shows(element: Element): boolean | undefined {
    if (!this.answers.has(element)) this.answers.set(element, this.look(element));
    return this.answers.get(element);
  }

  /** It waits beside what shows, like the next slide. */
  isTurnedAway(element: Element): boolean {
    const { X, Y, frame } = this.roomOf(element);
    return frame !== undefined && X !== NOWHERE && Y !== NOWHERE && this.shows(element) === false;
  }

  /** While it stays the same, so does what shows of the element. */
  placeOf(element: Element): string {
    const { left, top, width, height } = element.getBoundingClientRect();
    const { X, Y } = this.roomOf(element);
    return [left, top, width, height, ...X, ...Y, element.checkVisibility({ opacityProperty: true })].join();
  }

  /** Of its text, people see the first lines and nothing that leads to the others. */
  isCutShort(element: Element): boolean {
    const { Y, frame } = this.roomIn(element);
    const [, end] = Y;
    if (!frame || element.matches(FIELDS)) return false;
    const isWithin = frame === element ? !hasMoreThanShows(element, 'Y') : bottomOf(element) <= end;
    if (isWithin || this.shows(element) !== true || this.isMovedAlong(element)) return false;
    return textsOf(childrenOf(element)).some(text =>
      linesOf(text).some(({ top, bottom }) => end - top < (bottom - top) / 2),
    );
  }

  /** Boxes that cut off the element, and that only scripts can scroll. */
  *framesAround(element: Element): Generator<Element> {
    for (let box = boxAround(element); box && box !== document.body; box = boxAround(box))
      if (this.isFrame(box) && !this.goesAlong(box)) yield box;
  }

  /** The headings of a table are moved when somebody scrolls it. */
  private isMovedAlong(element: Element): boolean {
    const box = boxAround(element);
    if (!box || box === document.body) return false;
    const isMoved =
      this.moved.get(box) ?? ((this.isFrame(box) && this.goesAlong(box)) || this.isMovedAlong(box));
    this.moved.set(box, isMoved);
    return isMoved;
  }

  /** Both are as large, but for a scroll bar. */
  private goesAlong(frame: Element): boolean {
    const axes = AXES.filter(axis => hasMoreThanShows(frame, axis));
    if (axes.length === 0) return false;
    this.scrollers ??= [...document.querySelectorAll('div')].filter(each =>
      AXES.some(axis => scrolls(each, axis)),
    );
    return this.scrollers.some(each =>
      axes.some(
        axis => scrolls(each, axis) && Math.abs(lengthOf(each, axis) - lengthOf(frame, axis)) <= SCROLL_BAR,
      ),
    );
  }

  private look(element: Element): boolean | undefined {
    if (!element.checkVisibility() && getComputedStyle(element).display !== 'contents') return undefined;
    const nodes = element.matches(FIELDS) ? [] : childrenOf(element);
    const inside = nodes.filter(node => node instanceof Element);
    const texts = textsOf(nodes);
    const isLast = texts.length > 0 || inside.length === 0;
    let answer = isLast ? this.showsItself(element, texts) : undefined;
    for (const child of inside) {
      if (answer) return true;
      answer = this.shows(child) ?? answer;
    }
    // Of many buttons people see the icon, and the words are moved out of the way.
    const isIcon = answer === false && isControl(element) && !element.matches(FIELDS);
    return isIcon && isPartly(element.getBoundingClientRect(), this.roomOf(element)) ? true : answer;
  }

  private showsItself(element: Element, texts: readonly Text[]): boolean | undefined {
    const box = element.getBoundingClientRect();
    const room = this.roomOf(element);
    const size = Math.min(box.width, box.height);
    if (size > PIXEL && isWhole(box, room)) return true;
    const hasText = texts.length > 0;
    if (hasText ? size > 0 && size <= PIXEL : size <= PIXEL) return undefined;
    const around = hasText ? this.roomIn(element) : room;
    const parts = hasText ? texts.flatMap(linesOf) : [box];
    if (parts.some(part => isPartly(part, around)) || this.isMovedAlong(element)) return true;
    return hasText || (element.matches(TOLD) && !element.matches(REDRAWN)) ? false : undefined;
  }

  private roomOf(element: Element): Room {
    const around = boxAround(element);
    return around ? this.roomIn(around) : { X: [0, innerWidth], Y: [0, innerHeight] };
  }

  private roomIn(box: Element): Room {
    const known = this.rooms.get(box);
    if (known) return known;
    const isPage = box === document.body || box === document.documentElement;
    const room = isPage ? this.roomOfPage() : this.measure(box);
    this.rooms.set(box, room);
    return room;
  }

  private measure(box: Element): Room {
    const outer = this.roomOf(box);
    const ways = { X: this.wayPast(box, 'X'), Y: this.wayPast(box, 'Y') };
    if (ways.X === 'open' && ways.Y === 'open') return outer;
    const { left, right, top, bottom } = box.getBoundingClientRect();
    // What is cut down to a pixel is there to be heard.
    if (right - left === PIXEL && bottom - top === PIXEL) return outer;
    const spanOf = (axis: Axis, start: number, end: number): Span => {
      if (ways[axis] === 'open') return outer[axis];
      const shown: Span = [Math.max(start, outer[axis][0]), Math.min(end, outer[axis][1])];
      if (shown[0] >= shown[1]) return NOWHERE;
      if (ways[axis] === 'wheel') return EVERYWHERE;
      return ways[axis] === 'none' ? shown : [start - wayBack(box, axis), Number.POSITIVE_INFINITY];
    };
    const frame = ways.X === 'none' || ways.Y === 'none' ? box : outer.frame;
    return { X: spanOf('X', left, right), Y: spanOf('Y', top, bottom), frame };
  }

  /** Only upwards and to the left does a page end for good, unless it was made to cut off what is too wide. */
  private roomOfPage(): Room {
    if (this.followsWheel(document.documentElement)) return { X: EVERYWHERE, Y: EVERYWHERE };
    // Either of the two may be what scrolls.
    const startOf = (axis: Axis) =>
      [document.documentElement, document.body].reduce(
        (sum, each) => sum - (each ? wayBack(each, axis) : 0),
        0,
      );
    const isCut = !windowScrolls('X') && windowScrolls('Y');
    return {
      X: [startOf('X'), isCut ? innerWidth : Number.POSITIVE_INFINITY],
      Y: [startOf('Y'), Number.POSITIVE_INFINITY],
    };
  }

  /** How people get to what goes beyond a box. */
  private wayPast(box: Element, axis: Axis): 'open' | 'scrolling' | 'wheel' | 'none' {
    const { display, [`overflow${axis}` as const]: overflow } = getComputedStyle(box);
    if (overflow === 'visible' || display === 'inline' || display === 'contents') return 'open';
    if (overflow === 'hidden' || overflow === 'clip') {
      if (scrolled.has(box)) return 'scrolling';
      return this.followsWheel(box) ? 'wheel' : 'none';
    }
    if (hasMoreThanShows(box, axis)) scrolled.add(box);
    return 'scrolling';
  }

  private isFrame(box: Element): boolean {
    return AXES.some(axis => this.wayPast(box, axis) === 'none');
  }

  /**
   * The page itself moves what is there when somebody turns the wheel or drags it: boards, maps, lists with a scroll bar of
   * their own, and whole pages that go on section by section.
   */
  private followsWheel(box: Element): boolean {
    const known = this.wheels.get(box);
    if (known !== undefined) return known;
    const around = parentOf(box);
    const answer = around
      ? hearsWheel(box) || isDragged(box) || this.followsWheel(around)
      : hearsWheel(box) && !hasScrolledPage();
    this.wheels.set(box, answer);
    return answer;
  }
}

/** Cards have the same pointer, but go elsewhere as a whole. */
const LEAST_MAP = 250;
const isDragged = (box: Element): boolean =>
  Math.min(box.clientWidth, box.clientHeight) >= LEAST_MAP &&
  /grab|all-scroll/.test(getComputedStyle(box).cursor);

function hasScrolledPage(): boolean {
  const page = document.documentElement;
  if (hasMoreThanShows(page, 'Y') && windowScrolls('Y')) scrolled.add(page);
  return scrolled.has(page);
}

const SCROLL_BAR = 20;
const lengthOf = ({ scrollWidth, scrollHeight }: Element, axis: Axis): number =>
  axis === 'X' ? scrollWidth : scrollHeight;

const isWhole = ({ left, right, top, bottom }: DOMRect, { X, Y }: Room): boolean =>
  left >= X[0] && right <= X[1] && top >= Y[0] && bottom <= Y[1];

function isPartly({ left, right, top, bottom, width, height }: DOMRect, { X, Y }: Room): boolean {
  const shows = (size: number, start: number, end: number, span: Span) =>
    size > 0 && Math.min(end, span[1]) - Math.max(start, span[0]) >= Math.min(size / 2, LEAST);
  return shows(width, left, right, X) && shows(height, top, bottom, Y);
}

const bottomOf = (element: Element): number => element.getBoundingClientRect().bottom;

/** Empty fields are often held open by a character without any width. */
const textsOf = (nodes: readonly Node[]): Text[] =>
  nodes.filter(node => node instanceof Text).filter(({ data }) => /[^\s\p{Cf}]/u.test(data));

function linesOf(text: Text): DOMRect[] {
  const range = document.createRange();
  range.selectNodeContents(text);
  return [...range.getClientRects()];
}

/** A popup is not cut off by what is between it and the box that it is placed in. */
function boxAround(element: Element): Element | null {
  const isPlaced = /absolute|fixed/.test(getComputedStyle(element).position);
  return isPlaced && element instanceof HTMLElement ? element.offsetParent : parentOf(element);
}
