import { Circle } from 'lucide-react';
import type { PlanStanding } from './planStandings.ts';
import styles from './RunMark.module.css';
import { RunMark } from './RunMark.tsx';

/** For a plan in a list. */
export function StandingMark({
  standing: { mark, label },
  size = 16,
}: {
  standing: PlanStanding;
  size?: number;
}) {
  return mark === 'pending' ? (
    <span role="img" aria-label={label} title={label} className={styles.mark}>
      <Circle size={size} />
    </span>
  ) : (
    <RunMark mark={mark} label={label} size={size} />
  );
}
