import styles from './SeverityDot.module.css';
import { severityColors } from './severityColors.ts';

/** Never green: that is the colour of what has passed. */
export const SeverityDot = ({
  severity,
  label = `${severity} severity`,
}: {
  severity: string;
  label?: string;
}) => (
  <span
    role="img"
    aria-label={label}
    title={label}
    className={styles.dot}
    style={{ background: severityColors(severity)?.dot }}
  />
);
