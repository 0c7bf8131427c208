/*
 * Lists the runs of one plan in growing portions, sets them side by side in a strip and marks
 * where the plan broke. Plan and runs come from two hooks that load and fail independently, so the
 * runs can show before the plan is known. The points made from the runs feed both the strip and
 * breakingRuns, whose result each row looks up by run id. Raising the limit is what brings in
 * older runs.
 */
import { getWebClient, isRunLost } from '@zorvanta/platform';
import { runVerdict, type TestPlanV2Run } from '@zorvanta/shared-types';
import { ClipboardList, History } from 'lucide-react';
import { useMemo, useState } from 'react';
import { Link, useLocation, useParams } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { ListRow, RowList } from '../../kit/ListRow.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { SkeletonText } from '../../kit/Skeleton.tsx';
import { TIME } from '../../kit/times.ts';
import { useAuth } from '../../parts/account/useAuth.ts';
import { useGoBack } from '../../parts/page/useGoBack.ts';
import { usePlans } from '../../parts/plan/usePlans.ts';
import { RefreshFailure } from '../../parts/run/RefreshFailure.tsx';
import { RunMark } from '../../parts/run/RunMark.tsx';
import { useRunOutcome } from '../../parts/run/RunStatusBanner.tsx';
import { RunStrip } from '../../parts/run/RunStrip.tsx';
import { ranByTeammateBadge, runOriginBadge } from '../../parts/run/runBadges.ts';
import { breakingRuns, runPoints } from '../../parts/run/runHistory.ts';
import { whyItFailed } from '../../parts/run/runOutcome.ts';
import { formatDuration } from '../../parts/run/runTimes.ts';
import { usePlanRuns } from '../../parts/run/useRuns.ts';
import { routePaths } from '../../routePaths.ts';
import styles from './runs.module.css';

/** So many at a time: each is read from the disk with all that it has found. */
const PAGE = 100;

/** All runs of a plan, the newest first, and how they compare. */
export function RunHistoryPage() {
  const { projectId = '', planId = '' } = useParams();
  // A new plan mounts a new PlanRuns, so its limit starts at one page again.
  return <PlanRuns key={planId} projectId={projectId} planId={planId} />;
}

function PlanRuns({ projectId, planId }: { projectId: string; planId: string }) {
  const goBack = useGoBack(routePaths.testPlan(projectId, planId));
  const known = usePlans(projectId);
  // Undefined both while the plans load and when the plan is missing; known.plans tells the two
  // apart further down.
  const plan = known.plans?.find(({ id }) => id === planId);
  // A link may carry the title along, which fills the header until the plan has loaded. A page
  // opened without such a link has null as its state, hence the empty object.
  const { testPlanTitle } = (useLocation().state ?? {}) as { testPlanTitle?: string };
  const [limit, setLimit] = useState(PAGE);
  // Asks for one run more than it lists, to learn whether older ones exist. With a limit of 100,
  // an answer of 101 runs shows 100 rows and the button; an answer of exactly 100 shows no button.
  const { runs, failure, isLoading, reload } = usePlanRuns(planId, limit + 1);
  // Turned round before breakingRuns reads them, so that it and the strip work on the same order.
  // The extra run is passed in as well, so the comparison can reach one run further back than the
  // list.
  const points = useMemo(() => runPoints(runs ?? [], isRunLost).reverse(), [runs]);
  // Holds entries for the breaking runs only. For other rows the lookup gives undefined, which
  // RunRow takes as nothing to mark.
  const broke = useMemo(() => breakingRuns(points), [points]);

  // Waits for the plans to be there, or each visit would begin with "not found". If they fail to
  // load, this is skipped and the runs still show.
  if (known.plans && !plan) {
    return (
      <EmptyState
        icon={<ClipboardList size={28} />}
        title="Test plan not found"
        action={<Link to={routePaths.dashboard(projectId)}>To the dashboard</Link>}
      >
        It may have been deleted. Its runs still show on the dashboard.
      </EmptyState>
    );
  }
  const title = plan?.title ?? testPlanTitle;
  // Both failure notices use this, so one press reloads runs and plans, whichever of them failed.
  const retry = () => {
    reload();
    known.reload();
  };
  // At most one failure notice shows: that of the plans gives way to that of the runs. The latter
  // is hidden during a reload, and the skeleton shows only while there are neither runs nor a
  // failure.
  return (
    <PageColumn>
      <PageHeader
        className={styles.header}
        title={title ? `Run history: ${title}` : 'Run history'}
        divider={false}
        onBack={goBack}
      />
      {failure && !isLoading && (
        <RefreshFailure failure={failure} hasData={runs !== undefined} onRetry={retry} />
      )}
      {known.failure && !failure && (
        <RefreshFailure failure={known.failure} hasData={false} what="test plan" onRetry={retry} />
      )}
      {!runs && !failure && (
        <div aria-busy>
          <span className="visually-hidden">Loading…</span>
          <SkeletonText lines={6} />
        </div>
      )}
      {runs?.length === 0 && (
        <EmptyState icon={<History size={28} />} title="No runs yet">
          Run the plan from its page, and every run stays here with all that it has found.
        </EmptyState>
      )}
      {points.length > 1 && (
        <div className={styles.strip}>
          <RunStrip
            points={points}
            ariaLabel="Runs side by side"
            pathOf={({ id }) => routePaths.testPlanRunDetail(projectId, planId, id)}
          />
        </div>
      )}
      {runs && runs.length > 0 && (
        <RowList ariaLabel="Runs">
          {runs.slice(0, limit).map(run => (
            <RunRow key={run.id} run={run} planTitle={title} newlyFailing={broke.get(run.id)} />
          ))}
        </RowList>
      )}
      {(runs?.length ?? 0) > limit && (
        <Button loading={isLoading} className={styles.more} onClick={() => setLimit(limit + PAGE)}>
          Show older runs
        </Button>
      )}
    </PageColumn>
  );
}

