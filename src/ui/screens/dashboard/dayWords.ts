/*
 * Turns timestamps and amounts into short texts. The formatters take the locale of the reader's
 * system and are built once for all calls.
 */
import { dayStart } from './dashboardModel.ts';

const DAY = new Intl.DateTimeFormat(undefined, { weekday: 'short', month: 'short', day: 'numeric' });
const CLOCK = new Intl.DateTimeFormat(undefined, { timeStyle: 'short' });
const SHORT_DAY = new Intl.DateTimeFormat(undefined, { month: 'numeric', day: 'numeric' });

export const dayName = (time: number): string => DAY.format(time);
export const shortDay = (time: number): string => SHORT_DAY.format(time);
export const clockTime = (time: number): string => CLOCK.format(time);

/** "today at 14:05": what happened lately is found without counting days. */
export function momentInWords(time: number, now: number): string {
  // Days are compared by their start, not by hours passed: 23:50 seen at 00:10 is "yesterday",
  // though only 20 minutes lie between.
  const start = dayStart(time);
  const day = start === dayStart(now) ? 'today' : start === dayStart(now, 1) ? 'yesterday' : dayName(time);
  return `${day} at ${clockTime(time)}`;
}

export const count = (amount: number, thing: string): string =>
  `${amount} ${thing}${amount === 1 ? '' : 's'}`;
