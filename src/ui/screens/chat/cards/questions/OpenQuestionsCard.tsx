import { CircleQuestionMark } from 'lucide-react';
import { useState } from 'react';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import { InfoCard } from '../../../../parts/transcript/InfoCard.tsx';
import { type QuestionsPanelGroup, useQuestionsPlace } from '../../panels/openQuestions.ts';
import { PanelFrame } from '../../panels/PanelFrame.tsx';
import { isEmailAddress, offerTestEmail } from '../testEmail.ts';
import { type Answers, formatQuestionAnswers, questionAnswerText } from './answers.ts';
import { QuestionsCard } from './QuestionsCard.tsx';
import { useQuestionsForm } from './useQuestionsForm.ts';

/** What waits for the user's answers, above the message box or, once that is closed, at the end of the transcript. */
export function OpenQuestionsCard({ open }: { open: QuestionsPanelGroup }) {
  const chat = useCardChat();
  const { isInPanel, closePanel } = useQuestionsPlace();
  const form = useQuestionsForm(open.id, open.questions);
  const { answers, attachments } = form;

  const goToMessageBox = () => {
    closePanel();
    chat.focusMessageBox();
  };
  const [isSending, setSending] = useState(false);
  const submit = async () => {
    if (isSending) return;
    setSending(true);
    // This card goes away, and the keyboard would begin at the top of the window.
    chat.focusMessageBox();
    const email = savedNames(open, answers)[0];
    if (email && isEmailAddress(email)) await offerTestEmail(chat.sessionId, email);
    await chat.send(replyTo(open, answers, attachments.length > 0), attachments);
    // Still here when it could not be sent.
    setSending(false);
  };

  const card = (
    <QuestionsCard isInPanel={isInPanel} form={form} onSubmit={submit} onChatRedirect={goToMessageBox} />
  );
  const { length } = open.questions;
  const place = length > 1 ? `${form.place + 1} of ${length}` : undefined;
  if (isInPanel) {
    return (
      <PanelFrame
        title="Questions"
        isQuiet
        detail={place}
        closeLabel="Close questions"
        onClose={goToMessageBox}
      >
        {card}
      </PanelFrame>
    );
  }
  return (
    <InfoCard
      icon={CircleQuestionMark}
      label={place ? `Questions — ${place}` : 'Question'}
      borderColor="var(--warning)"
    >
      {card}
    </InfoCard>
  );
}

const savedNames = ({ questions }: QuestionsPanelGroup, answers: Answers): string[] =>
  questions.flatMap(({ id }) => answers[id]?.credentialsName || []);

/** A single answer stands for itself, so that an agent finds the option that it offered word for word. */
function replyTo({ questions, isSingle }: QuestionsPanelGroup, answers: Answers, hasFiles: boolean): string {
  const [question] = questions;
  const text = isSingle && question ? questionAnswerText(question, answers[question.id]) : '';
  if (text) return text;
  return isSingle && hasFiles ? 'Here is the file you asked for.' : formatQuestionAnswers(questions, answers);
}