interface RunRowProps {
  run: TestPlanV2Run;
  /**
   * Handed on in the state of the row's link, under the same key that this page reads from its own
   * location.
   */
  planTitle?: string;
  /** It is the first that failed, and these steps passed before. */
  newlyFailing?: readonly string[];
}

function RunRow({ run, planTitle, newlyFailing }: RunRowProps) {
  // Project and plan for the links come from the run itself, not from the route.
  const { id, projectId, testPlanId, createdAt, endedAt, batchRunId } = run;
  const { mark, title, text } = useRunOutcome(run, isRunLost(run));
  const { user } = useAuth();
  // False unless the run failed, and then no reason is rendered. The first newly failing step goes
  // along as a hint; it is undefined if the run is not a breaking one or its list is empty.
  const reason = runVerdict(run) === 'fail' && whyItFailed(run, newlyFailing?.[0]);
  // Either badge may be absent, so the mapping below checks each before it reads the label.
  const badges = [runOriginBadge(run.origin), ranByTeammateBadge(run.ranBy, user?.id)];
  // An absent newlyFailing shows nothing, an empty list shows "Broke here", and the steps "Log in"
  // and "Pay" show "Newly failing: Log in; Pay". A run without an end time gets no duration among
  // its facts.
  return (
    <ListRow
      testId={`run-${id}`}
      mark={<RunMark mark={mark} />}
      title={title}
      to={routePaths.testPlanRunDetail(projectId, testPlanId, id)}
      state={{ testPlanTitle: planTitle }}
      facts={[
        TIME.format(createdAt),
        text,
        endedAt && `took ${formatDuration(endedAt - createdAt)}`,
        ...badges.map(
          badge =>
            badge && (
              <span key={badge.label} title={badge.title}>
                {badge.label}
              </span>
            ),
        ),
      ]}
      showTools
      tools={
        // Only a web service knows batches.
        batchRunId &&
        getWebClient() && (
          <Link
            to={routePaths.batchRun(projectId, batchRunId)}
            title="Open the batch this run belongs to"
            data-testid={`run-batch-${id}`}
            className={styles.batch}
          >
            Batch
          </Link>
        )
      }
    >
      {newlyFailing && (
        <span className={styles.broke}>
          {newlyFailing.length > 0 ? `Newly failing: ${newlyFailing.join('; ')}` : 'Broke here'}
        </span>
      )}
      {reason && <span className={styles.why}>{reason}</span>}
    </ListRow>
  );
}
