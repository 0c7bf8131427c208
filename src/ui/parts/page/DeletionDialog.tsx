import { hostFailureText } from '@zorvanta/platform';
import { type ReactNode, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Modal, ModalActions } from '../../kit/Modal.tsx';
import { Notice } from '../../kit/Notice.tsx';

interface DeletionDialogProps {
  title: string;
  /** What will be gone. */
  children: ReactNode;
  /** What the button says, before and meanwhile. */
  accept?: string;
  busy?: string;
  /** What it throws is shown, and can be tried again. */
  onAccept: () => Promise<void>;
  onClose: () => void;
}

/** Asks before something is deleted, and stays until it is. To be drawn only while it is open. */
export function DeletionDialog({
  title,
  children,
  accept = 'Delete',
  busy = 'Deleting...',
  onAccept,
  onClose,
}: DeletionDialogProps) {
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();

  const act = async () => {
    setBusy(true);
    setFailure(undefined);
    try {
      await onAccept();
    } catch (error) {
      console.error(`[${title}]`, error);
      setFailure(hostFailureText(error));
      setBusy(false);
      return;
    }
    onClose();
  };
  return (
    <Modal open onClose={isBusy ? undefined : onClose} title={title}>
      <p>{children}</p>
      {failure && <Notice tone="danger">{failure}</Notice>}
      <ModalActions>
        <Button disabled={isBusy} onClick={onClose}>
          Cancel
        </Button>
        <Button variant="danger" loading={isBusy} onClick={act}>
          {isBusy ? busy : accept}
        </Button>
      </ModalActions>
    </Modal>
  );
}
