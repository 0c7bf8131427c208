import type { Page } from 'playwright-core';
import { watchForEffect } from '../activity/settle.ts';
import { explainObstacle } from '../clicking/click.ts';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import { aimAt, aimAtElement } from '../targets/aimAt.ts';
import { type Point, resolveTarget } from '../targets/resolveTarget.ts';
import type { ActionHandlers } from './action.ts';

const LIMIT_MS = 10_000;

export const draggingActions: ActionHandlers<'drag_and_drop'> = {
  async drag_and_drop(call) {
    const { session, args } = call;
    const { page } = session;
    const source = await resolveTarget(call, 'click');
    const end = { ref: args.destinationRef, x: args.destinationX, y: args.destinationY };
    const destination = await resolveTarget({ ...call, args: end }, 'click').catch((error: Error) => {
      error.message = error.message.replace('x and y', 'destinationX and destinationY');
      throw error;
    });
    const unresolved = source.unresolved ?? destination.unresolved;
    if (unresolved) return { metadata: unresolved };

    // When both fit into the window, nothing scrolls any more once the drag has begun. But what lies at a point must
    // stay there until it is held.
    const seen = source.point && destination.element ? undefined : await aimAt(page, destination);
    const from = await aimAt(page, source);
    const hidden = [from, seen].find(aim => aim && !aim.point);
    if (hidden) return { metadata: { error: explainObstacle(hidden) } };

    const [watch] = await Promise.all([watchForEffect(session), askPage(from.frame, 'guardPress')]);
    const drag = dragMouse(page, from.point!, async () => {
      if (destination.point) return destination.point;
      // Pages make room for what is being dragged.
      return (await aimAtElement(page, destination.element!)).point ?? seen?.point;
    });
    const hasLanded = await withLimit('drag and drop', LIMIT_MS, drag);
    const report = await askPage(from.frame, 'finishPress').catch(() => undefined);
    if (report?.missed) return { metadata: { error: `${from.name} moved away, so nothing was dragged.` } };
    await watch.settle({ expectsEffect: !from.opaque });
    if (hasLanded) return {};
    return { metadata: { error: `The destination cannot be reached, so ${from.name} was let go at once.` } };
  },
};

const STEPS = 10;

/** Answers whether there was a destination. */
async function dragMouse(
  { mouse }: Page,
  from: Point,
  findDestination: () => Promise<Point | undefined>,
): Promise<boolean> {
  await mouse.move(from.x, from.y);
  await mouse.down();
  try {
    // Nothing counts as dragged before it has moved a little.
    await mouse.move(from.x + 4, from.y + 4, { steps: 2 });
    const to = await findDestination();
    if (!to) return false;
    await mouse.move(to.x, to.y, { steps: STEPS });
    // Some pages only believe the second event over a destination.
    await mouse.move(to.x, to.y);
    return true;
  } finally {
    await mouse.up();
  }
}
