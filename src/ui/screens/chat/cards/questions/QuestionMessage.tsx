/*
 * Decides how a message with questions appears in the transcript. If its questions are still open
 * it shows the form or nothing, depending on where that form lives; otherwise it lists the
 * questions and the offered options as plain text.
 */
import { Markdown } from '../../../../kit/Markdown.tsx';
import type { CardProps } from '../../../../parts/transcript/transcriptContext.ts';
import { useTranscript } from '../../../../parts/transcript/transcriptContext.ts';
import { questionsIn, useQuestionsPlace } from '../../panels/openQuestions.ts';
import { OpenQuestionsCard } from './OpenQuestionsCard.tsx';
import styles from './QuestionMessage.module.css';
import type { QuestionOption } from './questions.ts';

/** A message with questions, where it stands in the chat. */
export function QuestionMessage({ message }: CardProps) {
  const { open, isInPanel } = useQuestionsPlace();
  const { openLink } = useTranscript().host;
  // One open group can span several messages. Only its owner draws the card, or the same form
  // would appear more than once, and none does while the panel shows it.
  if (open?.messageIds.includes(message.id)) {
    return isInPanel || message.id !== open.owner ? null : <OpenQuestionsCard key={open.id} open={open} />;
  }
  return (
    <ul className={styles.questions}>
      {questionsIn(message).map(({ id, text, options }) => (
        <li key={id}>
          <Markdown text={text} onOpenLink={openLink} />
          {/* The user's reply stands below it and tells what was chosen. */}
          <ul className={styles.options}>
            {options.filter(isOffer).map(option => (
              <li key={option.id}>{option.label}</li>
            ))}
          </ul>
        </li>
      ))}
    </ul>
  );
}

/**
 * Options of the kinds free_text and chat_redirect are ways to reply, not offers, so they are left
 * out of the list.
 */
const isOffer = ({ kind }: QuestionOption): boolean => kind === 'choice' || kind === 'credentials_modal';
