import { setTimeout as wait } from 'node:timers/promises';
import type { CDPSession } from 'playwright-core';
import { DENSITY } from './browser.ts';

const SWIPE_STEPS = 8;

export interface Point {
  /** In pixels of the picture. */
  x: number;
  y: number;
}

/** Without a way to go it stays for that time. */
export async function moveFinger(devTools: CDPSession, from: Point, to: Point, ms: number): Promise<void> {
  const stands = from.x === to.x && from.y === to.y;
  const start = Date.now() / 1000;
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', part: number) => {
    const at = (axis: keyof Point) => (from[axis] + (to[axis] - from[axis]) * Math.min(part, 1)) / DENSITY;
    return devTools.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: type === 'touchEnd' ? [] : [{ x: at('x'), y: at('y') }],
      // The page sees the finger's true pace, and nobody has to wait for it.
      ...(stands ? {} : { timestamp: start + (part * ms) / 1000 }),
    });
  };
  await send('touchStart', 0);
  if (stands) await wait(ms);
  for (let step = 1; !stands && step <= SWIPE_STEPS; step += 1) await send('touchMove', step / SWIPE_STEPS);
  // The finger rests before it leaves, or the page would scroll on.
  if (!stands) await send('touchMove', 2);
  await send('touchEnd', 2);
}
