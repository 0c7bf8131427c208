/*
 * Loads the batch named in the route and hands it to BatchRunView, reading it anew every eight
 * seconds while it runs. BatchRunPage sends visitors without a web client to the test plans,
 * LoadedBatch holds the load state, and loadBatch joins the service's answer with the project's
 * own plans and labels. The timer and the retry button share one path: both raise a counter on
 * which the loading effect depends. Results are also kept in a module-level map, which outlives
 * the component.
 */
import {
  canReadRecordsAtom,
  getPlatform,
  getWebClient,
  hostFailureText,
  readBatch,
  withReasonsOfBlocks,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useEffect, useState } from 'react';
import { Navigate, useParams } from 'react-router';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { SkeletonText } from '../../kit/Skeleton.tsx';
import { useGoBack } from '../../parts/page/useGoBack.ts';
import { RefreshFailure } from '../../parts/run/RefreshFailure.tsx';
import { routePaths } from '../../routePaths.ts';
import { BatchRunView } from './BatchRunView.tsx';
import type { BatchRun } from './batchModel.ts';

/** A batch that a web service knows. Those of this machine have no record of their own. */
export function BatchRunPage() {
  const { projectId = '', batchId = '' } = useParams();
  if (!getWebClient()) return <Navigate to={routePaths.testPlans(projectId)} replace />;
  // The key mounts a fresh LoadedBatch for another batch. Its state reads the map only on mount,
  // so without the key the former batch would stay on screen until the new one had loaded.
  return <LoadedBatch key={batchId} projectId={projectId} batchId={batchId} />;
}

const POLL_MS = 8000;

/** What was shown before shows again at once. */
const known = new Map<string, BatchRun>();

function LoadedBatch({ projectId, batchId }: { projectId: string; batchId: string }) {
  const goBack = useGoBack(routePaths.testPlans(projectId));
  const canRead = useAtomValue(canReadRecordsAtom);
  const [data, setData] = useState(known.get(batchId));
  const [failure, setFailure] = useState<string>();
  const [attempts, setAttempts] = useState(0);
  const reload = () => setAttempts(count => count + 1);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads anew.
  useEffect(() => {
    if (!canRead) return;
    let isWanted = true;
    loadBatch(projectId, batchId).then(
      loaded => {
        // Kept even if the page has been left, so the next visit has it. The state, however, takes
        // only the answer of the latest effect, since the cleanup marks the earlier ones as
        // unwanted.
        known.set(batchId, loaded);
        if (!isWanted) return;
        setData(loaded);
        setFailure(undefined);
      },
      (error: unknown) => isWanted && setFailure(hostFailureText(error)),
    );
    return () => {
      isWanted = false;
    };
  }, [canRead, projectId, batchId, attempts]);

  const isRunning = data?.batch.status === 'running';
  useEffect(() => {
    // Depends on the flag and not on the data, so one timer lasts through all polls and ends when
    // a loaded status is no longer running.
    if (!isRunning) return;
    const timer = setInterval(() => {
      if (document.visibilityState === 'visible') setAttempts(count => count + 1);
    }, POLL_MS);
    return () => clearInterval(timer);
  }, [isRunning]);

  if (!data) {
    return (
      <PageColumn>
        <PageHeader title="Batch run" divider={false} onBack={goBack} />
        {failure ? (
          <RefreshFailure failure={failure} hasData={false} onRetry={reload} />
        ) : (
          <div aria-busy>
            <span className="visually-hidden">Loading…</span>
            <SkeletonText lines={6} />
          </div>
        )}
      </PageColumn>
    );
  }
  const { projectId: ownProjectId } = data.batch;
  // Plans and labels were read for the project in the address. The redirect changes projectId,
  // which makes the effect load them again for the right one.
  if (ownProjectId !== projectId) return <Navigate to={routePaths.batchRun(ownProjectId, batchId)} replace />;
  return (
    <BatchRunView projectId={projectId} data={data} failure={failure} onRetry={reload} onBack={goBack} />
  );
}

async function loadBatch(projectId: string, batchId: string): Promise<BatchRun> {
  const { testPlans, labels } = getPlatform().data;
  const [answer, ownPlans, ownLabels] = await Promise.all([
    readBatch(batchId),
    testPlans.list({ projectId }),
    labels.list({ projectId }),
  ]);
  if (!answer.batchRun) throw new Error('The web service does not know this batch.');
  // Without plans in the answer, the project's own list has to do, and a plan missing from it does
  // not prove that it was deleted.
  const hasAllPlans = answer.plans !== undefined;
  return {
    batch: answer.batchRun,
    runs: await withReasonsOfBlocks(answer.runs),
    plans: hasAllPlans
      ? answer.plans!.map(({ id, title, labelIds = [] }) => ({ id, title, labelIds }))
      : ownPlans.map(({ id, title, labels: labelIds = [] }) => ({ id, title, labelIds })),
    labels: hasAllPlans ? answer.labels : ownLabels,
    hiddenRunCount: answer.hiddenRunCount,
    hasAllPlans,
  };
}
