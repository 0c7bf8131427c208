import { deleteProjectAction, hostFailureText } from '@zorvanta/platform';
import type { ProjectRecord } from '@zorvanta/shared-types';
import { useSetAtom } from 'jotai';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Modal, ModalActions } from '../../kit/Modal.tsx';
import { Notice } from '../../kit/Notice.tsx';

interface DeleteProjectDialogProps {
  project: Pick<ProjectRecord, 'id' | 'name'>;
  onClose: () => void;
  onDeleted?: () => void;
}

export function DeleteProjectDialog({ project, onClose, onDeleted }: DeleteProjectDialogProps) {
  const deleteProject = useSetAtom(deleteProjectAction);
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();

  const confirm = async () => {
    setBusy(true);
    setFailure(undefined);
    try {
      await deleteProject(project.id);
      onDeleted?.();
    } catch (error) {
      setFailure(hostFailureText(error));
      setBusy(false);
    }
  };

  return (
    <Modal open onClose={isBusy ? undefined : onClose} title="Delete project">
      <p>{`Delete "${project.name}"? This cannot be undone.`}</p>
      {failure && <Notice tone="danger">{failure}</Notice>}
      <ModalActions>
        <Button disabled={isBusy} onClick={onClose}>
          Cancel
        </Button>
        <Button variant="danger" loading={isBusy} onClick={confirm}>
          Delete
        </Button>
      </ModalActions>
    </Modal>
  );
}
