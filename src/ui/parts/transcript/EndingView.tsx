import { CircleAlert, CircleStop } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import styles from './EndingView.module.css';
import { readEnding } from './endings.ts';
import { type BlockProps, useTranscript } from './transcriptContext.ts';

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
  // With the same key, the same would happen again.
  const needsSettings = outcome === 'failed' && !isBusy && /\bin Settings\b/.test(detail);
  return (
    <Notice
      // It is read out when it happens, not whenever it comes into view.
      role="note"
      tone={outcome === 'failed' ? 'danger' : 'warning'}
      title={words}
      className={styles.notice}
      actions={
        <>
          {needsSettings && host.setUpAccess && (
            <Button size="sm" variant="primary" onClick={host.setUpAccess}>
              Setup Access
            </Button>
          )}
          {resume && host.resume && canResume && (
            <Button size="sm" onClick={() => host.resume?.(resume)}>
              {outcome === 'failed' ? 'Run again' : 'Continue'}
            </Button>
          )}
        </>
      }
    >
      {detail}
    </Notice>
  );
}
