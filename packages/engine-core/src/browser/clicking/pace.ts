import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Point } from '../targets/target.ts';

/** People need so long to get to another place. */
const APART_MS = 500;
const SAME_PLACE_PX = 5;

const latest = new WeakMap<Page, { point: Point; time: number }>();

/** Apps that time double clicks themselves take two quick clicks for one, even on different things. */
export async function keepPace(page: Page, point: Point, signal: AbortSignal): Promise<void> {
  const { point: before = point, time = 0 } = latest.get(page) ?? {};
  const isElsewhere = Math.hypot(point.x - before.x, point.y - before.y) > SAME_PLACE_PX;
  const left = time + APART_MS - performance.now();
  if (isElsewhere && left > 0) await pause(left, undefined, { signal });
}

export const noteClick = (page: Page, point: Point): unknown =>
  latest.set(page, { point, time: performance.now() });
