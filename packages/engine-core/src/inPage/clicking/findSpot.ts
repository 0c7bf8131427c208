// Where to press so that the press reaches what it is meant for.
import { isStowed } from '../capture/outOfSight.ts';
import { nextFrame, now } from '../changes/time.ts';
import { controlAround, customControlAround, isControl } from '../elements/controls.ts';
import { collapse, isTextField, labelsOf, textOf } from '../elements/names.ts';
import { Sight } from '../elements/sight.ts';
import {
  childrenOf,
  closest,
  elementAt,
  elementsIn,
  isWithin,
  type Point,
  parentOf,
} from '../elements/tree.ts';
import { pressableAround, pressedPartOf } from './pressedPart.ts';

/** A point on the target, or what lies on top of it everywhere; neither when it has no visible part. */
export interface Spot {
  point?: Point;
  coveredBy?: Element;
  /** People do not see what covers it. */
  isVeiled?: boolean;
}

/** What moves for longer never comes to rest. */
const MOTION_MS = 1000;

/**
 * Shows the target, lets it come to rest, and finds a spot on it. The patience, in milliseconds, is for something that
 * covers it and may go away.
 */
export async function bringIntoReach(target: Element, patience: number, isForDrop = false): Promise<Spot> {
  const start = now();
  const body = bodyOf(target, isForDrop);
  let mayMove = showWhole(body) || isMoving(body);
  let isInTheMiddle = false;
  for (;;) {
    const place = placeOf(body);
    if (mayMove) await nextFrame();
    if (mayMove && placeOf(body) !== place && now() < start + MOTION_MS) continue;
    const spot = findSpot(target, isForDrop);
    const isLast = isInTheMiddle && now() >= start + patience;
    if (spot.point || isLast || !target.isConnected) return spot;
    // A bar at the window's edge may be all that covers it.
    bringNear(body, 'center');
    isInTheMiddle = true;
    mayMove = true;
  }
}

function bodyOf(target: Element, isForDrop = false): Element {
  const isShown = (each: Element) => each.getClientRects().length > 0;
  const { own, instead } = pressedPartOf(target, isForDrop);
  if (instead) return bodyOf(instead);
  const around = own instanceof Text ? own.parentElement : own;
  // Pages scroll to elements alone, and the first one further in stands beside the words.
  if (around === target)
    return [...elementsIn(target)].find(each => !each.firstElementChild && isShown(each)) ?? target;
  // Styled boxes hide the real input and show its label.
  return around ?? [target, ...labelsOf(target)].find(isShown) ?? target;
}

/** Scrolls only when part of the target lies outside the window. Answers whether it did. */
function showWhole(target: Element): boolean {
  const { left, top, right, bottom } = target.getBoundingClientRect();
  const fits = right - left <= innerWidth && bottom - top <= innerHeight;
  const inside = left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight;
  const isShown = fits ? inside : visibleBoxes(target).length > 0;
  if (!isShown) bringNear(target, 'nearest');
  return !isShown;
}

/** As far as people can. A row of slides that a script has scrolled would never show a whole one again. */
function bringNear(target: Element, inline: ScrollLogicalPosition): void {
  const frames = [...new Sight().framesAround(target)].map(frame => ({
    frame,
    left: frame.scrollLeft,
    top: frame.scrollTop,
  }));
  target.scrollIntoView({ block: 'center', inline, behavior: 'instant' });
  for (const { frame, left, top } of frames)
    if (frame.scrollLeft !== left || frame.scrollTop !== top)
      frame.scrollTo({ left, top, behavior: 'instant' });
}

const isMoving = (element: Element): boolean =>
  closest(element, each => each.getAnimations().some(({ playState }) => playState === 'running')) !== null;

const placeOf = (element: Element): string => JSON.stringify(element.getBoundingClientRect());

/** Looks at the window as it is. */
export function findSpot(whole: Element, isForDrop = false): Spot {
  const { own, instead, others = [] } = pressedPartOf(whole, isForDrop);
  const onPart = instead ? findSpot(instead) : own && spotOnOwn(whole, own);
  // A switch may hide the real box under itself.
  if (onPart && !(onPart.coveredBy && isWithin(onPart.coveredBy, whole))) return onPart;
  if ([whole, ...labelsOf(whole)].every(isStowed)) return {};
  const target = boxDrawnFor(whole) ?? whole;
  let cover: Element | undefined;
  let second: Point | undefined;
  for (const point of pointsOf(target)) {
    const hit = elementAt(point);
    if (!hit) continue;
    const isOther = others.some(each => isWithin(hit, each));
    if (!isOther && (reaches(hit, target) || spreadsOver(hit, target, point))) return { point };
    // Other controls inside the target are better avoided: the middle of a table row may be its delete button. Where one of them
    // fills it, or cells do, people press nothing else.
    if (!isWithin(hit, target)) cover ??= hit;
    else if (!isOther || others.length === 1 || !controlAround(hit)) second ??= point;
  }
  if (second) return { point: second };
  return cover ? coverOn(target, cover) : {};
}

