import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'playwright-core';
import { watchForEffect } from '../activity/settle.ts';
import { explainObstacle } from '../clicking/click.ts';
import { withLimit } from '../limits.ts';
import { askElement, askPage } from '../pageTools.ts';
import { aimAt, aimAtElement, type PageAim } from '../targets/aimAt.ts';
import { resolveTarget } from '../targets/resolveTarget.ts';
import type { Point } from '../targets/target.ts';
import type { ActionHandlers } from './action.ts';

const LIMIT_MS = 10_000;

type Box = NonNullable<Awaited<ReturnType<ElementHandle['boundingBox']>>>;

export const draggingActions: ActionHandlers<'drag_and_drop'> = {
  async drag_and_drop(call) {
    const { session, args } = call;
    const { page } = session;
    const source = await resolveTarget(call, 'click');
    const end = {
      label: args.destinationLabel,
      ref: args.destinationRef,
      x: args.destinationX,
      y: args.destinationY,
    };
    const destination = await resolveTarget({ ...call, args: end }, 'click').catch((error: Error) => {
      error.message = error.message.replace('x and y', 'destinationX and destinationY');
      throw error;
    });
    const unresolved = source.unresolved ?? destination.unresolved;
    if (unresolved) return { metadata: unresolved };

    // When both fit into the window, nothing scrolls any more once the drag has begun. But what lies at a point must
    // stay there until it is held.
    const seen = source.point && destination.element ? undefined : await aimAt(page, destination, 0);
    const place = destination.element && seen && (await destination.element.boundingBox());
    const from = await aimAt(page, source);
    const hidden = [from, seen].find(aim => aim && !aim.point);
    if (hidden) return { metadata: { error: explainObstacle(hidden) } };

    const [watch] = await Promise.all([
      watchForEffect(session),
      askPage(from.frame, 'guardPress'),
      askPage(from.frame, 'expectDrag'),
    ]);
    // Where it stands now: it may have been scrolled to the very place from which the drag begins.
    const towards = destination.point ?? (await middleOfElement(destination.element!));
    const direction = directionOf(from.point!, towards);
    const findDestination = async () => {
      if (destination.point) return destination.point;
      const isThere = place && isSame(place, await destination.element!.boundingBox());
      return placeToDrop(page, destination.element!, direction, isThere ? seen : undefined);
    };
    const drag = dragMouse(page, from.point!, direction, findDestination, destination.element);
    const hasLanded = await withLimit('drag and drop', LIMIT_MS, drag);
    const report = await askPage(from.frame, 'finishPress').catch(() => undefined);
    if (report?.missed) return { metadata: { error: `${from.name} moved away, so nothing was dragged.` } };
    await watch.settle({ expectsEffect: !from.opaque });
    if (!hasLanded) {
      return {
        metadata: { error: `The destination cannot be reached, so ${from.name} was let go at once.` },
      };
    }
    // Another document is an effect like any other, and what a frame or a drawing takes in shows nowhere else.
    const isTakenIn = seen !== undefined && (seen.opaque || seen.frame !== from.frame);
    const hasMoved = from.opaque || isTakenIn || (await askPage(from.frame, 'hasDragged').catch(() => true));
    // Who has no name for an empty column names its heading, where most boards take nothing, but cards make way before.
    const isOnHeading = isHeading(seen) && !isHeading(from);
    if (hasMoved && !isOnHeading) return {};
    const note = hasMoved
      ? `${from.name} was let go on a heading, so it may now stand where the drag went past. If that is not where you meant, try a point in the space below the heading.`
      : `Nothing has moved: after the drag, ${from.name} is where it was before. What has a handle, such as ☰ or ⠿, moves only by that. If it was let go on a heading, try a point in the space below it.`;
    return { metadata: { note } };
  },
};

const isHeading = (aim?: PageAim): boolean => /^h\d$/.test(aim?.clickedElement.tag ?? '');

/** Of the destination's size, in the direction of the drag. Folders of a tree only take in what is let go in their middle third. */
const BEYOND_MIDDLE = 0.15;
/** In pixels. Boards go by the middle of a card, which has to be over its column even where the card is held at its side. */
const MOST_BEYOND = 10;

