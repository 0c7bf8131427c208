/*
 * Lets the user rate a message as positive, negative or neutral and add words to it. Picking a
 * button opens a dialog; submitting masks passwords in the text, posts the rating, and only then
 * stores it locally and reports it. The stored record is what makes the row show a check mark
 * instead of buttons on a later mount. A failure at any point up to the post leaves the dialog
 * open with the text in it.
 */
import { hidingPasswords, hostFailureText, trackEvent } from '@zorvanta/platform';
import { Check, type LucideIcon, MessageCircle, ThumbsDown, ThumbsUp } from 'lucide-react';
import { useRef, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { TextArea } from '../../kit/Input.tsx';
import { Modal, ModalActions } from '../../kit/Modal.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { useChatPlace } from './cardChat.ts';
import { canRate, type FeedbackRating, loadStoredFeedback, postFeedback, storeFeedback } from './feedback.ts';
import styles from './MessageFeedback.module.css';

export interface MessageFeedbackProps {
  messageId: string;
  sessionId?: string;
}

/** Rates one message of an agent, once. */
export function MessageFeedback({ messageId, sessionId }: MessageFeedbackProps) {
  // Without a session there is nothing to file the rating under. The hooks live in `FeedbackRow`,
  // so this early return does not change their order.
  if (!sessionId || !canRate()) return null;
  // Another message starts with a state of its own.
  return <FeedbackRow key={`${sessionId}:${messageId}`} messageId={messageId} sessionId={sessionId} />;
}

const CHOICES: [FeedbackRating, string][] = [
  ['positive', 'Positive'],
  ['negative', 'Negative'],
  ['neutral', 'Neutral'],
];

function FeedbackRow({ messageId, sessionId }: Required<MessageFeedbackProps>) {
  // Storage is read once, on mount. That is why the key above must hold both ids: without it, a
  // row reused for another message would keep the first one's answer.
  const [isRated, setIsRated] = useState(() => loadStoredFeedback(sessionId, messageId) !== undefined);
  // Doubles as the dialog's open flag: undefined means closed and no button pressed.
  const [rating, setRating] = useState<FeedbackRating>();
  // A ref, because noting that the row was seen needs no redraw. It limits the event to one per
  // mount, however often the pointer enters.
  const wasSeen = useRef(false);

  if (isRated) {
    return (
      <div className={classNames(styles.row, styles.rated)}>
        <span className={styles.mark} title="Feedback submitted" role="img" aria-label="Feedback submitted">
          <Check size={14} />
        </span>
      </div>
    );
  }
  const noteSeen = () => {
    if (wasSeen.current) return;
    wasSeen.current = true;
    trackEvent('feedback_shown', sessionId, { messageId });
  };
  return (
    <div className={styles.row} onPointerEnter={noteSeen}>
      {CHOICES.map(([choice, label]) => (
        <FeedbackButton
          key={choice}
          rating={choice}
          label={label}
          selected={choice === rating}
          onSelect={setRating}
        />
      ))}
      {rating && (
        <FeedbackDialog
          messageId={messageId}
          sessionId={sessionId}
          rating={rating}
          onClose={() => setRating(undefined)}
          onSubmitted={() => setIsRated(true)}
        />
      )}
    </div>
  );
}

interface FeedbackDialogProps extends Required<MessageFeedbackProps> {
  rating: FeedbackRating;
  onClose: () => void;
  onSubmitted: () => void;
}

function FeedbackDialog({ messageId, sessionId, rating, onClose, onSubmitted }: FeedbackDialogProps) {
  const { projectId } = useChatPlace();
  const [comment, setComment] = useState('');
  const [isSubmitting, setIsSubmitting] = useState(false);
  const [failure, setFailure] = useState<string>();

  // The order matters: masking comes before the post, so the raw words are never the ones sent,
  // and if masking throws, nothing is posted at all.
  const submit = async () => {
    setIsSubmitting(true);
    const words = comment.trim();
    const hasFreeText = words !== '';
    try {
      // A comment of blanks only counts as none: "  " trims to an empty string and is sent as
      // null.
      const freeText = hasFreeText ? await hidingPasswords(projectId, words) : null;
      await postFeedback({ messageId, sessionId, rating, freeText });
    } catch (error) {
      setFailure(hostFailureText(error));
      // Unlocks the field and the button for another try. After success this is not needed, since
      // `onSubmitted` replaces the row and the dialog goes with it.
      setIsSubmitting(false);
      return;
    }
    // Reached only once the post went through; stored earlier, a failed rating would look
    // submitted after a reload. Just the fact that there was text is kept and tracked, not the
    // text.
    storeFeedback(sessionId, messageId, { rating, hasFreeText, submittedAt: Date.now() });
    trackEvent('feedback_submitted', sessionId, { messageId, rating, hasFreeText });
    onSubmitted();
  };
  return (
    <Modal
      open
      onClose={isSubmitting ? undefined : onClose}
      title="Thanks for your feedback!"
      maxWidth={420}
      showClose
    >
      <TextArea
        autoFocus
        rows={4}
        aria-label="Feedback details"
        placeholder="Anything else? (optional)"
        value={comment}
        disabled={isSubmitting}
        onChange={event => setComment(event.target.value)}
      />
      {failure && <Notice tone="danger">{failure}</Notice>}
      <ModalActions>
        <Button variant="primary" loading={isSubmitting} onClick={submit}>
          {isSubmitting ? 'Submitting…' : 'Submit'}
        </Button>
      </ModalActions>
    </Modal>
  );
}

/**
 * Typed as a full record, so a new rating does not compile until it has an icon.
 */
const ICONS: Record<FeedbackRating, LucideIcon> = {
  positive: ThumbsUp,
  negative: ThumbsDown,
  neutral: MessageCircle,
};

interface FeedbackButtonProps {
  rating: FeedbackRating;
  label: string;
  selected: boolean;
  onSelect: (rating: FeedbackRating) => void;
}

function FeedbackButton({ rating, label, selected, onSelect }: FeedbackButtonProps) {
  const Icon = ICONS[rating];
  return (
    <button
      type="button"
      title={label}
      aria-pressed={selected}
      className={styles.button}
      onClick={() => onSelect(rating)}
    >
      <Icon size={14} />
    </button>
  );
}