/** Nothing where it only comes out under the pointer, and somewhere else: people press on the rest then. */
function spotOnOwn(target: Element, part: Text | Element): Spot | undefined {
  const point = (part instanceof Text && firstWordIn(part)) || middleOf(part);
  const hit = elementAt(point);
  if (!hit) return undefined;
  if (isWithin(hit, target)) {
    const other = pressableAround(hit, target);
    // Many boxes are a picture over the real one, which takes the press.
    return !other || other.matches('input') ? { point } : undefined;
  }
  if (spreadsOver(hit, target, point)) return { point };
  const around = part instanceof Text ? part.parentElement! : part;
  const isShown = around.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  return isShown ? coverOn(target, hit) : undefined;
}

function coverOn(target: Element, cover: Element): Spot {
  const layer = layerOver(target, cover);
  return { coveredBy: layer, isVeiled: showsNothing(cover) && !holdsBackPage(layer) };
}

/** The space around a dialog may be clear, but people see that the dialog comes first. */
function holdsBackPage(layer: Element): boolean {
  const { width, height } = layer.getBoundingClientRect();
  if (width < innerWidth * 0.9 || height < innerHeight * 0.9) return false;
  return [...elementsIn(layer)].some(
    each => isDecorated(each) || (visibleBoxes(each).length > 0 && !showsNothing(each)),
  );
}

/** Guided tours darken all but one spot by a shadow or a frame around that, which is as large as the window. */
const isDecorated = (element: Element): boolean =>
  getComputedStyle(element).boxShadow !== 'none' ||
  ['::before', '::after'].some(part => getComputedStyle(element, part).content !== 'none');

/** An empty box, as far as the element itself goes. */
function showsNothing(element: Element): boolean {
  const { backgroundColor, backgroundImage, opacity } = getComputedStyle(element);
  if (opacity === '0') return true;
  const isEmpty = [...element.childNodes].every(node => !(node instanceof Text) || node.data.trim() === '');
  const isPlain = /^(?:transparent|rgba\(.*, 0\))$/.test(backgroundColor) && backgroundImage === 'none';
  return isEmpty && isPlain && element.matches('div, span, section, ul, nav, header, main');
}

/** Some pages hide a real box, draw another around or beside it, and tie the two together by nothing but a script. */
export function boxDrawnFor(target: Element): Element | undefined {
  if (!target.matches('input[type=checkbox], input[type=radio]')) return undefined;
  const lid = lidOn(target);
  if (lid) return lid;
  if (labelsOf(target).length > 0) return undefined;
  const { width, height } = target.getBoundingClientRect();
  const drawn = target.nextElementSibling;
  return Math.max(width, height) <= DOT && drawn && visibleBoxes(drawn).length > 0 ? drawn : undefined;
}
const DOT = 1;

/** What lies over all of the small frame around an unseen box takes the presses. */
function lidOn(box: Element): Element | undefined {
  const around = parentOf(box);
  if (!around || getComputedStyle(box).opacity !== '0') return undefined;
  const [inner, frame] = [box.getBoundingClientRect(), around.getBoundingClientRect()];
  if (Math.max(frame.width - inner.width, frame.height - inner.height) > FRAME_WIDTH) return undefined;
  // Where the box shows under the pointer, such as in the corner of a picture, it takes them itself.
  const isPressed = (point: Point) => elementAt(point) === box && holds(frame, new DOMRect(point.x, point.y));
  if ([...pointsOf(box)].some(isPressed)) return undefined;
  const hit = elementAt({ x: frame.x + frame.width / 2, y: frame.y + frame.height / 2 });
  const isLid = hit && hit !== box && parentOf(hit) === around && holds(hit.getBoundingClientRect(), frame);
  return isLid ? hit : undefined;
}

