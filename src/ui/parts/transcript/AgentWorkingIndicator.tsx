import { browserInstallingAtom, waitingForLimitAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { Logo } from '../../kit/Logo.tsx';
import styles from './AgentWorkingIndicator.module.css';

export function AgentWorkingIndicator() {
  const isInstalling = useAtomValue(browserInstallingAtom);
  const isLimited = useAtomValue(waitingForLimitAtom);
  return (
    <div role="status" aria-label="Agent is working" className={styles.badge}>
      <Logo variant="badge" className={styles.logo} />
      {describeWork(isInstalling, isLimited)}
    </div>
  );
}

function describeWork(isInstalling: boolean, isLimited: boolean): string {
  if (isInstalling) return 'is installing the testing browser…';
  return isLimited ? "Waiting for the provider's limit" : 'is working…';
}
