import { Dialog } from '@base-ui/react/dialog';
import { X } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { IconButton } from './Button.tsx';
import { classNames } from './classNames.ts';
import { DialogFrame } from './DialogFrame.tsx';
import styles from './Modal.module.css';

export interface ModalProps {
  open: boolean;
  /** Called by a click beside the panel, by Escape and by the close button. Without it only the content can close. */
  onClose?: () => void;
  title?: ReactNode;
  /** Names a dialog that has no title. */
  ariaLabel?: string;
  /** Text and the dialog's own buttons; `ModalActions` lays those out. */
  children: ReactNode;
  /** Largest width of the panel in pixels. */
  maxWidth?: number;
  /** Adds a close button; needs `onClose`. */
  showClose?: boolean;
  testId?: string;
}

/** Holds no state: the caller owns `open` and changes it in `onClose`. */
export function Modal({
  open,
  onClose,
  title,
  ariaLabel,
  children,
  maxWidth = 400,
  showClose = false,
  testId,
}: ModalProps) {
  const content = useRef<HTMLDivElement>(null);
  const hasCloseButton = showClose && onClose !== undefined;

  /** The first control; in a long text that would scroll past the beginning, so there it is the panel. */
  const firstFocus = () => {
    const { scrollHeight, clientHeight, parentElement } = content.current as HTMLDivElement;
    return scrollHeight > clientHeight ? parentElement : true;
  };

  return (
    <DialogFrame
      open={open}
      onClose={onClose}
      className={styles.panel}
      style={{ maxWidth }}
      aria-label={ariaLabel}
      data-testid={testId}
      initialFocus={firstFocus}
    >
      {(title || hasCloseButton) && (
        <Dialog.Title className={classNames(styles.title, hasCloseButton && styles.besideClose)}>
          {title}
        </Dialog.Title>
      )}
      <div ref={content} className={styles.content}>
        {children}
      </div>
      {/* Last, so that the keyboard begins at the content. */}
      {hasCloseButton && (
        <IconButton label="Close" size="sm" className={styles.close} onClick={onClose}>
          <X size={16} />
        </IconButton>
      )}
    </DialogFrame>
  );
}

/** The row of buttons at the end of a dialog; the one that goes on stands last. */
export function ModalActions({ children }: { children: ReactNode }) {
  return <div className={styles.actions}>{children}</div>;
}
