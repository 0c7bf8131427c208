/*
 * Lists the project's resolved issues, each with a button that makes it confirmed again. The list
 * comes from a shared atom, while IssuesFrame starts the loading and covers the loading, failed
 * and empty cases. Re-opening does not take the row away itself: the row goes when the atom's list
 * no longer holds the issue.
 */
import { type ListedIssue, resolvedIssuesAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { CircleCheck } from 'lucide-react';
import { useState } from 'react';
import { useParams } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { ListRow, RowList } from '../../kit/ListRow.tsx';
import { DATE } from '../../kit/times.ts';
import { routePaths } from '../../routePaths.ts';
import { decideIssue } from './decideIssue.ts';
import { IssuesFrame } from './IssuesFrame.tsx';
import styles from './issues.module.css';

export function ResolvedIssuesPage() {
  const { projectId = '' } = useParams();
  const issues = useAtomValue(resolvedIssuesAtom)[projectId] ?? [];
  return (
    <IssuesFrame
      projectId={projectId}
      title="Resolved Issues"
      subtitle="Issues that have been marked as resolved"
      loadingText="Loading resolved issues…"
      parentPath={routePaths.issues(projectId)}
      empty={
        <EmptyState icon={<CircleCheck size={28} />} title="No resolved issues">
          Resolved issues will appear here.
        </EmptyState>
      }
    >
      {issues.length > 0 && (
        <RowList ariaLabel="Resolved issues">
          {issues.map(issue => (
            <ResolvedIssue key={issue.id} issue={issue} />
          ))}
        </RowList>
      )}
    </IssuesFrame>
  );
}

function ResolvedIssue({ issue }: { issue: ListedIssue }) {
  // A missing resolvedAt makes the row read "Resolved Unknown".
  const { id, projectId, title, resolvedAt } = issue;
  // Kept in each row, so re-opening one does not make the others look busy.
  const [isBusy, setBusy] = useState(false);
  const reopen = async () => {
    setBusy(true);
    // Only a failure frees the button. After a success it stays busy until the row goes, instead
    // of looking ready again in between.
    if (!(await decideIssue(issue, 'confirmed'))) setBusy(false);
  };
  return (
    <ListRow
      mark={<CircleCheck size={16} className={styles.resolved} />}
      title={title}
      to={routePaths.issue(projectId, id)}
      facts={[`Resolved ${resolvedAt ? DATE.format(resolvedAt) : 'Unknown'}`]}
      showTools
      tools={
        <Button size="sm" loading={isBusy} onClick={reopen}>
          Re-open
        </Button>
      }
    />
  );
}
