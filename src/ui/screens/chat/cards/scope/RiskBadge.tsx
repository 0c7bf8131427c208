/*
 * Shows a risk in capitals, with an extra style for high and medium only, and nothing when it is
 * missing.
 */
import { classNames } from '../../../../kit/classNames.ts';
import styles from './RiskBadge.module.css';

export function RiskBadge({ risk }: { risk?: string }) {
  if (!risk) return null;
  const level = risk.toLowerCase();
  return (
    <span className={classNames(styles.badge, (level === 'high' || level === 'medium') && styles[level])}>
      {risk.toUpperCase()}
    </span>
  );
}
