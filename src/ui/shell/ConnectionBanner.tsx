/*
 * Warns the user while the shared sign-in state stands at an error, and counts down to the next
 * attempt. The component reads status and error from the atom, a hook turns the retry time into
 * whole seconds, and a plain function picks the words from both. The buttons only call the
 * service; the banner goes when the atom no longer holds the error.
 */
import { authStateAtom, type SignInService } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useEffect, useState } from 'react';
import { Button } from '../kit/Button.tsx';
import { Notice } from '../kit/Notice.tsx';
import styles from './ConnectionBanner.module.css';

/** The sign-in could not be renewed. The user can go on offline. */
export function ConnectionBanner({ service }: { service: SignInService }) {
  const { status, error } = useAtomValue(authStateAtom);
  const [isRetrying, setRetrying] = useState(false);
  // Stands before the early return because hooks must run in the same order on each render.
  // Without an error it gets null and starts no timer.
  const secondsLeft = useSecondsUntil(error?.retryAt ?? null);
  if (status !== 'auth_error' || !error) return null;

  const retry = async () => {
    setRetrying(true);
    // How it went stands in the state of the sign-in.
    await service.retryAuth().catch(() => {});
    setRetrying(false);
  };
  return (
    <Notice
      tone="warning"
      title="Connection issue"
      className={styles.banner}
      actions={
        <>
          <Button size="sm" variant="ghost" disabled={isRetrying} onClick={() => service.dismissAuthError()}>
            Dismiss
          </Button>
          <Button size="sm" variant="primary" loading={isRetrying} onClick={retry}>
            {isRetrying ? 'Retrying...' : 'Retry now'}
          </Button>
        </>
      }
    >
      {wordsFor(error.retryAt, secondsLeft)}
    </Notice>
  );
}

function wordsFor(retryAt: number | null, secondsLeft: number): string {
  if (retryAt === null) return 'Working offline. Some features may be unavailable.';
  return secondsLeft > 0
    ? `Unable to refresh session. Retrying in ${secondsLeft}s...`
    : 'Unable to refresh session. Please check your connection.';
}

function useSecondsUntil(time: number | null): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (time === null) return;
    // The stored time may be that of the mount, long before this retry was set, and would make the
    // first second of the countdown too long.
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [time]);
  // Rounded up, so 4200 ms left reads as 5s, and 0 comes only when the time is reached, which
  // switches the words.
  return time === null ? 0 : Math.max(0, Math.ceil((time - now) / 1000));
}
