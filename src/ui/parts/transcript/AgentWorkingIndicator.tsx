import { browserInstallingAtom, modelWaitAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { Logo } from '../../kit/Logo.tsx';
import styles from './AgentWorkingIndicator.module.css';

export function AgentWorkingIndicator() {
  const isInstalling = useAtomValue(browserInstallingAtom);
  const wait = useAtomValue(modelWaitAtom);
  return (
    <div role="status" aria-label="Agent is working" className={styles.badge}>
      <Logo variant="badge" className={styles.logo} />
      {isInstalling ? 'is installing the testing browser…' : (wait ?? 'is working…')}
    </div>
  );
}
