import { Circle } from 'lucide-react';
import { type PlanStanding, STANDING_WORDS } from './planStandings.ts';
import styles from './RunMark.module.css';
import { RunMark } from './RunMark.tsx';

const MARKS = {
  running: 'running',
  passed: 'passed',
  failed: 'failed',
  error: 'failed',
  blocked: 'warning',
  cancelled: 'stopped',
} as const;

/** For a plan in a list. */
export function StandingMark({ status, size = 16 }: Pick<PlanStanding, 'status'> & { size?: number }) {
  const label = STANDING_WORDS[status];
  return status === 'pending' ? (
    <span role="img" aria-label={label} title={label} className={styles.mark}>
      <Circle size={size} />
    </span>
  ) : (
    <RunMark mark={MARKS[status]} label={label} size={size} />
  );
}
