import { Notice } from '../../kit/Notice.tsx';
import styles from './RefreshFailure.module.css';

interface RefreshFailureProps {
  failure: string;
  /** What was read before stands below. */
  hasData: boolean;
  /** What is missing without it. */
  what?: string;
  onRetry?: () => void;
}

/** What is known stays on the page, and this says that it may be old. */
export function RefreshFailure({ failure, hasData, what = 'runs', onRetry }: RefreshFailureProps) {
  return (
    <Notice
      tone={hasData ? 'warning' : 'danger'}
      title={hasData ? undefined : `The ${what} could not be loaded`}
      className={styles.failure}
      data-testid="refresh-failure"
      onRetry={onRetry}
    >
      {hasData ? (
        <span title={failure}>Couldn’t refresh just now — showing the last loaded result.</span>
      ) : (
        failure
      )}
    </Notice>
  );
}
