// Agents aim on a scale from 0 to 1000 in both directions, whatever the phone; the device wants its own units.
import { mobileActionsOf } from '../contracts/actionKinds.ts';
import type { ScreenSize } from '../contracts/mobileService.ts';

type Args = Record<string, unknown>;

const TAPS = mobileActionsOf('click', 'menu');
const AIMED = mobileActionsOf('click', 'menu', 'swipe');

export const isAimed = (actionName: string): boolean => AIMED.has(actionName);

const CENTER = 500;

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
    const { from_x, from_y, distance } = args;
    if ([from_x, from_y, distance].every(value => typeof value !== 'number')) return args;
    // The device server passes over a distance, or one coordinate, that comes without the others.
    return {
      ...args,
      from_x: scale(from_x ?? CENTER, width),
      from_y: scale(from_y ?? CENTER, height),
      distance: scale(distance ?? CENTER, isVertical ? height : width),
    };
  }
  return TAPS.has(actionName) ? { ...args, x: scale(args.x, width), y: scale(args.y, height) } : args;
}

export const toAgentsScale = ({ x, y }: Point, { width, height }: ScreenSize): Point => ({
  x: Math.round((x / width) * 1000),
  y: Math.round((y / height) * 1000),
});

function scale(value: unknown, length: number): unknown {
  return typeof value === 'number' ? Math.round((value / 1000) * length) : value;
}
