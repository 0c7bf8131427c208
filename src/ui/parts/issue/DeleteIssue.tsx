/*
 * Asks before an issue is deleted. Accepting awaits the delete in the shared store and only then
 * calls onDeleted, so a delete that rejects skips that call and passes its error to the dialog.
 */
import { appStore, deleteIssueAtom } from '@zorvanta/platform';
import type { IssueRecord } from '@zorvanta/shared-types';
import { DeletionDialog } from '../page/DeletionDialog.tsx';

interface DeleteIssueProps {
  issue: Pick<IssueRecord, 'id' | 'projectId' | 'title'>;
  onClose: () => void;
  onDeleted?: () => void;
}

export function DeleteIssue({ issue, onClose, onDeleted }: DeleteIssueProps) {
  const { id: issueId, projectId, title } = issue;
  const remove = async () => {
    await appStore.set(deleteIssueAtom, { projectId, issueId });
    onDeleted?.();
  };
  return (
    <DeletionDialog title="Delete issue" onAccept={remove} onClose={onClose}>
      {`Delete issue "${title}"?`}
    </DeletionDialog>
  );
}
