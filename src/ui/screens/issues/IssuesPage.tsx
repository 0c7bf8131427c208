/*
 * Lists the project's issues with a search over their titles, and links to the resolved ones. Both
 * lists are read from shared atoms, while IssuesFrame starts the loading and chooses between list,
 * loading text, failure and empty state. The search text and the issue about to be deleted are
 * held above the rows, so one dialog serves the whole list.
 */
import { issuesAtom, type ListedIssue, resolvedIssuesAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { Bug, Trash2 } from 'lucide-react';
import { memo, useDeferredValue, useState } from 'react';
import { Link, useParams } from 'react-router';
import { IconButton } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { Input } from '../../kit/Input.tsx';
import { ListRow, RowList } from '../../kit/ListRow.tsx';
import { DATE } from '../../kit/times.ts';
import { DeleteIssue } from '../../parts/issue/DeleteIssue.tsx';
import { SeverityDot } from '../../parts/issue/SeverityDot.tsx';
import { routePaths } from '../../routePaths.ts';
import { IssueCategoryChip } from './IssueCategoryChip.tsx';
import { IssuesFrame } from './IssuesFrame.tsx';
import styles from './issues.module.css';
import { asWords } from './issueWords.ts';

/** What the user has confirmed. */
export function IssuesPage() {
  const { projectId = '' } = useParams();
  // The atom keeps its lists by project id, and a project without one gets an empty list. The
  // frame then receives false instead of a list, which is how it knows to show the loading text or
  // the empty state.
  const issues = useAtomValue(issuesAtom)[projectId] ?? [];
  // Zero for a missing list as well as for an empty one; the link then bears no number.
  const resolvedCount = useAtomValue(resolvedIssuesAtom)[projectId]?.length ?? 0;
  return (
    <IssuesFrame
      projectId={projectId}
      title="Issues"
      loadingText="Loading issues…"
      parentPath={routePaths.projectAssistant(projectId)}
      empty={
        <EmptyState icon={<Bug size={28} />} title="No confirmed issues">
          Issues will appear here when the agent detects problems and you confirm them.
        </EmptyState>
      }
      end={
        <Link to={routePaths.resolvedIssues(projectId)} className={styles.more}>
          → View resolved issues{resolvedCount > 0 && ` (${resolvedCount})`}
        </Link>
      }
    >
      {issues.length > 0 && <SearchableIssues issues={issues} />}
    </IssuesFrame>
  );
}

function SearchableIssues({ issues }: { issues: readonly ListedIssue[] }) {
  const [search, setSearch] = useState('');
  // Holds the issue rather than a flag, because the dialog must know which one it is about;
  // undefined means closed.
  const [toDelete, setToDelete] = useState<ListedIssue>();
  // Typing goes before the list.
  const wanted = useDeferredValue(search.trim().toLowerCase());
  // Matches anywhere in the title, whatever the case: " LOGIN " becomes "login" and finds "Login
  // fails". An empty search is contained in every title and so keeps the whole list.
  const found = issues.filter(({ title }) => title.toLowerCase().includes(wanted));
  return (
    <>
      <div className={styles.search}>
        <Input
          type="search"
          aria-label="Search issues"
          placeholder="Search issues..."
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
        <span role="status">{wanted && `${found.length} of ${issues.length}`}</span>
      </div>
      {found.length === 0 && <p className={styles.none}>No issues match your search.</p>}
      <RowList ariaLabel="Issues">
        {found.map(issue => (
          <IssueRow key={issue.id} issue={issue} onDelete={setToDelete} />
        ))}
      </RowList>
      {toDelete && <DeleteIssue issue={toDelete} onClose={() => setToDelete(undefined)} />}
    </>
  );
}

interface IssueRowProps {
  issue: ListedIssue;
  onDelete: (issue: ListedIssue) => void;
}

/**
 * While the user types, a row whose issue is still the same object is not drawn again. That works
 * because onDelete is a state setter, which keeps its identity; an inline function here would undo
 * it.
 */
const IssueRow = memo(function IssueRow({ issue, onDelete }: IssueRowProps) {
  const { id, projectId, title, severity, category, detectedAt } = issue;
  return (
    <ListRow
      mark={<SeverityDot severity={severity} />}
      title={title}
      to={routePaths.issue(projectId, id)}
      facts={[
        asWords(severity),
        <IssueCategoryChip key="category" category={category} />,
        DATE.format(detectedAt),
      ]}
      tools={
        <IconButton label="Delete issue" size="sm" data-testid="issue-delete" onClick={() => onDelete(issue)}>
          <Trash2 size={16} />
        </IconButton>
      }
    />
  );
});
