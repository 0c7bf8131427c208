import { Logo } from '../../kit/Logo.tsx';
import styles from './AgentWorkingIndicator.module.css';

export function AgentWorkingIndicator() {
  return (
    <div role="status" aria-label="Agent is working" className={styles.badge}>
      <Logo variant="badge" className={styles.logo} />
      is working…
    </div>
  );
}
