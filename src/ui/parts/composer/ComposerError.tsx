/*
 * Shows an error message as a notice that depends on the recovery: an expired idle session gets a
 * plain one, anything else one in the danger tone.
 */
import type { ErrorRecovery } from '@zorvanta/platform';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';

export interface ComposerErrorProps {
  message: string;
  recovery?: ErrorRecovery | null;
  /** Sends the interrupted message again. */
  onRecover?: () => void;
}

export function ComposerError({ message, recovery, onRecover }: ComposerErrorProps) {
  if (recovery?.kind === 'session-idle-expired') return <Notice>{message}</Notice>;
  // Running again needs all three: this kind of failure, a prompt to repeat and a caller that
  // handles it.
  const canRunAgain =
    recovery?.kind === 'engine-disconnected-mid-run' && recovery.lastUserPrompt && onRecover;
  return (
    <Notice
      tone="danger"
      title="Error"
      actions={
        canRunAgain && (
          <Button size="sm" onClick={onRecover}>
            Run again
          </Button>
        )
      }
    >
      {message}
    </Notice>
  );
}
