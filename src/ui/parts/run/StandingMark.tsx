import { appStore, readLastVerdictAction } from '@zorvanta/platform';
import { Circle } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import type { PlanStanding } from './planStandings.ts';
import styles from './RunMark.module.css';
import { RunMark } from './RunMark.tsx';
import { formatRelativeTime } from './runTimes.ts';

interface StandingMarkProps {
  planId: string;
  standing?: PlanStanding;
  size?: number;
  /** In its place, for a plan that has never run. */
  children?: ReactNode;
}

/** For a plan in a list. What its runs came to is read when the mark comes into view, and when the user is back. */
export function StandingMark({ planId, standing, size = 16, children }: StandingMarkProps) {
  const place = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const read = () => void appStore.set(readLastVerdictAction, planId);
    const observer = new IntersectionObserver(entries => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      read();
      addEventListener('focus', read);
    });
    observer.observe(place.current!);
    return () => {
      observer.disconnect();
      removeEventListener('focus', read);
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
