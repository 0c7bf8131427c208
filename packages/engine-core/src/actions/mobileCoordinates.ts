// Agents aim on a scale from 0 to 1000 in both directions, whatever the phone; the device wants its own units.
import { mobileActionsOf } from '../contracts/actionKinds.ts';
import type { ScreenSize } from '../contracts/mobileService.ts';

type Args = Record<string, unknown>;

const TAPS = mobileActionsOf('click', 'menu');

export interface Point {
  x: number;
  y: number;
}

/** Where a tap or long press goes, on the agent's scale. Nothing for other actions. */
export function tapPointOf(actionName: string, { x, y }: Args): Point | undefined {
  if (!TAPS.has(actionName)) return undefined;
  if (typeof x === 'number' && typeof y === 'number') return { x, y };
  throw new Error(`${actionName} needs x and y as numbers from 0 to 1000`);
}

export function toDeviceUnits(actionName: string, args: Args, { width, height }: ScreenSize): Args {
  if (actionName === 'mobile_swipe') {
    const isVertical = args.direction === 'up' || args.direction === 'down';
    return {
      ...args,
      from_x: scale(args.from_x, width),
      from_y: scale(args.from_y, height),
      distance: scale(args.distance, isVertical ? height : width),
    };
  }
  return TAPS.has(actionName) ? { ...args, x: scale(args.x, width), y: scale(args.y, height) } : args;
}

function scale(value: unknown, length: number): unknown {
  return typeof value === 'number' ? Math.round((value / 1000) * length) : value;
}
