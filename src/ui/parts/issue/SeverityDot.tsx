import styles from './SeverityDot.module.css';

/** Says nothing to whoever cannot see it: the severity stands beside it in words, or in the issue itself. */
export const SeverityDot = ({ severity }: { severity: string }) => (
  <span className={styles.dot} data-severity={severity} />
);
