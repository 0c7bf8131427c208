/*
 * Shows the gravest confirmed issues of a project, with links to the full list and to the resolved
 * ones. A reading fills the shared store, and the section draws what the store holds, so issues
 * saved or deleted elsewhere appear here too. A missing list means that it was not read yet and an
 * empty one that there are no issues, and the two are shown differently. Deleting opens a dialog
 * that is loaded only when needed.
 */
import {
  appStore,
  issuesAtom,
  type ListedIssue,
  loadIssuesAction,
  resolvedIssuesAtom,
} from '@zorvanta/platform';
import { severityRank } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { Trash2 } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { Link, useLocation, useNavigate } from 'react-router';
import { rowText } from '../kit/rowText.ts';
import { SeverityDot } from '../parts/issue/SeverityDot.tsx';
import { useReading } from '../parts/page/useReading.ts';
import { routePaths } from '../routePaths.ts';
import styles from './Sidebar.module.css';
import { UnreadList } from './UnreadList.tsx';

// Most visits delete nothing.
const DeleteIssue = lazy(() =>
  import('../parts/issue/DeleteIssue.tsx').then(module => ({ default: module.DeleteIssue })),
);

/** So many are found at a glance; the page of issues shows and searches all. */
const MAX_SHOWN = 5;

/**
 * Stands outside the component so that it is the same function on each render.
 */
const readIssues = (projectId: string) => appStore.set(loadIssuesAction, projectId);

/** What the user has confirmed, also by a card in one of the chats. */
export function SidebarIssuesSection({ projectId }: { projectId: string }) {
  // Says how the reading goes. It is used only while there is no list at all.
  const reading = useReading(projectId, readIssues);
  // The list of the last time stays, whatever fails.
  const listed = useAtomValue(issuesAtom)[projectId];
  // Sorted into a new array, as the one in the store must not be changed. The higher rank comes
  // first, and issues of equal severity keep their order. With 7 issues the heading says 7, five
  // rows are drawn, and a link offers to view all 7.
  const issues = (listed ?? []).toSorted((a, b) => severityRank(b.severity) - severityRank(a.severity));
  const resolvedCount = useAtomValue(resolvedIssuesAtom)[projectId]?.length ?? 0;
  // The issue that the dialog asks about; undefined while it is closed.
  const [toDelete, setToDelete] = useState<ListedIssue>();
  const { pathname } = useLocation();
  const navigate = useNavigate();
  const listPath = routePaths.issues(projectId);
  // Used for the link, for marking the open row and after deleting, so that all three compare the
  // same address.
  const issuePath = (issue: ListedIssue) => routePaths.issue(projectId, issue.id);

  return (
    <section className={styles.section} aria-labelledby="sidebar-issues">
      <div className={styles.sectionHead}>
        <h2 className={styles.heading}>
          <Link to={listPath} id="sidebar-issues" data-testid="sidebar-issues">
            Issues {issues.length > 0 && <span className={styles.count}>{issues.length}</span>}
          </Link>
        </h2>
      </div>
      {!listed && <UnreadList {...reading} />}
      {listed?.length === 0 && <p className={styles.none}>No confirmed issues.</p>}
      {issues.length > 0 && (
        <ul className={styles.rows}>
          {issues.slice(0, MAX_SHOWN).map(issue => (
            <li key={issue.id} className={styles.row}>
              <Link
                to={issuePath(issue)}
                title={issue.title}
                className={styles.rowTitle}
                aria-current={pathname === issuePath(issue) ? 'page' : undefined}
              >
                <SeverityDot severity={issue.severity} /> {rowText(issue.title)}
              </Link>
              <button
                type="button"
                title="Delete issue"
                className={styles.rowAction}
                data-testid="sidebar-issue-delete"
                onClick={() => setToDelete(issue)}
              >
                <Trash2 size={14} />
              </button>
            </li>
          ))}
        </ul>
      )}
      {issues.length > MAX_SHOWN && (
        <Link to={listPath} className={styles.more}>
          View all {issues.length}…
        </Link>
      )}
      {resolvedCount > 0 && (
        <Link to={routePaths.resolvedIssues(projectId)} className={styles.more}>
          → View Resolved ({resolvedCount})
        </Link>
      )}
      {toDelete && (
        <Suspense>
          <DeleteIssue
            issue={toDelete}
            onClose={() => setToDelete(undefined)}
            onDeleted={() => {
              // The page of a deleted issue has nothing left to show. Replacing the entry keeps
              // the Back button from leading to it again. From any other page the user is not
              // moved.
              if (pathname === issuePath(toDelete)) navigate(listPath, { replace: true });
            }}
          />
        </Suspense>
      )}
    </section>
  );
}
