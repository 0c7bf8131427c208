import type { ActionMarker } from '@zorvanta/engine-core';
import { type CSSProperties, type PointerEvent, useState } from 'react';
import { classNames } from '../../kit/classNames.ts';
import styles from './VideoTrack.module.css';
import { formatPlaybackTime, markerAt, markerNear, secondsOf } from './videoMarkers.ts';

export interface VideoTrackProps {
  time: number;
  /** 0 until it is known. Both in seconds. */
  duration: number;
  markers: readonly ActionMarker[];
  onSeek: (time: number) => void;
}

/** Of the video's length: how far from a mark the pointer may be. */
const REACH = 0.02;

/** Where the video is, and where in it each action begins. */
export function VideoTrack({ time, duration, markers, onSeek }: VideoTrackProps) {
  const [pointed, setPointed] = useState<ActionMarker>();
  const shown = markers.filter(marker => secondsOf(marker) <= duration);
  const placeOf = (seconds: number) => ({ '--place': duration && seconds / duration }) as CSSProperties;

  const point = ({ currentTarget, clientX }: PointerEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect();
    setPointed(markerNear(shown, ((clientX - left) / width) * duration, duration * REACH));
  };

  return (
    <div
      className={styles.track}
      style={placeOf(time)}
      onPointerMove={point}
      onPointerLeave={() => setPointed(undefined)}
    >
      <input
        type="range"
        className={styles.range}
        aria-label="Position"
        aria-valuetext={[formatPlaybackTime(time), markerAt(markers, time)?.label].filter(Boolean).join(', ')}
        min={0}
        max={duration}
        step="any"
        value={time}
        disabled={duration === 0}
        onChange={({ target }) => onSeek(target.valueAsNumber)}
      />
      {shown.map((marker, index) => (
        // The keyboard has buttons for them.
        <button
          type="button"
          tabIndex={-1}
          aria-hidden="true"
          // biome-ignore lint/suspicious/noArrayIndexKey: two actions may begin at the same moment.
          key={index}
          className={classNames(styles.mark, secondsOf(marker) <= time && styles.passed)}
          style={placeOf(secondsOf(marker))}
          onClick={() => onSeek(secondsOf(marker))}
        />
      ))}
      {pointed && (
        <span className={styles.tip} style={placeOf(secondsOf(pointed))}>
          {pointed.label} <span className={styles.time}>{formatPlaybackTime(secondsOf(pointed))}</span>
        </span>
      )}
    </div>
  );
}
