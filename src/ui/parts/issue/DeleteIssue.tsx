import { appStore, deleteIssueAtom, showToast } from '@zorvanta/platform';
import type { IssueRecord } from '@zorvanta/shared-types';
import { QuestionDialog } from '../../kit/QuestionDialog.tsx';

interface DeleteIssueProps {
  issue: Pick<IssueRecord, 'id' | 'projectId' | 'title'>;
  onClose: () => void;
  onDeleted?: () => void;
}

/** Asks, and deletes the issue. To be drawn while the question is open. */
export function DeleteIssue({ issue, onClose, onDeleted }: DeleteIssueProps) {
  const { id: issueId, projectId, title } = issue;
  const remove = async () => {
    try {
      await appStore.set(deleteIssueAtom, { projectId, issueId });
    } catch {
      return showToast(appStore, `Couldn't delete "${title}". Please try again.`, { kind: 'error' });
    }
    onDeleted?.();
  };
  return (
    <QuestionDialog
      title="Delete issue"
      text={`Delete issue "${title}"?`}
      accept="Delete"
      isDangerous
      onAnswer={accepted => {
        onClose();
        if (accepted) void remove();
      }}
    />
  );
}
