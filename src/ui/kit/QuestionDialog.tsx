import { Button } from './Button.tsx';
import { Modal, ModalActions } from './Modal.tsx';

export interface QuestionProps {
  title: string;
  /** Empty lines part paragraphs. */
  text: string;
  /** What the button says that agrees. Without it, there is only something to read. */
  accept?: string;
  /** Agreeing ends or deletes something. */
  isDangerous?: boolean;
  onAnswer: (accepted: boolean) => void;
}

export function QuestionDialog({ title, text, accept, isDangerous, onAnswer }: QuestionProps) {
  return (
    <Modal open onClose={() => onAnswer(false)} title={title}>
      {text.split('\n\n').map(paragraph => (
        <p key={paragraph}>{paragraph}</p>
      ))}
      <ModalActions>
        <Button onClick={() => onAnswer(false)}>{accept ? 'Cancel' : 'Close'}</Button>
        {accept && (
          <Button variant={isDangerous ? 'danger' : 'primary'} onClick={() => onAnswer(true)}>
            {accept}
          </Button>
        )}
      </ModalActions>
    </Modal>
  );
}
