import { Dialog } from '@base-ui/react/dialog';
import { type ComponentProps, useRef } from 'react';
import { classNames } from './classNames.ts';
import styles from './DialogFrame.module.css';

export interface DialogFrameProps extends Omit<ComponentProps<typeof Dialog.Popup>, 'className'> {
  open?: boolean;
  /** Called by a click beside the frame and by Escape. */
  onClose?: () => void;
  /** Gives the frame its size and its corners. */
  className: string;
}

/** What everything that opens over the whole window has in common. For a message or a question see `Modal`. */
export function DialogFrame({ open = true, onClose, className, ...others }: DialogFrameProps) {
  const around = useRef<HTMLDivElement>(null);

  const close = (_open: boolean, { reason, event }: Dialog.Root.ChangeEventDetails) => {
    // A toast lies outside the dialog as well, and dismissing it must not close both.
    if (reason === 'outside-press' && event.target !== around.current) return;
    onClose?.();
  };

  return (
    <Dialog.Root open={open} onOpenChange={close}>
      <Dialog.Portal>
        <Dialog.Backdrop className={styles.backdrop} />
        <Dialog.Viewport ref={around} className={styles.around}>
          <Dialog.Popup {...others} className={classNames(styles.frame, className)} />
        </Dialog.Viewport>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
