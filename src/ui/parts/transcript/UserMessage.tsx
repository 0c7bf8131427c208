import { withoutRetestMark } from '@zorvanta/platform';
import { File, Pencil } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { CollapsibleUserMessage } from './CollapsibleUserMessage.tsx';
import { MessageEditor } from './MessageEditor.tsx';
import { type BlockProps, useTranscript } from './transcriptContext.ts';
import styles from './UserMessage.module.css';

export function UserMessage({ block, place }: BlockProps<'request'>) {
  const { host, isBusy, opened, toggle, editedId, edit: setEdited } = useTranscript();
  const bubble = useRef<HTMLDivElement>(null);
  const editButton = useRef<HTMLButtonElement>(null);
  // The editor must not make the bubble jump to another width.
  const [width, setWidth] = useState<number>();
  const { id, text = '', attachments = [] } = block.message;
  const isEditing = editedId === id;
  const canEdit = host.resubmit !== undefined && !isBusy && editedId === undefined;

  // The keyboard goes on where it was before the editor took its place.
  useEffect(() => {
    if (!isEditing) return;
    return () => {
      if (document.activeElement === document.body) editButton.current?.focus();
    };
  }, [isEditing]);

  const edit = () => {
    setWidth(bubble.current?.offsetWidth);
    setEdited(id);
  };
  const endEdit = useCallback(() => setEdited(undefined), [setEdited]);
  // Whoever marks some words wants to copy them.
  const editUnlessSelecting = () => {
    if (window.getSelection()?.isCollapsed !== false) edit();
  };

  return (
    <div className={styles.message}>
      <div className={styles.line}>
        {canEdit && (
          <IconButton ref={editButton} label="Edit message" size="sm" className={styles.edit} onClick={edit}>
            <Pencil size={14} />
          </IconButton>
        )}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: a short cut for the button beside it. */}
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: the button beside it serves the keyboard. */}
        <div
          ref={bubble}
          className={classNames(styles.bubble, canEdit && styles.editable)}
          style={isEditing ? { minWidth: width } : undefined}
          onClick={canEdit ? editUnlessSelecting : undefined}
        >
          {isEditing && <MessageEditor messageId={id} text={text} bubble={bubble} onEnd={endEdit} />}
          {!isEditing && text && (
            <CollapsibleUserMessage
              text={withoutRetestMark(text)}
              isExpanded={opened.has(place)}
              onToggle={() => toggle(place)}
            />
          )}
        </div>
      </div>
      {attachments.length > 0 && (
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
