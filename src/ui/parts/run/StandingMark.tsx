import { appStore, readLastVerdictAction } from '@zorvanta/platform';
import { Circle } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import type { PlanStanding } from './planStandings.ts';
import styles from './RunMark.module.css';
import { RunMark } from './RunMark.tsx';
import { readAgain } from './readAgain.ts';
import { formatRelativeTime } from './runTimes.ts';

interface StandingMarkProps {
  planId: string;
  standing?: PlanStanding;
  size?: number;
  /** In its place, for a plan that has never run. */
  children?: ReactNode;
}

const PERIOD_MS = 5 * 60_000;

/** For a plan in a list. What its runs came to is read when the mark comes into view, and again as long as it is there. */
export function StandingMark({ planId, standing, size = 16, children }: StandingMarkProps) {
  const place = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const read = () => void appStore.set(readLastVerdictAction, planId);
    let stopReading = () => {};
    const observer = new IntersectionObserver(entries => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      read();
      stopReading = readAgain(read, PERIOD_MS);
    });
    observer.observe(place.current!);
    return () => {
      observer.disconnect();
      stopReading();
    };
  }, [planId]);
  return (
    <span ref={place} className={styles.mark}>
      {standing ? <Mark standing={standing} size={size} /> : children}
    </span>
  );
}

const Mark = ({ standing: { mark, label, endedAt }, size }: { standing: PlanStanding; size: number }) =>
  mark === 'pending' ? (
    <span role="img" aria-label={label} title={label} className={styles.mark}>
      <Circle size={size} />
    </span>
  ) : (
    <RunMark
      mark={mark}
      label={label}
      hint={endedAt ? `${label}, ${formatRelativeTime(endedAt)}` : undefined}
      size={size}
    />
  );
