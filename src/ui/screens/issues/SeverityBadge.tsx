import styles from './issues.module.css';

export const SeverityBadge = ({ severity }: { severity: string }) => (
  <span className={styles.severity} data-severity={severity}>
    {severity}
  </span>
);
