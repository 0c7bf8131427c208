import type { ChatMessage } from '@zorvanta/shared-types';
import { File, Pencil } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { CollapsibleUserMessage } from './CollapsibleUserMessage.tsx';
import { MessageEditor } from './MessageEditor.tsx';
import { useTranscript } from './transcriptContext.ts';
import styles from './UserMessage.module.css';

export interface UserMessageProps {
  message: ChatMessage;
  isEditing: boolean;
  /** Absent while messages cannot be edited. */
  onEdit?: () => void;
  onEndEdit: () => void;
}

export function UserMessage({ message, isEditing, onEdit, onEndEdit }: UserMessageProps) {
  const transcript = useTranscript();
  const bubble = useRef<HTMLDivElement>(null);
  const editButton = useRef<HTMLButtonElement>(null);
  // The editor must not make the bubble jump to another width.
  const [width, setWidth] = useState<number>();
  const { id, text = '', attachments = [] } = message;

  // The keyboard goes on where it was before the editor took its place.
  useEffect(() => {
    if (!isEditing) return;
    return () => {
      if (document.activeElement === document.body) editButton.current?.focus();
    };
  }, [isEditing]);

  const edit = () => {
    setWidth(bubble.current?.offsetWidth);
    onEdit?.();
  };
  // Whoever marks some words wants to copy them.
  const editUnlessSelecting = () => {
    if (window.getSelection()?.isCollapsed !== false) edit();
  };

  return (
    <div className={styles.message}>
      <div className={styles.line}>
        {onEdit && !isEditing && (
          <IconButton ref={editButton} label="Edit message" size="sm" className={styles.edit} onClick={edit}>
            <Pencil size={14} />
          </IconButton>
        )}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: a short cut for the button beside it. */}
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: the button beside it serves the keyboard. */}
        <div
          ref={bubble}
          className={classNames(styles.bubble, onEdit && !isEditing && styles.editable)}
          style={isEditing ? { minWidth: width } : undefined}
          onClick={onEdit && !isEditing ? editUnlessSelecting : undefined}
        >
          {isEditing && <MessageEditor messageId={id} text={text} bubble={bubble} onEnd={onEndEdit} />}
          {!isEditing && text && (
            <CollapsibleUserMessage
              text={text}
              isExpanded={transcript.expandedUserMessages.has(id)}
              onToggle={() => transcript.onToggleUserMessage(id)}
              collapseHeight={transcript.userMessageCollapseHeight}
            />
          )}
        </div>
      </div>
      {!isEditing && attachments.length > 0 && (
        <ul className={styles.attachments} aria-label="Attached files">
          {attachments.map(attachment => (
            <li key={attachment.id} className={styles.attachment}>
              <File size={14} />
              <span className={styles.fileName} title={attachment.originalName}>
                {attachment.originalName}
              </span>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
