/*
 * Shows a project's activity page by page. `useActivity` fetches the first page once records can
 * be read, and the rest when the user asks; it keeps the entries, the cursor and the last failure
 * together. `ActivityList` chooses from these between rows, loading text, empty state, error and
 * button, and `ActivityRow` words a single entry.
 */
import {
  type ActivityEntry,
  canReadRecordsAtom,
  getWebClient,
  listProjectActivity,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { History } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Navigate, useParams } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { ListRow, RowList } from '../../kit/ListRow.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { TIME } from '../../kit/times.ts';
import { useGoBack } from '../../parts/page/useGoBack.ts';
import { routePaths } from '../../routePaths.ts';
import styles from './ActivityPage.module.css';
import { describeActivity, formatTimeAgo, planOfActivity } from './activityWords.ts';

/** What an organisation has done in a project that its members share. */
export function ActivityPage() {
  const { projectId = '' } = useParams();
  const chat = routePaths.projectAssistant(projectId);
  const goBack = useGoBack(chat);
  // Without a web service there is no organisation.
  if (!getWebClient()) return <Navigate to={chat} replace />;
  // The key gives each project a list of its own. Without it, entries and cursor of the previous
  // project would stay, and the first page of the new one would not be fetched, since the effect
  // below does not depend on the project.
  return (
    <PageColumn>
      <PageHeader
        title="Activity"
        subtitle="Everything your organization has done in this project, newest first."
        divider={false}
        onBack={goBack}
      />
      <ActivityList key={projectId} projectId={projectId} />
    </PageColumn>
  );
}

function ActivityList({ projectId }: { projectId: string }) {
  // A failed page leaves the rows in place and puts a notice above them, whose retry takes over
  // from the "Load more" button. The empty state needs a finished load without failure, so it
  // cannot flash up before the first answer.
  const { entries, isLoading, failure, hasMore, load } = useActivity(projectId);
  return (
    <>
      {failure && (
        <Notice tone="danger" data-testid="activity-error" onRetry={load}>
          Could not load activity. {failure}
        </Notice>
      )}
      {entries.length > 0 && (
        <RowList ariaLabel="Activity">
          {entries.map(entry => (
            <ActivityRow key={entry.id} entry={entry} projectId={projectId} />
          ))}
        </RowList>
      )}
      {entries.length === 0 && isLoading && <p data-testid="activity-loading">Loading activity…</p>}
      {entries.length === 0 && !isLoading && !failure && (
        <EmptyState icon={<History size={28} />} title="No activity recorded yet.">
          Plan edits and runs appear here once this project is shared with your organization.
        </EmptyState>
      )}
      {entries.length > 0 && hasMore && !failure && (
        <Button className={styles.more} data-testid="activity-load-more" loading={isLoading} onClick={load}>
          {isLoading ? 'Loading…' : 'Load more'}
        </Button>
      )}
    </>
  );
}

function ActivityRow({ entry, projectId }: { entry: ActivityEntry; projectId: string }) {
  // Undefined when the entry has no plan to open, and then the row is given no address.
  const planId = planOfActivity(entry);
  return (
    <ListRow
      testId="activity-row"
      title={describeActivity(entry)}
      to={planId && routePaths.testPlan(projectId, planId)}
      facts={[
        <time key="time" title={TIME.format(entry.createdAt)}>
          {formatTimeAgo(entry.createdAt)}
        </time>,
      ]}
    />
  );
}

/** A page at a time. What is there stays, whatever becomes of the next page. */
function useActivity(projectId: string) {
  const canRead = useAtomValue(canReadRecordsAtom);
  const [entries, setEntries] = useState<ActivityEntry[]>([]);
  /** Null when there are no more; none before the first page. */
  const [cursor, setCursor] = useState<string | null>();
  // True from the start, so the loading text also stands while records cannot be read yet.
  const [isLoading, setLoading] = useState(true);
  const [failure, setFailure] = useState<string>();

  // Serves the first page, the following ones and the retry alike. The cursor moves only after a
  // success, so a retry asks for the same page again.
  const load = async () => {
    setLoading(true);
    setFailure(undefined);
    try {
      // Entries are merged by id: after c, b a page with b, a gives c, b, a. The repeated b keeps
      // its first place but takes its newer content.
      const { items = [], nextCursor } = await listProjectActivity(projectId, cursor ?? undefined);
      // Whatever happens between two pages moves entries from the first one to the second.
      setEntries(listed => [...new Map([...listed, ...items].map(entry => [entry.id, entry])).values()]);
      setCursor(nextCursor ?? null);
    } catch (error) {
      setFailure(error instanceof Error ? error.message : String(error));
    } finally {
      setLoading(false);
    }
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first page, as soon as it can be read.
  useEffect(() => {
    if (canRead) void load();
  }, [canRead]);
  return { entries, isLoading, failure, hasMore: Boolean(cursor), load };
}
