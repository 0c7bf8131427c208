/*
 * Shows all questions together with the buttons, attachments and credential dialog that go with
 * them. Answers, files and the current place live in the form that the caller passes in; this
 * component holds only the open dialog and the movement of focus. The place changes in two ways:
 * focus entering a block calls form.goTo directly, while Back, Skip and Continue use the goTo of
 * useSteps, which also scrolls and moves the keyboard. On the last question, going on calls
 * onSubmit instead.
 */
import { canStoreAttachments, trackEvent } from '@zorvanta/platform';
import { useEffect, useRef, useState } from 'react';
import { Button } from '../../../../kit/Button.tsx';
import { classNames } from '../../../../kit/classNames.ts';
import { CredentialModal } from '../../../../parts/account/CredentialModal.tsx';
import { AttachButton } from '../../../../parts/composer/AttachButton.tsx';
import { AttachmentChips } from '../../../../parts/composer/AttachmentChips.tsx';
import { useFileDrop } from '../../../../parts/composer/useFileDrop.ts';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import { SKIPPED } from './answers.ts';
import { QuestionBlock } from './QuestionBlock.tsx';
import styles from './QuestionsCard.module.css';
import type { Question, QuestionOption } from './questions.ts';
import type { QuestionsForm } from './useQuestionsForm.ts';

export interface QuestionsCardProps {
  form: QuestionsForm;
  isInPanel: boolean;
  onSubmit: () => void;
  onChatRedirect: () => void;
}

/** Lists all questions and leads through them one at a time. */
export function QuestionsCard({ form, isInPanel, onSubmit, onChatRedirect }: QuestionsCardProps) {
  const { projectId, sessionId } = useCardChat();
  const { questions, place, question, isLast, isBlocked } = form;
  // Remembers which question and option the dialog was opened for, so that a saved account goes to
  // that question whatever the current place is. Undefined means closed.
  const [credentialOf, setCredentialOf] = useState<{ asked: Question; optionId: string }>();
  const card = useRef<HTMLDivElement>(null);
  const isDropTarget = useFileDrop(form.attach, canStoreAttachments(), card);
  const { list, current, goTo } = useSteps(form, isInPanel);
  const log = (action: string, details: Record<string, unknown>) => trackEvent(action, sessionId, details);

  const goOn = () => {
    // The disabled button is not enough, because Ctrl+Enter in a text field comes here as well.
    if (isBlocked) return;
    if (isLast) {
      log('questions_submit', { count: questions.length, attachmentCount: form.attachments.length });
      return onSubmit();
    }
    log('questions_next', { questionId: question.id, index: place });
    goTo(place + 1);
  };
  // Works on a question that is not answered yet, as SKIPPED counts as an answer. It replaces the
  // whole answer, typed text included. On the last question it stays there and leaves sending to
  // Submit.
  const skip = () => {
    log('questions_skip', { questionId: question.id, index: place });
    form.change(question, () => SKIPPED);
    if (!isLast) goTo(place + 1);
  };
  // Takes the question from the row that was clicked, because the options of all questions are on
  // screen, not just those of the current one.
  const use = (asked: Question, { id: optionId, kind }: QuestionOption) => {
    if (kind === 'chat_redirect') {
      log('questions_chat_redirect', { questionId: asked.id, optionId });
      onChatRedirect();
    } else if (kind === 'credentials_modal') {
      // Sets the option instead of toggling it, so a second click opens the dialog again rather
      // than clearing the choice. Closing the dialog without saving leaves the option chosen, but
      // isQuestionAnswered stays false until credentialsSaved is set.
      form.change(asked, answer => ({ ...answer, optionIds: [optionId], skipped: false }));
      setCredentialOf({ asked, optionId });
    } else {
      form.choose(asked, optionId);
    }
  };

  return (
    <div ref={card} className={classNames(styles.card, !isInPanel && styles.inTranscript)}>
      <ul ref={list} className={styles.list}>
        {questions.map((asked, index) => (
          <QuestionBlock
            key={asked.id}
            blockRef={index === place ? current : undefined}
            question={asked}
            answer={form.answerOf(asked)}
            number={questions.length > 1 ? index + 1 : undefined}
            isCurrent={index === place}
            onEnter={() => index !== place && form.goTo(index)}
            onUse={option => use(asked, option)}
            onType={text => form.type(asked, text)}
            onDone={goOn}
          />
        ))}
      </ul>
      <div className={styles.files}>
        <AttachmentChips
          attachments={form.attachments}
          pendingNames={form.pendingNames}
          onRemove={form.detach}
        />
      </div>
      <div className={styles.buttons}>
        {place > 0 && (
          <Button size="sm" onClick={() => goTo(place - 1)}>
            Back
          </Button>
        )}
        <Button
          size="sm"
          variant="ghost"
          className={styles.skip}
          aria-pressed={form.answerOf(question).skipped}
          onClick={skip}
        >
          Skip
        </Button>
        <span className={styles.space} />
        {canStoreAttachments() && question.expectsFile && <AttachButton onFiles={form.attach} />}
        <Button size="sm" variant="primary" disabled={isBlocked} onClick={goOn}>
          {isLast ? 'Submit' : 'Continue'}
        </Button>
      </div>
      {isDropTarget && <div className={styles.dropHint}>Drop files to attach</div>}
      {credentialOf && (
        <CredentialModal
          projectId={projectId}
          onClose={() => setCredentialOf(undefined)}
          onSaved={({ name }) => {
            // Only the name of the account goes into the answer.
            const { asked, optionId } = credentialOf;
            form.change(asked, answer => ({ ...answer, credentialsSaved: true, credentialsName: name }));
            log('questions_credentials_saved', { questionId: asked.id, optionId });
          }}
        />
      )}
    </div>
  );
}

