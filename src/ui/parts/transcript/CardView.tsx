/*
 * Draws one card block of a turn with the card component that the host supplies, or as a plain
 * answer when it supplies none, and adds feedback buttons below findings.
 */
import { cardNameOf, shownAs, wishOf } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { AnswerView } from './AnswerView.tsx';
import styles from './CardView.module.css';
import { MessageFeedback } from './MessageFeedback.tsx';
import { type BlockProps, useTranscript } from './transcriptContext.ts';

/** What the agent lays before the user. The page knows the cards; without them the message stands there as text. */
export function CardView({ block: { message }, turn, isLastTurn }: BlockProps<'card'>) {
  const { Card } = useTranscript().host;
  if (!Card) return <AnswerView block={{ kind: 'answer', message }} />;
  // The message is compared by identity, so the block has to hold the very object that stands in
  // turn.messages. In an older turn no card is the latest.
  const isLatest = isLastTurn && turn.messages.findLast(isForUser) === message;
  return (
    <div data-card className={styles.card}>
      <Card message={message} isLastTurn={isLastTurn} isLatest={isLatest} />
      {cardNameOf(message) === 'findings' && (
        <MessageFeedback messageId={message.id} sessionId={message.sessionId} />
      )}
    </div>
  );
}

/**
 * A notice does not count: with a question card followed by a notice, the question is still the
 * latest.
 */
const isForUser = (message: ChatMessage): boolean =>
  shownAs(message) === 'card' && wishOf(message) !== 'notice';
