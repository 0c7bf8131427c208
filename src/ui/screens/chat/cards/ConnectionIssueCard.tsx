import { Button } from '../../../kit/Button.tsx';
import { Notice } from '../../../kit/Notice.tsx';
import { type CardProps, useTranscript } from '../../../parts/transcript/transcriptContext.ts';

/** The message before it has reached no agent. */
export function ConnectionIssueCard({ message, isLastTurn }: CardProps) {
  const { host, isBusy } = useTranscript();
  return (
    <Notice
      // It is read out when it happens, not whenever it comes into view.
      role="note"
      tone="warning"
      title={message.text}
      actions={
        isLastTurn &&
        !isBusy &&
        host.resume && (
          <Button size="sm" onClick={() => host.resume?.('again')}>
            Try again
          </Button>
        )
      }
    />
  );
}