/** Whether a press that hits this element is one on the target. */
function reaches(hit: Element, target: Element): boolean {
  const [pressed, meant] = [controlAround(hit), controlAround(target)];
  if (pressed === meant && pressed) return true;
  if (isUnseenUpload(hit)) return true;
  if (isWithin(hit, target)) return !pressed;
  if (!pressed && isInFrameOf(target, hit)) return true;
  // The hint or the chosen value may lie under the field of such a list. A button there cannot be pressed.
  if (pressed && !meant && isInFrameOf(pressed, target)) return true;
  if (!pressed && (isShapeOf(hit, target) || isOnPicture(hit, target))) return true;
  // A target that lets presses through to its plain surroundings is dead, and the press shows it. Or it stands in a list
  // that takes them.
  const isAround = !pressed || isWithin(target, pressed);
  return isAround && getComputedStyle(target).pointerEvents === 'none' && isWithin(target, hit);
}

/** Apps lay the real input, unseen, over a button of their own looks, and people's clicks reach it. */
const isUnseenUpload = (hit: Element): boolean =>
  hit.matches('input[type="file"]') && getComputedStyle(hit).opacity === '0';

/** Galleries lay a box with captions and buttons over a picture, which often only comes out under the pointer. */
export function isOnPicture(hit: Element, picture: Element): boolean {
  // Another picture is the slide whose turn it is.
  if (!picture.matches('img') || hit.matches('img')) return false;
  if (customControlAround(hit) !== customControlAround(picture)) return false;
  // What is smaller stands in that box, and may do something else.
  const [over, under] = [hit.getBoundingClientRect(), picture.getBoundingClientRect()];
  const difference = Math.max(Math.abs(over.width - under.width), Math.abs(over.height - under.height));
  return difference <= FRAME_WIDTH;
}

/**
 * In a drawing a caption does not stand in its box, but after it in the same group. Editors of diagrams lay a clear shape
 * over both, which takes the presses.
 */
export const isShapeOf = (shape: Element, caption: Element): boolean =>
  shape instanceof SVGGeometryElement &&
  isWithin(caption, parentOf(shape) ?? shape) &&
  (isClear(shape) || Boolean(shape.compareDocumentPosition(caption) & Node.DOCUMENT_POSITION_FOLLOWING));

function isClear(shape: SVGElement): boolean {
  const { opacity, fill, fillOpacity, stroke, strokeOpacity } = getComputedStyle(shape);
  const isUnfilled = fill === 'none' || fillOpacity === '0';
  return opacity === '0' || (isUnfilled && (stroke === 'none' || strokeOpacity === '0'));
}

/** How much larger the frame around a field is, in pixels. */
const FRAME_WIDTH = 24;

/**
 * Many lists are a small field in a frame that shows the chosen value over it, and the knob of a slider may hold the real
 * one, unseen. The frame takes the presses, and people cannot tell the two apart.
 */
export function isInFrameOf(field: Element, hit: Element): boolean {
  if (!isTextField(field) && !field.matches('[role=combobox], input[type=range]')) return false;
  const frame = closest(hit, each => isWithin(field, each));
  const [height, around] = [field, frame].map(each => each?.getBoundingClientRect().height ?? 0) as [
    number,
    number,
  ];
  // What holds a whole application may have no height at all.
  return around >= height && around <= height + FRAME_WIDTH;
}

/**
 * A link may cover the whole card that it stands in, so that people can click anywhere. It does so by a decoration,
 * which has no box of its own, or by lying over the rest of the card.
 */
function spreadsOver(hit: Element, target: Element, point: Point): boolean {
  const link = closest(hit, each => each.localName === 'a');
  if (!link || controlAround(target)) return false;
  const isDecoration = !visibleBoxes(hit).some(box => holds(box, new DOMRect(point.x, point.y)));
  const isInCard = isWithin(target, parentOf(link) ?? link);
  return isDecoration || (isInCard && holds(link.getBoundingClientRect(), target.getBoundingClientRect()));
}

const holds = (outer: DOMRect, inner: DOMRect): boolean =>
  outer.left <= inner.left &&
  outer.top <= inner.top &&
  outer.right >= inner.right &&
  outer.bottom >= inner.bottom;

/** The whole layer on top, not just the piece of it that was hit. */
function layerOver(target: Element, hit: Element): Element {
  let layer = hit;
  for (let around = parentOf(hit); around && !isWithin(target, around); around = parentOf(around))
    layer = around;
  return layer;
}

const GRID = [0.5, 0.1, 0.3, 0.7, 0.9];

