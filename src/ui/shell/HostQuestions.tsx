import { getDesktopApi } from '@zorvanta/platform';
import type { HostQuestion } from '@zorvanta/shared/records';
import { useEffect, useState } from 'react';
import { Button } from '../kit/Button.tsx';
import { Modal, ModalActions } from '../kit/Modal.tsx';

/** What the application itself asks or tells, one after the other. */
export function HostQuestions() {
  const [questions, setQuestions] = useState<HostQuestion[]>([]);
  useEffect(() => getDesktopApi()?.app.onQuestion(asked => setQuestions(all => [...all, asked])), []);

  const [question] = questions;
  if (!question) return null;
  const { id, title, text, accept } = question;
  const answer = (accepted: boolean) => {
    setQuestions(all => all.slice(1));
    getDesktopApi()
      ?.app.answerQuestion(id, accepted)
      .catch(error => console.error('[HostQuestions]', error));
  };

  return (
    <Modal open onClose={() => answer(false)} title={title}>
      {text.split('\n\n').map(paragraph => (
        <p key={paragraph}>{paragraph}</p>
      ))}
      <ModalActions>
        <Button onClick={() => answer(false)}>{accept ? 'Cancel' : 'Close'}</Button>
        {accept && (
          <Button variant="primary" onClick={() => answer(true)}>
            {accept}
          </Button>
        )}
      </ModalActions>
    </Modal>
  );
}
