/*
 * Tells how the last run of a plan went, once for the eye and once for screen readers. The visible
 * part picks one state in a fixed order: running, refused, unreadable, never run, ended. An ended
 * run gets either a banner or a single line, then its facts and a link to an older failure that
 * still stands. The spoken part stays mounted through all these states and speaks of an outcome
 * only if it has seen a run under way.
 */
import { appStore, foreignHostOf, readLastVerdictAction, standingFailureOf } from '@zorvanta/platform';
import { type PlanStep, runTitle, type TestPlanV2Run } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { Play } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Link } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { FailedStepButton } from '../../parts/plan/FailedStepButton.tsx';
import { RefreshFailure } from '../../parts/run/RefreshFailure.tsx';
import { RunFacts } from '../../parts/run/RunFacts.tsx';
import { RunMark } from '../../parts/run/RunMark.tsx';
import { needsBanner, RunStatusBanner, useRunOutcome } from '../../parts/run/RunStatusBanner.tsx';
import { formatDuration, formatRelativeTime } from '../../parts/run/runTimes.ts';
import { routePaths } from '../../routePaths.ts';
import styles from './LastRun.module.css';
import type { ShownRun } from './usePlanRun.ts';

interface LastRunProps {
  shown: ShownRun;
  /** Of the plan as it is now. */
  planSteps: readonly PlanStep[];
  /** Absent where plans cannot run. */
  onRetry?: () => void;
  /** Absent when it was not recorded. */
  onWatch?: () => void;
}

/** How the plan's last run ended, above the steps with its marks. */
export function LastRun({ shown, planSteps, onRetry, onWatch }: LastRunProps) {
  const { isLoading, run, isStale, isRunning, refusal, failure, readAgain } = shown;
  // While a run is under way nothing is drawn here, not even an earlier refusal or verdict.
  if (isRunning) return null;
  // A refusal goes before the run, since `run` may still hold an earlier one that did start.
  if (refusal) {
    return (
      <Notice
        role="note"
        tone="danger"
        title="The run did not start"
        className={styles.banner}
        actions={
          onRetry && (
            <Button size="sm" icon={<Play size={14} />} onClick={onRetry}>
              Try again
            </Button>
          )
        }
      >
        {refusal}
      </Notice>
    );
  }
  // A failure to read matters here only when there is no run to show. With a run at hand, that run
  // is shown instead.
  if (!run && failure) return <RefreshFailure failure={failure} hasData={false} onRetry={readAgain} />;
  // It keeps the place of the first verdict, which would push the steps down.
  if (!run) return <p className={styles.none}>{!isLoading && 'Not run yet'}</p>;
  return <EndedRun run={run} isLost={isStale} planSteps={planSteps} onRetry={onRetry} onWatch={onWatch} />;
}

interface EndedRunProps extends Omit<LastRunProps, 'shown'> {
  run: TestPlanV2Run;
  isLost: boolean;
}

function EndedRun({ run, isLost, planSteps, onRetry, onWatch }: EndedRunProps) {
  const outcome = useRunOutcome(run, isLost, planSteps);
  // A run without an end time is measured to its last update: created at 1,000 and updated at
  // 61,000, it took 60,000 ms.
  const { id, projectId, testPlanId, createdAt, endedAt = run.updatedAt } = run;
  // The banner and the short line exclude each other. The time since the end is added to the facts
  // only beside the short line.
  const isExplained = needsBanner(outcome);
  return (
    <div className={styles.run}>
      {isExplained ? (
        <RunStatusBanner
          run={run}
          isLost={isLost}
          planSteps={planSteps}
          onRetry={onRetry}
          actions={<FailedStepButton steps={planSteps} stepResults={run.stepResults} />}
        />
      ) : (
        <p className={styles.verdict}>
          <RunMark mark={outcome.mark} size={18} />
          <strong>{outcome.title}</strong>
          <span>{outcome.text}</span>
        </p>
      )}
      <RunFacts className={styles.facts}>
        {!isExplained && <span>{formatRelativeTime(endedAt)}</span>}
        <span>took {formatDuration(endedAt - createdAt)}</span>
        {onWatch && (
          <button type="button" onClick={onWatch}>
            Watch the recording
          </button>
        )}
        <Link to={routePaths.testPlanRunDetail(projectId, testPlanId, id)}>Run details</Link>
        <StandingFailure run={run} />
      </RunFacts>
    </div>
  );
}

/** A run without a verdict mends nothing, nor does a pass on staging: in lists, the plan still shows the failure. */
function StandingFailure({ run: { id, projectId, testPlanId } }: Pick<EndedRunProps, 'run'>) {
  const failure = useAtomValue(standingFailureOf(testPlanId));
  // The verdict is read again when the page turns to another plan. `void` keeps the action's
  // result from being returned to React, which would take it for a cleanup function.
  useEffect(() => void appStore.set(readLastVerdictAction, testPlanId), [testPlanId]);
  // When the standing failure is the run shown above, a link to it would only repeat it.
  if (!failure || failure.id === id) return null;
  const host = foreignHostOf(failure);
  return (
    <Link to={routePaths.testPlanRunDetail(projectId, testPlanId, failure.id)}>
      {runTitle(failure)}
      {host && ` at ${host}`}, {formatRelativeTime(failure.endedAt ?? failure.updatedAt)}
    </Link>
  );
}

/** Says that the run has begun and how it has ended, to those who do not see the marks. */
export function RunAnnouncement({
  shown: { run, isStale, isRunning, refusal },
}: Pick<LastRunProps, 'shown'>) {
  const [hasRun, setHasRun] = useState(false);
  // Set during rendering, which React allows as long as a condition ends it: the next pass finds
  // `hasRun` true. It never goes back to false, so a run that had ended before the page opened is
  // not announced, but one seen running is.
  if (isRunning && !hasRun) setHasRun(true);
  return (
    <div role="status" className="visually-hidden">
      {isRunning && 'The plan is running.'}
      {!isRunning && refusal && `The run did not start. ${refusal}`}
      {!isRunning && !refusal && hasRun && run && <RunWords run={run} isLost={isStale} />}
    </div>
  );
}

/**
 * A component of its own because the outcome comes from a hook, which needs a run and cannot be
 * called under a condition.
 */
function RunWords({ run, isLost }: Pick<EndedRunProps, 'run' | 'isLost'>) {
  const { title, text } = useRunOutcome(run, isLost);
  return `${title}. ${text}`;
}
