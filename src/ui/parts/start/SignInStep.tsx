import type { AuthGateState } from '../account/authGate.ts';
import { SignInPanel } from '../account/SignInPanel.tsx';
import styles from './start.module.css';

/** Comes before everything else where people sign in. */
export const SignInStep = ({ state }: { state: AuthGateState }) => (
  <div className={styles.centre}>
    <h1 className={styles.heading}>
      {state === 'checking' ? 'Checking authentication...' : 'Log in to start running agentic QA.'}
    </h1>
    <SignInPanel />
  </div>
);
