import styles from './ContextUsage.module.css';

export interface ContextUsageProps {
  /** Tokens. */
  used: number;
  total: number;
}

const WORTH_A_WORD = 75;

/** How full the agent's memory of this chat is, when the user may soon notice it. */
export function ContextUsage({ used, total }: ContextUsageProps) {
  const percentage = Math.min(100, Math.round((used / total) * 100));
  if (percentage < WORTH_A_WORD) return null;
  return (
    <span
      className={styles.usage}
      title="When it is full, the agent goes on with a summary of the older messages. A new chat begins with an empty memory."
    >
      Chat memory {percentage}% full
    </span>
  );
}
