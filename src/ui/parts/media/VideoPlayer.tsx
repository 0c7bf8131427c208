import type { ActionMarker } from '@zorvanta/engine-core';
import { ChevronFirst, ChevronLast, Pause, Play } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { Select } from '../../kit/Select.tsx';
import { PlayerFrame } from './PlayerFrame.tsx';
import { usePlayback } from './usePlayback.ts';
import styles from './VideoPlayer.module.css';
import { VideoTrack } from './VideoTrack.tsx';
import { formatPlaybackTime, markerAfter, markerAt, markerBefore, secondsOf } from './videoMarkers.ts';

export interface VideoPlayerProps {
  /** Absent until there is a recording. */
  src?: string;
  title?: string;
  /** What was done when, in order. */
  markers?: readonly ActionMarker[];
  onClose: () => void;
  /** Beside the close button. */
  buttons?: ReactNode;
  /** In the picture's place until the recording can be seen. */
  placeholder?: ReactNode;
  /** In the controls' place until there is a recording. */
  status?: ReactNode;
  /** For a recording that follows a live view: the last picture stays. */
  startsAtEnd?: boolean;
}

const PLAYBACK_SPEED_OPTIONS = ['1', '2', '4', '8'].map(value => ({ value, label: `${value}x` }));

/** Plays a recording. It listens to keys within itself only, and leaves those that a focused control needs. */
export function VideoPlayer(props: VideoPlayerProps) {
  const { src, title = 'Recording', markers = [], onClose, buttons, placeholder, status } = props;
  const video = useRef<HTMLVideoElement>(null);
  const playback = usePlayback(video, props.startsAtEnd === true);
  const { time, duration, isPlaying, seek, toggle } = playback;
  const [speed, setSpeed] = useState('1');
  const [pressedKey, setPressedKey] = useState<string>();

  const [before, after] = [markerBefore(markers, time), markerAfter(markers, time)];
  const goBack = () => before && seek(secondsOf(before));
  const goOn = () => after && seek(secondsOf(after));
  const changeSpeed = (next: string) => {
    setSpeed(next);
    if (video.current) video.current.playbackRate = Number(next);
  };
  const keys: Partial<Record<string, () => void>> = { ' ': toggle, ArrowLeft: goBack, ArrowRight: goOn };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const act = keys[event.key];
    if (!act || !src || event.ctrlKey || event.altKey || event.metaKey || isKeyTaken(event)) return;
    event.preventDefault();
    setPressedKey(event.key);
    if (event.key !== ' ' || !event.repeat) act();
  };
  const lookFor = (key: string) => classNames(pressedKey === key && styles.pressed);

  const controls = (
    <>
      <VideoTrack time={time} duration={duration} markers={markers} onSeek={seek} />
      <div className={styles.row}>
        <IconButton
          label="Previous action (Left)"
          disabled={!before}
          className={lookFor('ArrowLeft')}
          onClick={goBack}
        >
          <ChevronFirst size={18} />
        </IconButton>
        <IconButton
          label={`${isPlaying ? 'Pause' : 'Play'} (Space)`}
          className={lookFor(' ')}
          onClick={toggle}
        >
          {isPlaying ? <Pause size={18} /> : <Play size={18} />}
        </IconButton>
        <IconButton
          label="Next action (Right)"
          disabled={!after}
          className={lookFor('ArrowRight')}
          onClick={goOn}
        >
          <ChevronLast size={18} />
        </IconButton>
        <span className={styles.time}>
          {formatPlaybackTime(time)} / {formatPlaybackTime(duration)}
        </span>
        <Select
          compact
          anchorEnd
          ariaLabel="Speed"
          options={PLAYBACK_SPEED_OPTIONS}
          value={speed}
          onChange={changeSpeed}
        />
      </div>
    </>
  );
  return (
    <PlayerFrame
      title={title}
      action={markerAt(markers, time)?.label}
      buttons={buttons}
      onClose={onClose}
      onKeyDown={onKeyDown}
      onKeyUp={() => setPressedKey(undefined)}
      controls={src ? controls : status}
    >
      {!playback.isSeen && placeholder}
      {src && (
        <video
          ref={video}
          src={src}
          muted
          playsInline
          className={styles.video}
          onClick={toggle}
          {...playback.events}
        />
      )}
    </PlayerFrame>
  );
}

/** Space belongs to any focused control, arrows to those that choose or type something. */
function isKeyTaken({ key, target, currentTarget }: KeyboardEvent<HTMLElement>): boolean {
  const focused = target as HTMLElement;
  // A list that a control has opened lies elsewhere in the page.
  if (!currentTarget.contains(focused)) return true;
  return focused.matches(key === ' ' ? 'button, input' : 'input, [role="combobox"]');
}
