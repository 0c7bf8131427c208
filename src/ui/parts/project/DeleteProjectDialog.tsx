import { appStore, deleteProjectAction } from '@zorvanta/platform';
import type { ProjectRecord } from '@zorvanta/shared-types';
import { DeletionDialog } from './DeletionDialog.tsx';

interface DeleteProjectDialogProps {
  project: Pick<ProjectRecord, 'id' | 'name'>;
  onClose: () => void;
  onDeleted?: () => void;
}

export function DeleteProjectDialog({ project: { id, name }, onClose, onDeleted }: DeleteProjectDialogProps) {
  const remove = async () => {
    await appStore.set(deleteProjectAction, id);
    onDeleted?.();
  };
  return (
    <DeletionDialog title="Delete project" onAccept={remove} onClose={onClose}>
      {`Delete "${name}"? This cannot be undone.`}
    </DeletionDialog>
  );
}
