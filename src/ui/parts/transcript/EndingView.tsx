import { CircleAlert, CircleStop } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import type { BlockProps } from './blockViews.ts';
import styles from './EndingView.module.css';
import { readEnding } from './endings.ts';
import { useTranscript } from './transcriptContext.ts';

/** Why the agent stopped before it was done. Where the user has gone on since, a line is enough. */
export function EndingView({ block, turn, isLastTurn }: BlockProps<'ending'>) {
  const { host, isBusy } = useTranscript();
  const { words, detail, outcome, resume } = readEnding(block.message);
  if (outcome === 'stopped' || !isLastTurn) {
    const Icon = outcome === 'stopped' ? CircleStop : CircleAlert;
    return (
      <p className={styles.line} title={detail}>
        <Icon size={16} className={styles[outcome]} />
        {words}
      </p>
    );
  }
  // A message that did not even reach the agent stands in the message box again.
  const canResume = !isBusy && turn.messages.length > 1;
  return (
    <Notice
      // It is read out when it happens, not whenever it comes into view.
      role="note"
      tone={outcome === 'failed' ? 'danger' : 'warning'}
      title={words}
      className={styles.notice}
      actions={
        resume &&
        host.resume &&
        canResume && (
          <Button size="sm" onClick={() => host.resume?.(resume)}>
            {outcome === 'failed' ? 'Run again' : 'Continue'}
          </Button>
        )
      }
    >
      {detail}
    </Notice>
  );
}