/** Brings the next question into view, and the keyboard to its answer. A click on a question moves nothing. */
function useSteps({ goTo }: QuestionsForm, isInPanel: boolean) {
  const list = useRef<HTMLUListElement>(null);
  const current = useRef<HTMLLIElement>(null);
  // Counts moves made with the buttons, not places. At 0 nobody has moved yet, so the effect below
  // leaves focus and scroll position alone when the card first appears.
  const [step, setStep] = useState(0);
  // Runs when the card appears and when it changes between panel and transcript, not on later
  // steps.
  useEffect(() => {
    // The panel opens above the message box, where a typed answer would else begin.
    const field = isInPanel && isNobodyWriting() && current.current?.querySelector('textarea');
    if (field) field.focus({ preventScroll: true });
  }, [isInPanel]);
  useEffect(() => {
    // Effects run after the render, so the ref already points at the block of the new place.
    const [outer, block] = [list.current, current.current];
    if (step === 0 || !outer || !block) return;
    // A free reply has its text field, a radio group its one tab stop, and checkboxes the first of
    // them, whichever comes first in the block.
    const answer = block.querySelector<HTMLElement>('textarea, button[tabindex="0"]');
    // Without such a control the list item takes the focus, which its tabIndex of -1 allows. The
    // resulting onEnter does nothing, as this block is already the current one. Scrolling is left
    // to the lines below.
    (answer ?? block).focus({ preventScroll: true });
    const [around, inside] = [outer.getBoundingClientRect(), block.getBoundingClientRect()];
    // Moves the middle of the block to the middle of the list. With the list at top 100 and 400
    // high, and the block at top 500 and 100 high, it scrolls by 500 - 100 - 200 + 50 = 250.
    outer.scrollBy({ top: inside.top - around.top - around.height / 2 + inside.height / 2 });
  }, [step]);
  return {
    list,
    current,
    goTo(place: number) {
      goTo(place);
      // Raises the count even if the place stays the same, so each call brings the question into
      // view again.
      setStep(step + 1);
    },
  };
}

/**
 * True when nothing has the focus, which browsers report as the body, or when it is in an empty
 * text area. A field with text in it, or any other focused control, keeps the keyboard.
 */
function isNobodyWriting(): boolean {
  const { activeElement: place } = document;
  return place === document.body || (place instanceof HTMLTextAreaElement && place.value === '');
}
