import type { AttachmentMeta } from '@zorvanta/shared-types';
import { ArrowUp, Square } from 'lucide-react';
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { Notice } from '../../kit/Notice.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { AttachButton } from './AttachButton.tsx';
import { AttachmentChips } from './AttachmentChips.tsx';
import styles from './ChatInput.module.css';
import { ContextUsage, type ContextUsageProps } from './ContextUsage.tsx';
import { useDraftFiles, withOwnName } from './draftFiles.ts';
import { FileTaggedText } from './FileTagChip.tsx';
import type { TaggableFile } from './fileTags.ts';
import { useFileDrop } from './useFileDrop.ts';
import { useFileTagTextarea } from './useFileTagTextarea.tsx';

export interface ChatInputProps {
  /** Names the draft, whoever shows it. */
  draftId: string;
  value: string;
  onChange: (text: string) => void;
  /** Sends what stands in the draft at that moment. It may be called when another chat has taken the place of this one. */
  onSubmit: () => void;
  /** Stops the agent; resolves when it has stopped. */
  onStop: () => Promise<void>;
  placeholder?: string;
  /** The agent is working. */
  isStreaming?: boolean;
  /** Why nothing can be sent here yet. It stands in the empty text area; writing stays possible. */
  blockedReason?: string;
  /** What the user can do about it, in the send button's place. */
  blockedAction?: ReactNode;
  /** What sending does besides. It shows while there is something to send. */
  consequence?: string;
  errorMessage?: string | null;
  contextUsage?: ContextUsageProps;
  /** For callers that put the focus into the text area. */
  textAreaRef?: RefObject<HTMLTextAreaElement | null>;
  autoFocus?: boolean;
  attachments?: readonly AttachmentMeta[];
  onRemoveAttachment?: (id: string) => void;
  /** Without it files cannot be attached. False when one of them was not, and the user knows why. */
  onAttachFiles?: (files: File[]) => Promise<boolean>;
  projectFiles?: readonly TaggableFile[];
  /** Grows out of the box, above the text. */
  panel?: ReactNode;
}

/** Where the user writes to the agent. The caller owns text and attachments. */
export function ChatInput({
  draftId,
  value,
  onChange,
  onSubmit,
  onStop,
  placeholder = 'Type your message…',
  isStreaming = false,
  blockedReason,
  blockedAction,
  consequence,
  errorMessage,
  contextUsage,
  textAreaRef: callersRef,
  autoFocus = true,
  attachments = [],
  onRemoveAttachment = () => {},
  onAttachFiles,
  projectFiles,
  panel,
}: ChatInputProps) {
  const ownRef = useRef<HTMLTextAreaElement>(null);
  const textAreaRef = callersRef ?? ownRef;
  const { pendingNames, isSendWanted, attach, sendComplete } = useDraftFiles(
    draftId,
    onAttachFiles ?? (async () => false),
  );
  const fileTags = useFileTagTextarea({ value, onChange, files: projectFiles, textAreaRef });
  const consequenceId = useId();
  const isBlocked = blockedReason !== undefined;
  const canAttach = onAttachFiles !== undefined && !isBlocked;
  const canSend = !isBlocked && value.trim() !== '';
  const shownConsequence = canSend ? consequence : undefined;

  useLayoutEffect(() => {
    const textArea = textAreaRef.current;
    if (!autoFocus || !textArea) return;
    textArea.focus();
    textArea.setSelectionRange(textArea.value.length, textArea.value.length);
  }, [autoFocus, textAreaRef]);

  const isDropTarget = useFileDrop(attach, canAttach);

  const handlePaste = (event: ClipboardEvent) => {
    const { types } = event.clipboardData;
    const files = [...event.clipboardData.files];
    // Office programs add a picture of it to every piece of text they copy.
    const isText = types.includes('text/plain') && types.includes('text/html');
    if (!canAttach || files.length === 0 || isText) return;
    event.preventDefault();
    void attach(files.map(withOwnName));
  };

  const submit = () => {
    if (!canSend) return;
    fileTags.close();
    textAreaRef.current?.focus();
    sendComplete(onSubmit);
  };

  const handleKeyDown = (event: KeyboardEvent) => {
    if (fileTags.handleKeyDown(event)) return;
    // While a word is being composed, Enter only accepts it. Where nothing can be sent, it begins a line.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing || isBlocked) return;
    event.preventDefault();
    submit();
  };

  return (
    <div className={styles.composer}>
      {errorMessage && <Notice tone="danger">{errorMessage}</Notice>}
      <div className={classNames(styles.box, isDropTarget && styles.dropTarget)}>
        {panel}
        <div className={styles.writing}>
          <AttachmentChips
            attachments={attachments}
            pendingNames={pendingNames}
            onRemove={onRemoveAttachment}
          />
          <FileTaggedText text={value} files={projectFiles} />
          {/* Everything keeps its place: the second half of a double click on Send must not hit the stop button. */}
          <div className={styles.line}>
            {canAttach && <AttachButton onFiles={attach} />}
            <textarea
              ref={textAreaRef}
              className={styles.text}
              rows={1}
              aria-label="Message"
              aria-describedby={shownConsequence && consequenceId}
              {...fileTags.aria}
              placeholder={blockedReason ?? placeholder}
              value={value}
              onChange={fileTags.handleChange}
              onKeyDown={handleKeyDown}
              onPaste={handlePaste}
              onBlur={fileTags.close}
            />
            {isStreaming && (
              <StopButton
                onStop={() => {
                  // The button goes away, and the keyboard would begin at the top of the window.
                  textAreaRef.current?.focus();
                  return onStop();
                }}
              />
            )}
            {blockedAction}
            {!isBlocked && (
              <IconButton
                label={isSendWanted ? 'Sent when the files are attached' : 'Send'}
                variant="primary"
                className={styles.round}
                disabled={!canSend || isSendWanted}
                onClick={submit}
              >
                {isSendWanted ? <Spinner size={14} /> : <ArrowUp size={18} />}
              </IconButton>
            )}
          </div>
          {fileTags.menu}
          <div className={styles.notes}>
            {shownConsequence && <span id={consequenceId}>{shownConsequence}</span>}
            {contextUsage && <ContextUsage {...contextUsage} />}
          </div>
          {isDropTarget && <div className={styles.dropHint}>Drop files to attach</div>}
        </div>
      </div>
    </div>
  );
}

/** Stops and never sends, whatever stands in the text area. It goes away when the agent has stopped. */
function StopButton({ onStop }: Pick<ChatInputProps, 'onStop'>) {
  const [isStopping, setIsStopping] = useState(false);
  const stop = async () => {
    setIsStopping(true);
    try {
      await onStop();
    } finally {
      // Still here when the agent goes on working: then the user can try again.
      setIsStopping(false);
    }
  };
  return (
    <IconButton
      label={isStopping ? 'Stopping…' : 'Stop'}
      variant="default"
      className={styles.round}
      disabled={isStopping}
      onClick={stop}
    >
      {isStopping ? <Spinner size={14} /> : <Square size={14} fill="currentColor" />}
    </IconButton>
  );
}