/** The likely ones first: middles, then a grid, then a point on the line of a drawn shape. */
function* pointsOf(target: Element): Generator<Point> {
  const boxes = [target, ...labelsOf(target)].flatMap(visibleBoxes);
  const inside = (box: DOMRect, across: number, down: number): Point => ({
    x: box.left + box.width * across,
    y: box.top + box.height * down,
  });
  const text = isControl(target) ? undefined : textBoxOf(target);
  const [own] = target instanceof HTMLInputElement && isTextField(target) ? visibleBoxes(target) : [];
  if (own && own.width < NARROW) yield { x: beginOf(target, own), y: own.top + own.height / 2 };
  // People press on a word, and not into the empty box around it.
  if (text && boxes[0] && text.width * WIDE < boxes[0].width) yield inside(text, 0.5, 0.5);
  for (const box of boxes) yield inside(box, 0.5, 0.5);
  for (const box of boxes)
    for (const down of GRID) for (const across of GRID) yield inside(box, across, down);
  const shape =
    target instanceof SVGElement && (target.closest('path, line, polyline') ?? target.querySelector('path'));
  if (shape instanceof SVGGeometryElement) {
    const matrix = shape.getScreenCTM();
    if (matrix) yield shape.getPointAtLength(shape.getTotalLength() / 2).matrixTransform(matrix);
  }
}

/** In a field for a few digits, arrows that change the number may take up all but its beginning. */
const NARROW = 60;
const beginOf = (field: Element, { left, right }: DOMRect): number =>
  getComputedStyle(field).direction === 'rtl' ? right - 3 : left + 3;

/** So many times as wide as its text, a box is mostly empty. */
const WIDE = 3;

/** Where the one text of a box stands, if a box further in holds it. Drawings have an element for each line of a text. */
function textBoxOf(target: Element): DOMRect | undefined {
  if (!target.firstElementChild) return undefined;
  const shown = textOf(target);
  if (!shown) return undefined;
  const isPart = (text: string) =>
    target instanceof SVGElement ? text !== '' && shown.startsWith(text) : text === shown;
  const texts = document.createTreeWalker(target, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    if (!isPart(collapse(node.textContent ?? ''))) continue;
    range.selectNodeContents(node);
    const box = insideWindow(range.getBoundingClientRect());
    return box.width >= 1 && box.height >= 1 ? box : undefined;
  }
  return undefined;
}

/** A double click in an editor is there to select a word. Behind the last one of a line, it selects nothing. */
export function findWord(text: Element): Spot | undefined {
  if (!(text instanceof HTMLElement && text.isContentEditable)) return undefined;
  const parts = document.createTreeWalker(text, NodeFilter.SHOW_TEXT);
  while (parts.nextNode()) {
    const point = firstWordIn(parts.currentNode as Text);
    if (!point) continue;
    const hit = elementAt(point);
    return hit && reaches(hit, text) ? { point } : undefined;
  }
  return undefined;
}

/** Icons are often characters of a font. */
function middleOf(part: Text | Element): Point {
  const range = document.createRange();
  range.selectNode(part);
  const { x, y, width, height } = insideWindow(range.getBoundingClientRect());
  return { x: x + width / 2, y: y + height / 2 };
}

/** The rest of a text may be cut off, or stand in other lines. */
function firstWordIn(text: Text): Point | undefined {
  const word = /[\p{L}\p{N}]+/u.exec(text.data);
  if (!word) return undefined;
  const range = document.createRange();
  range.setStart(text, word.index);
  range.setEnd(text, word.index + word[0].length);
  const { x, y, width, height } = insideWindow(range.getBoundingClientRect());
  // The browser takes the word at the nearer end of a letter: in the middle of "I", that may be the blank behind it.
  return { x: x + width / 4, y: y + height / 2 };
}

/** The parts inside the window, the largest first: a line of wrapped text is a box of its own. */
export function visibleBoxes(element: Element): DOMRect[] {
  const boxes = [...element.getClientRects()]
    .map(insideWindow)
    .filter(({ width, height }) => width >= 1 && height >= 1);
  if (boxes.length > 0)
    return boxes.sort((one, other) => other.width * other.height - one.width * one.height);
  // Some elements have no box of their own, but what they hold has.
  return childrenOf(element).flatMap(child => (child instanceof Element ? visibleBoxes(child) : []));
}

function insideWindow({ left, top, right, bottom }: DOMRect): DOMRect {
  const [x, y] = [Math.max(left, 0), Math.max(top, 0)];
  return new DOMRect(x, y, Math.min(right, innerWidth) - x, Math.min(bottom, innerHeight) - y);
}
