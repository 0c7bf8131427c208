import type { ActionMarker } from '@zorvanta/engine-core';

/** Times are in seconds; the markers' own are in milliseconds, and stand in order. */
type Markers = readonly ActionMarker[];

export const secondsOf = ({ timestamp }: ActionMarker): number => timestamp / 1000;

/** A player stops shortly before or after the moment that it was sent to. */
const SAME_MOMENT = 0.2;

/** Players cut times to whole microseconds, so one that was sent to a marker may stand just before it. */
const ROUNDING = 0.001;

/** What the agent does at that time. */
export const markerAt = (markers: Markers, time: number): ActionMarker | undefined =>
  markers.findLast(marker => secondsOf(marker) <= time + ROUNDING);

export const markerBefore = (markers: Markers, time: number): ActionMarker | undefined =>
  markers.findLast(marker => secondsOf(marker) < time - SAME_MOMENT);

export const markerAfter = (markers: Markers, time: number): ActionMarker | undefined =>
  markers.find(marker => secondsOf(marker) > time + SAME_MOMENT);

/** The one that somebody points at who points at this time. */
export function markerNear(markers: Markers, time: number, reach: number): ActionMarker | undefined {
  const distance = (marker: ActionMarker) => Math.abs(secondsOf(marker) - time);
  return markers
    .filter(marker => distance(marker) <= reach)
    .reduce<ActionMarker | undefined>(
      (nearest, marker) => (nearest && distance(nearest) <= distance(marker) ? nearest : marker),
      undefined,
    );
}

/** 65 seconds are "1:05". */
export function formatPlaybackTime(seconds: number): string {
  const whole = Math.floor(seconds);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}