/**
 * Pages make room for what is being dragged, and it may lie over its destination: so the box of the destination counts,
 * not what is on top. Lists that sort themselves only change once the middle of an entry is passed. What was `seen` before
 * counts no more when the way back to the start has scrolled it away.
 */
async function placeToDrop(
  page: Page,
  destination: ElementHandle,
  direction: Point,
  seen?: PageAim,
): Promise<Point | undefined> {
  const { point } = seen ?? (await aimAtElement(page, destination, 0, 0));
  const box = await destination.boundingBox();
  if (!box) return undefined;
  const middle = middleOf(box);
  if (point && distanceOf(middle, point) > Math.max(box.width, box.height) / 4) return point;
  if (!isInWindow(page, middle)) return undefined;
  return {
    x: middle.x + direction.x * Math.min(BEYOND_MIDDLE * box.width, MOST_BEYOND),
    y: middle.y + direction.y * Math.min(BEYOND_MIDDLE * box.height, MOST_BEYOND),
  };
}

const distanceOf = (one: Point, other: Point): number => Math.hypot(one.x - other.x, one.y - other.y);

const isSame = (one: Box, other: Box | null): boolean => other !== null && distanceOf(one, other) < 1;

async function middleOfElement(element: ElementHandle): Promise<Point | undefined> {
  const box = await element.boundingBox();
  return box ? middleOf(box) : undefined;
}

const middleOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 });

function isInWindow(page: Page, { x, y }: Point): boolean {
  const { width, height } = page.viewportSize() ?? { width: 0, height: 0 };
  return x >= 0 && y >= 0 && x < width && y < height;
}

/** One pixel that way. */
function directionOf(from: Point, to: Point = { x: 0, y: 0 }): Point {
  const distance = distanceOf(from, to) || 1;
  return { x: (to.x - from.x) / distance, y: (to.y - from.y) / distance };
}

const BEGINNING_PX = 6;
const STEPS = 10;
/** Columns and cards that can be clicked too are often only taken up by a button that rests on them this long. */
const HOLD_MS = 300;
const ROOM_MS = 200;
const MOST_ROUNDS = 10;

type Scrolls = NonNullable<Awaited<ReturnType<typeof scrollsAround>>>;

/** Nothing for a mere point, and for what the page has drawn anew meanwhile. */
const scrollsAround = async (destination?: ElementHandle) =>
  destination && askElement(destination, 'scrollsAround');

/** What hangs over the end of a list makes it longer, and it scrolls to and fro. That moves no destination away. */
const scrolledSince = (before: Scrolls, now: Scrolls): Point => ({
  x: now.reduce((sum, { x }, at) => sum + Math.min(x, before[at]?.endX ?? 0) - (before[at]?.x ?? 0), 0),
  y: now.reduce((sum, { y }, at) => sum + Math.min(y, before[at]?.endY ?? 0) - (before[at]?.y ?? 0), 0),
});

/** Answers whether there was a destination. */
async function dragMouse(
  { mouse }: Page,
  from: Point,
  direction: Point,
  findDestination: () => Promise<Point | undefined>,
  destination: ElementHandle | undefined,
): Promise<boolean> {
  await mouse.move(from.x, from.y);
  await mouse.down();
  try {
    await pause(HOLD_MS);
    // Nothing counts as dragged before it has moved a little. What is swiped to the side has to begin that way.
    await mouse.move(from.x + direction.x * BEGINNING_PX, from.y + direction.y * BEGINNING_PX, { steps: 2 });
    const place = await findDestination();
    if (!place) return false;
    let to = place;
    const before = await scrollsAround(destination);
    for (let round = 1; ; round += 1) {
      await mouse.move(to.x, to.y, { steps: round === 1 ? STEPS : 1 });
      // Lists hear nothing while they make room for what is dragged past an entry.
      await pause(ROOM_MS);
      // Boards scroll on by themselves while something is held near their edge.
      const now = await scrollsAround(destination);
      if (!before || !now || round === MOST_ROUNDS) break;
      const { x, y } = scrolledSince(before, now);
      const followed = { x: place.x - x, y: place.y - y };
      if (distanceOf(followed, to) < 1) break;
      to = followed;
    }
    // Some pages only believe the second event over a destination.
    await mouse.move(to.x, to.y + 1);
    await mouse.move(to.x, to.y);
    return true;
  } finally {
    await mouse.up();
  }
}
