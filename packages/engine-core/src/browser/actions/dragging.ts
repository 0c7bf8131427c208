import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'playwright-core';
import { watchForEffect } from '../activity/settle.ts';
import { explainObstacle } from '../clicking/click.ts';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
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
    const seen = source.point && destination.element ? undefined : await aimAt(page, destination);
    const place = destination.element && seen && (await destination.element.boundingBox());
    const from = await aimAt(page, source);
    const hidden = [from, seen].find(aim => aim && !aim.point);
    if (hidden) return { metadata: { error: explainObstacle(hidden) } };

    const [watch] = await Promise.all([
      watchForEffect(session),
      askPage(from.frame, 'guardPress'),
      askPage(from.frame, 'expectDrag'),
    ]);
    const towards = destination.point ?? seen?.point ?? (await middleOfElement(destination.element!));
    const drag = dragMouse(page, from.point!, towards, async () => {
      if (destination.point) return destination.point;
      const isThere = place && isSame(place, await destination.element!.boundingBox());
      return placeToDrop(page, destination.element!, from.point!, isThere ? seen : undefined);
    });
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
    if (hasMoved) return {};
    // Who has no name for an empty column names its heading, where most boards take nothing.
    const note = `Nothing has moved: after the drag, ${from.name} is where it was before. What has a handle, such as ☰ or ⠿, moves only by that. If it was let go on a heading, try a point in the space below it.`;
    return { metadata: { note } };
  },
};

/** Of the destination's size, in the direction of the drag. */
const BEYOND_MIDDLE = 0.2;

/**
 * Pages make room for what is being dragged, and it may lie over its destination: so the box of the destination counts,
 * not what is on top. Lists that sort themselves only change once the middle of an entry is passed. What was `seen` before
 * counts no more when the way back to the start has scrolled it away.
 */
async function placeToDrop(
  page: Page,
  destination: ElementHandle,
  from: Point,
  seen?: PageAim,
): Promise<Point | undefined> {
  const { point } = seen ?? (await aimAtElement(page, destination));
  const box = await destination.boundingBox();
  if (!box) return undefined;
  const middle = middleOf(box);
  if (point && distanceOf(middle, point) > Math.max(box.width, box.height) / 4) return point;
  if (!isInWindow(page, middle)) return undefined;
  const distance = distanceOf(middle, from) || 1;
  return {
    x: middle.x + ((middle.x - from.x) / distance) * BEYOND_MIDDLE * box.width,
    y: middle.y + ((middle.y - from.y) / distance) * BEYOND_MIDDLE * box.height,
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

const BEGINNING_PX = 6;

function pointTowards(from: Point, to: Point): Point {
  const share = BEGINNING_PX / (distanceOf(from, to) || 1);
  return { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share };
}

const STEPS = 10;
/** Columns and cards that can be clicked too are often only taken up by a button that rests on them this long. */
const HOLD_MS = 300;
const ROOM_MS = 200;

/** Answers whether there was a destination. */
async function dragMouse(
  { mouse }: Page,
  from: Point,
  towards: Point | undefined,
  findDestination: () => Promise<Point | undefined>,
): Promise<boolean> {
  await mouse.move(from.x, from.y);
  await mouse.down();
  try {
    await pause(HOLD_MS);
    // Nothing counts as dragged before it has moved a little. What is swiped to the side has to begin that way.
    const begun = towards ? pointTowards(from, towards) : { x: from.x + 4, y: from.y + 4 };
    await mouse.move(begun.x, begun.y, { steps: 2 });
    const to = await findDestination();
    if (!to) return false;
    await mouse.move(to.x, to.y, { steps: STEPS });
    // Lists hear nothing while they make room for what is dragged past an entry.
    await pause(ROOM_MS);
    // Some pages only believe the second event over a destination.
    await mouse.move(to.x, to.y + 1);
    await mouse.move(to.x, to.y);
    return true;
  } finally {
    await mouse.up();
  }
}
