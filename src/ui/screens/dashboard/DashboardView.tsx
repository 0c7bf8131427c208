/*
 * Decides between loading, failure, no runs and the full dashboard, and works out the plan
 * histories that the parts below draw. Runs become points once, and these feed two sets of
 * histories: one for the chosen days, and one without a limit of days, joined by older runs, for
 * the verdict on broken plans. The chosen days are state of DashboardView, since both the choice
 * in the header and the histories use them.
 */
import { isRunLost } from '@zorvanta/platform';
import type { TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { ChartNoAxesColumn } from 'lucide-react';
import { useMemo, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { Skeleton } from '../../kit/Skeleton.tsx';
import { RefreshFailure } from '../../parts/run/RefreshFailure.tsx';
import { runPoints } from '../../parts/run/runHistory.ts';
import { BrokenPlans } from './BrokenPlans.tsx';
import { Choice } from './Choice.tsx';
import { DayRuns } from './DayRuns.tsx';
import styles from './dashboard.module.css';
import { type DeletedTitles, planHistories } from './dashboardModel.ts';
import type { DashboardPaths } from './dashboardPaths.ts';
import { PlanHistories } from './PlanHistories.tsx';

interface DashboardViewProps {
  projectId: string;
  /** Of the project, if it has one. */
  appUrl?: string;
  /** Absent until they are known, as the runs are. Nobody can tell without them what is broken. */
  plans?: readonly TestPlanRecord[];
  deletedTitles?: DeletedTitles;
  /** Newest first. */
  runs?: readonly TestPlanV2Run[];
  /** Those of plans whose last verdict is older than all `runs`; absent until they are known. */
  olderRuns?: readonly TestPlanV2Run[];
  /** Of the newest look at them. Days are counted back from here. */
  now: number;
  /** There are older runs, and some of them may belong to the days that are shown. */
  isTruncated?: boolean;
  /** Why runs or plans could not be read. Those that are known stay. */
  failure?: string;
  paths: DashboardPaths;
  onRetry?: () => void;
  onBack?: () => void;
  onNewChat?: () => void;
}

/**
 * For 7 this gives the label "7d" and the hint "The last 7 days". The initial choice has to be one
 * of these values, or no button would be pressed.
 */
const WINDOWS = [3, 7, 14].map(days => ({ value: days, label: `${days}d`, hint: `The last ${days} days` }));

export function DashboardView(props: DashboardViewProps) {
  const { plans, runs, failure, onRetry, onBack } = props;
  const [days, setDays] = useState(7);
  // Set only when runs and plans are both there, and an empty list counts as there. So an empty
  // list of runs leads to NoRuns, while a missing one leads to Loading, or to the failure alone.
  const known = runs && plans && { runs, plans };
  const hasRuns = known !== undefined && known.runs.length > 0;
  // A failure doesn't hide what is known: its message stands above the histories. Loading gives
  // way to it, so the two are not shown together.
  return (
    <PageColumn className={styles.page}>
      <PageHeader title="Dashboard" divider={false} onBack={onBack}>
        {hasRuns && <Choice ariaLabel="Days" options={WINDOWS} value={days} onChange={setDays} />}
      </PageHeader>
      {failure && <RefreshFailure failure={failure} hasData={!!known} what="dashboard" onRetry={onRetry} />}
      {!known && !failure && <Loading />}
      {known && !hasRuns && <NoRuns hasPlans={known.plans.length > 0} onNewChat={props.onNewChat} />}
      {known && hasRuns && <Histories {...props} {...known} days={days} />}
    </PageColumn>
  );
}

/**
 * Makes runs and plans required, so Histories needs no checks for them. Spreading known after the
 * props is what satisfies this.
 */
type HistoriesProps = DashboardViewProps &
  Required<Pick<DashboardViewProps, 'runs' | 'plans'>> & { days: number };

function Histories(props: HistoriesProps) {
  const { projectId, appUrl, runs, olderRuns, plans, deletedTitles, now, days, paths, isTruncated } = props;
  const points = useMemo(() => runPoints(runs, isRunLost), [runs]);
  const histories = useMemo(
    () => planHistories(points, plans, now, days, { deleted: deletedTitles }),
    [points, plans, now, days, deletedTitles],
  );
  // Undefined until the older runs are known, which keeps BrokenPlans away instead of letting it
  // judge by the newest runs alone.
  const ever = useMemo(() => {
    if (!olderRuns) return undefined;
    // Keeps a run that is in both lists from entering twice: with runs a and b and older runs b
    // and c, only c is added.
    const known = new Set(runs.map(({ id }) => id));
    const older = runPoints(
      olderRuns.filter(({ id }) => !known.has(id)),
      isRunLost,
    );
    // Infinity lifts the limit of days, so a plan that last ran months ago can still count with
    // its verdict.
    return planHistories([...points, ...older], plans, now, Infinity, { appUrl });
  }, [runs, points, olderRuns, plans, now, appUrl]);
  // The key mounts DayRuns anew when the number of days changes, so any state inside it starts
  // over.
  return (
    <>
      {ever && <BrokenPlans histories={ever} plans={plans} now={now} paths={paths} />}
      <DayRuns
        key={days}
        points={points}
        plans={plans}
        deletedTitles={deletedTitles}
        now={now}
        days={days}
        paths={paths}
      />
      {isTruncated && (
        <Notice className={styles.truncated}>
          Showing the newest {runs.length} runs — older runs in this window may be missing.
        </Notice>
      )}
      <PlanHistories projectId={projectId} plans={plans} histories={histories} paths={paths} />
    </>
  );
}

function Loading() {
  return (
    <div aria-busy className={styles.loading}>
      <span className="visually-hidden">Loading…</span>
      <Skeleton width="40%" height={32} />
      <Skeleton height={180} />
      <Skeleton height={120} />
    </div>
  );
}

/**
 * The button is the same either way. Whether there are saved plans picks the text, and without
 * them a footnote tells where plans come from.
 */
function NoRuns({ hasPlans, onNewChat }: { hasPlans: boolean; onNewChat?: () => void }) {
  return (
    <EmptyState
      icon={<ChartNoAxesColumn size={28} />}
      title="No test runs yet"
      action={
        <>
          <Button variant="primary" onClick={onNewChat}>
            Start new chat
          </Button>
          {!hasPlans && (
            <p className={styles.footnote}>Test plans are saved from chats — no setup or scripts needed.</p>
          )}
        </>
      }
    >
      {hasPlans
        ? 'Your saved test plans haven’t run yet. Run one from its page, or start a chat to test something new.'
        : 'Ask the agent to test your app in a chat, then save the test plans it proposes. Every run of a saved plan shows up here.'}
    </EmptyState>
  );
}
