/*
 * Draws the used share of the context as a ring, with the figures in its tooltip and label.
 */
import { formatCompactCount } from './amounts.ts';
import styles from './ContextUsageRing.module.css';

export interface ContextUsage {
  /** Tokens. */
  used: number;
  total: number;
}

/** How full the agent's memory of this chat is. */
export function ContextUsageRing({ used, total }: ContextUsage) {
  // The ring's path counts as 100 long, so 50,000 of 200,000 tokens gives a dash of 25, a quarter
  // of the circle. The cap holds for the share alone, not for the token count in the words.
  const percentage = Math.min(100, (used / total) * 100);
  const words = `${percentage.toFixed(1)}% · ${formatCompactCount(used)} / ${formatCompactCount(total)} context used`;
  return (
    <svg viewBox="0 0 16 16" width={16} height={16} role="img" className={styles.ring} aria-label={words}>
      <title>{words}</title>
      <circle cx={8} cy={8} r={7} className={styles.track} />
      <circle
        cx={8}
        cy={8}
        r={7}
        pathLength={100}
        strokeDasharray={`${percentage} 100`}
        className={styles.used}
      />
    </svg>
  );
}
