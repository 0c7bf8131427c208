/*
 * Asks before a project is deleted and stays open with the reason if that fails, so the user can
 * try again or cancel. A new attempt first removes the old message.
 */
import { deleteProjectAction } from '@zorvanta/platform';
import type { ProjectRecord } from '@zorvanta/shared-types';
import { useSetAtom } from 'jotai';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Modal, ModalActions } from '../../kit/Modal.tsx';
import { Notice } from '../../kit/Notice.tsx';

interface DeleteProjectDialogProps {
  project: ProjectRecord;
  onClose: () => void;
}

export function DeleteProjectDialog({ project, onClose }: DeleteProjectDialogProps) {
  const deleteProject = useSetAtom(deleteProjectAction);
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();

  const confirm = async () => {
    setBusy(true);
    setFailure(undefined);
    try {
      await deleteProject(project.id);
    } catch (error) {
      setFailure(error instanceof Error ? error.message : String(error));
      // Reset after a failure only. On success the button stays busy and `onClose` is not called,
      // so the dialog remains until its owner stops rendering it.
      setBusy(false);
    }
  };

  return (
    <Modal open onClose={onClose} title="Delete project">
      <p>{`Delete "${project.name}"? This cannot be undone.`}</p>
      {failure && <Notice tone="danger">{failure}</Notice>}
      <ModalActions>
        <Button onClick={onClose}>Cancel</Button>
        <Button variant="danger" loading={isBusy} onClick={confirm}>
          Delete
        </Button>
      </ModalActions>
    </Modal>
  );
}
