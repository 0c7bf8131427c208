import { CopyButton } from '../../kit/CopyButton.tsx';
import { Markdown } from '../../kit/Markdown.tsx';
import styles from './AnswerView.module.css';
import { MessageFeedback } from './MessageFeedback.tsx';
import { spaceNumberedItems } from './messageText.ts';
import { type BlockProps, useTranscript } from './transcriptContext.ts';

/** Something the lead agent said. */
export function AnswerView({ block }: Pick<BlockProps<'answer'>, 'block'>) {
  const { id, sessionId, text = '' } = block.message;
  const { openLink } = useTranscript().host;
  return (
    <div className={styles.answer}>
      <Markdown text={spaceNumberedItems(text)} onOpenLink={openLink} />
      <div className={styles.tools}>
        <CopyButton text={text} />
        <MessageFeedback messageId={id} sessionId={sessionId} />
      </div>
    </div>
  );
}
