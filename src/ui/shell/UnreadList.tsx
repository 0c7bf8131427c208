import styles from './Sidebar.module.css';

/** In the place of a list of which nothing is known: an empty one would say that there is nothing. */
export function UnreadList({ failure, reload }: { failure?: string; reload: () => void }) {
  if (!failure) return null;
  return (
    <p className={styles.none} title={failure}>
      Could not be read.{' '}
      <button type="button" className={styles.again} onClick={reload}>
        Try again
      </button>
    </p>
  );
}
