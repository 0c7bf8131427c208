import { type RefObject, type SyntheticEvent, useRef, useState } from 'react';

type VideoEvent = SyntheticEvent<HTMLVideoElement>;

export interface Playback {
  /** Both in seconds; the duration is 0 until it is known. */
  time: number;
  duration: number;
  isPlaying: boolean;
  /** The video shows its first picture. */
  isSeen: boolean;
  seek: (to: number) => void;
  toggle: () => void;
  /** For the video element. */
  events: Partial<Record<`on${string}`, (event: VideoEvent) => void>>;
}

/** Where a video is, and how to move it. It plays as soon as it can, unless it starts at its end. */
export function usePlayback(video: RefObject<HTMLVideoElement | null>, startsAtEnd: boolean): Playback {
  const [time, setTime] = useState(0);
  const [duration, setDuration] = useState(0);
  const [isPlaying, setIsPlaying] = useState(false);
  const [isSeen, setIsSeen] = useState(false);
  /** Whoever drags asks for more moments than can be shown: the newest waits until the last is there. */
  const wanted = useRef<number>(undefined);

  const seek = (to: number) => {
    const { current } = video;
    if (!current?.duration) return;
    setTime(to);
    wanted.current = current.seeking ? to : undefined;
    if (!current.seeking) current.currentTime = to;
  };
  const toggle = () => {
    const { current } = video;
    if (current?.paused)
      current.play().catch(() => {}); // It may be closed before it begins.
    else current?.pause();
  };
  const events: Playback['events'] = {
    onLoadedMetadata({ currentTarget }) {
      setDuration(currentTarget.duration);
      if (startsAtEnd) seek(currentTarget.duration);
      else toggle();
    },
    onPlaying: () => setIsSeen(true),
    onSeeked({ currentTarget }) {
      setIsSeen(true);
      if (wanted.current !== undefined) currentTarget.currentTime = wanted.current;
      wanted.current = undefined;
    },
    onTimeUpdate({ currentTarget }) {
      // It has arrived where it is no longer wanted: the next key goes on from where the last one leads.
      if (!currentTarget.seeking && wanted.current === undefined) setTime(currentTarget.currentTime);
    },
    onPlay: () => setIsPlaying(true),
    onPause: () => setIsPlaying(false),
  };
  return { time, duration, isPlaying, isSeen, seek, toggle, events };
}
