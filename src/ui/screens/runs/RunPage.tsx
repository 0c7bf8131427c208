/*
 * Finds the run named in the address and keeps it current while it is on screen. The stored record
 * is read first, then laid under the newest known run of the same plan when that is the same run
 * and more recent. While the read is open a skeleton stands in, and a failure becomes an empty
 * state that offers another attempt only after an error. Once there is a run, its messages are
 * gathered from chat or record, and the view gets both.
 */
import {
  chatRepo,
  deletedPlanTitlesAtom,
  getPlatform,
  hostFailureText,
  isRunHeld,
  isRunLost,
  latestRunOf,
  withReasonOfBlock,
} from '@zorvanta/platform';
import type { ChatMessage, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { History } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useLocation, useNavigate, useParams } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { SkeletonText } from '../../kit/Skeleton.tsx';
import { usePlans } from '../../parts/plan/usePlans.ts';
import { messagesOfRun } from '../../parts/run/runMessages.ts';
import { useNewsOfRun } from '../../parts/run/useNewsOfRun.ts';
import { routePaths } from '../../routePaths.ts';
import { RunView } from './RunView.tsx';
import styles from './runs.module.css';

/** One run of a plan, as long ago as it may be. */
export function RunPage() {
  const { projectId = '', planId = '', runId = '' } = useParams();
  const { testPlanTitle } = (useLocation().state ?? {}) as { testPlanTitle?: string };
  const navigate = useNavigate();
  const plan = usePlans(projectId).plans?.find(({ id }) => id === planId);
  const { run, failure, retry } = useRun(projectId, planId, runId);
  const deletedTitle = useAtomValue(deletedPlanTitlesAtom)[projectId]?.[planId];
  // The present title of the plan wins. The title handed over by the page before it helps when the
  // plan is not in the list, and the remembered title of a deleted plan comes after that.
  const title = plan?.title ?? testPlanTitle ?? deletedTitle ?? 'Unknown test plan';
  // The key mounts the view anew for each run, so chat messages kept in state for one run cannot
  // appear under the next.
  if (run) return <ShownRun key={runId} run={run} title={title} plan={plan} />;
  if (!failure) {
    return (
      <PageColumn>
        <div aria-busy>
          <span className="visually-hidden">Loading…</span>
          <SkeletonText lines={6} />
        </div>
      </PageColumn>
    );
  }
  return (
    <EmptyState
      icon={<History size={28} />}
      title={failure}
      action={
        <div className={styles.ways}>
          {retry && (
            <Button variant="primary" onClick={retry}>
              Try again
            </Button>
          )}
          <Button
            onClick={() =>
              navigate(routePaths.testPlanHistory(projectId, planId), { state: { testPlanTitle: title } })
            }
          >
            Back to history
          </Button>
        </div>
      }
    />
  );
}

interface ReadRun {
  run?: TestPlanV2Run;
  /** Why there is none to show. */
  failure?: string;
  /** Where another attempt may find it. */
  retry?: () => void;
}

/** As it is stored, and as it goes on while it is shown. */
function useRun(projectId: string, planId: string, runId: string): ReadRun {
  // The id is kept beside the result, so that a result can be matched with the run that is asked
  // for now.
  const [loaded, setLoaded] = useState<ReadRun & { runId: string }>();
  const [attempts, setAttempts] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew.
  useEffect(() => {
    let isWanted = true;
    getPlatform()
      .data.testPlanRuns.get(runId, { bypassCache: true })
      .then(
        run =>
          run?.projectId === projectId
            ? { runId, run: withReasonOfBlock(run) }
            : { runId, failure: 'Run not found' },
        (error: unknown) => {
          console.error('[run] It could not be read:', error);
          // Clearing the result brings the skeleton back, and the higher count is what makes the
          // effect read again.
          const retry = () => {
            setLoaded(undefined);
            setAttempts(count => count + 1);
          };
          return { runId, failure: hostFailureText(error), retry };
        },
      )
      .then(result => isWanted && setLoaded(result));
    // An answer that comes after the ids have changed or the page has closed is dropped, so a slow
    // read cannot replace a later one.
    return () => {
      isWanted = false;
    };
  }, [projectId, runId, attempts]);
  const { run: newest } = useAtomValue(latestRunOf(planId));
  // In the first render after a change of run, the state still holds the previous one. An empty
  // result shows the skeleton instead.
  if (loaded?.runId !== runId) return {};
  const { run } = loaded;
  // With a stored updatedAt of 100, a newest run of 120 is merged in, while one of 100 leaves the
  // stored record as it is. When the read failed but the newest run has this id, that run is shown
  // in place of the failure.
  if (newest?.id !== runId || (run && run.updatedAt >= newest.updatedAt)) return loaded;
  // The newer fields win, but a newest run without messages must not wipe out the stored ones.
  return { run: { ...run, ...newest, messages: newest.messages ?? run?.messages } };
}

interface ShownRunProps {
  run: TestPlanV2Run;
  title: string;
  plan?: TestPlanRecord;
}

function ShownRun({ run, title, plan }: ShownRunProps) {
  const messages = useRunMessages(run);
  const isLost = isRunLost(run);
  useNewsOfRun(run.testPlanId, run.status === 'running' && !isLost && !isRunHeld(run.id));
  return <RunView run={run} messages={messages} isLost={isLost} title={title} plan={plan} />;
}

const NO_MESSAGES: ChatMessage[] = [];

/** From the plan's chat where it is still there, or else the copy that the run has kept. */
function useRunMessages(run: TestPlanV2Run): ChatMessage[] {
  const { sessionId, updatedAt } = run;
  const [ofChat, setOfChat] = useState(NO_MESSAGES);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a run that goes on has said something new.
  useEffect(() => {
    // A run without a session has no chat to read, so the messages can only come from its own
    // copy.
    if (!sessionId) return;
    let isWanted = true;
    // A failed read is only logged. What was found before stays, and the run's own copy is still
    // there to fall back on.
    chatRepo.listMessages(sessionId, { withOutlines: false }).then(
      found => isWanted && setOfChat(found),
      (error: unknown) => console.error('[run] Its chat could not be read:', error),
    );
    return () => {
      isWanted = false;
    };
  }, [sessionId, updatedAt]);
  return useMemo(() => messagesOfRun(run, ofChat), [run, ofChat]);
}
