/*
 * Shows the severity as it is stored; one that severityColors does not know gets no background
 * here.
 */
import { severityColors } from '../../parts/issue/severityColors.ts';
import styles from './issues.module.css';

export const SeverityBadge = ({ severity }: { severity: string }) => (
  <span className={styles.severity} style={{ background: severityColors(severity)?.badge }}>
    {severity}
  </span>
);
