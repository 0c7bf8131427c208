import styles from './LiveCaption.module.css';

/** Stands beside a live picture: that it is one, and what the agent does in it. */
export function LiveCaption({ action }: { action?: string }) {
  return (
    <>
      <span className={styles.dot} />
      <span>Live</span>
      <span className={styles.action} dir="auto">
        {action}
      </span>
    </>
  );
}
