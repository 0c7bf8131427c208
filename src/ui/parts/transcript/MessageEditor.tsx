import { ArrowUp } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { Question } from '../../kit/Question.tsx';
import { useFormDraft } from '../page/useFormDraft.ts';
import styles from './MessageEditor.module.css';
import { useTranscript } from './transcriptContext.ts';

export interface MessageEditorProps {
  messageId: string;
  text: string;
  /** What counts as inside. */
  bubble: RefObject<HTMLElement | null>;
  onEnd: () => void;
}

/** A message that was sent, to be changed and sent again from there. */
export function MessageEditor({ messageId, text, bubble, onEnd }: MessageEditorProps) {
  const { isBusy, host } = useTranscript();
  // Whoever looks something up on another page, or presses Escape, finds the words here again.
  const [{ draft }, setKept, emptyDraft] = useFormDraft<{ draft: string }>(`message/${messageId}`, kept => ({
    draft: text,
    ...kept,
  }));
  const field = useRef<HTMLTextAreaElement>(null);
  /** The results that would go. The user is being asked about them. */
  const [removed, setRemoved] = useState<string>();
  const canSubmit = draft.trim() !== '' && !isBusy;
  const isChanged = draft !== text;
  const isAsking = removed !== undefined;

  useEffect(() => {
    const { current } = field;
    current?.focus();
    current?.setSelectionRange(current.value.length, current.value.length);
  }, []);

  // Only an untouched editor closes by itself: a click beside it must not cost anybody their words.
  useEffect(() => {
    if (isChanged || isAsking) return;
    if (isBusy) onEnd();
    const endFromOutside = (event: PointerEvent) => {
      if (!bubble.current?.contains(event.target as Node)) onEnd();
    };
    document.addEventListener('pointerdown', endFromOutside);
    return () => document.removeEventListener('pointerdown', endFromOutside);
  }, [isChanged, isAsking, isBusy, bubble, onEnd]);

  const send = () => {
    if (!canSubmit) return;
    host.resubmit?.(messageId, draft.trim());
    emptyDraft();
    onEnd();
  };
  const submit = () => {
    const results = canSubmit ? host.removedBy?.(messageId) : undefined;
    if (results) setRemoved(results);
    else send();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // An input method uses both keys for the word that it is at.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') {
      if (!draft.trim()) emptyDraft();
      onEnd();
    }
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    // A click on a message opens its editor as well, and Enter is a way out of it: the button sends the same words again.
    if (draft.trim() === text.trim()) onEnd();
    else submit();
  };

  return (
    <div className={styles.editor}>
      <textarea
        ref={field}
        rows={1}
        aria-label="Edit message"
        dir="auto"
        className={styles.field}
        value={draft}
        onChange={event => setKept({ draft: event.target.value })}
        onKeyDown={onKeyDown}
      />
      <IconButton
        label="Resubmit"
        size="sm"
        variant="primary"
        className={styles.submit}
        disabled={!canSubmit}
        onClick={submit}
      >
        <ArrowUp size={16} />
      </IconButton>
      {isAsking && (
        <Question
          title="Send it again from here?"
          text={`${removed}.`}
          accept="Remove and send"
          isDangerous
          onAnswer={isAccepted => {
            setRemoved(undefined);
            if (isAccepted) send();
          }}
        />
      )}
    </div>
  );
}
