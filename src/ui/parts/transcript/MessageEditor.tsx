import { ArrowUp } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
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
  const [draft, setDraft] = useState(text);
  const field = useRef<HTMLTextAreaElement>(null);
  const canSubmit = draft.trim() !== '' && !isBusy;
  const isChanged = draft !== text;

  useEffect(() => {
    const { current } = field;
    current?.focus();
    current?.setSelectionRange(current.value.length, current.value.length);
  }, []);

  // Only an untouched editor closes by itself: a click beside it must not cost anybody their words.
  useEffect(() => {
    if (isChanged) return;
    if (isBusy) onEnd();
    const endFromOutside = (event: PointerEvent) => {
      if (!bubble.current?.contains(event.target as Node)) onEnd();
    };
    document.addEventListener('pointerdown', endFromOutside);
    return () => document.removeEventListener('pointerdown', endFromOutside);
  }, [isChanged, isBusy, bubble, onEnd]);

  const submit = () => {
    if (!canSubmit) return;
    host.resubmit?.(messageId, draft.trim());
    onEnd();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // An input method uses both keys for the word that it is at.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') onEnd();
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    submit();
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
        onChange={event => setDraft(event.target.value)}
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
    </div>
  );
}
