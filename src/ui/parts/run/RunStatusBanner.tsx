import { foreignHostOf, llmAccessAtom } from '@zorvanta/platform';
import type { PlanStep, TestPlanV2Run } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { Play } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import styles from './RunStatusBanner.module.css';
import type { RunMark } from './runMarks.ts';
import { bannerHiddenByRunComplete, describeRun, type RunOutcome } from './runOutcome.ts';
import { formatRelativeTime } from './runTimes.ts';

/** A run in words, for the one who looks at it: whose key pays makes a difference. */
export function useRunOutcome(
  run: TestPlanV2Run,
  isLost = false,
  planSteps?: readonly PlanStep[],
): RunOutcome {
  const hasManagedKey = useAtomValue(llmAccessAtom).mode === 'managed';
  const outcome = describeRun(run, { isLost, hasManagedKey, planSteps });
  const host = planSteps && foreignHostOf(run);
  return host ? { ...outcome, title: `${outcome.title} at ${host}` } : outcome;
}

/** Marks on the steps explain a verdict. Whatever else ended a run needs words. */
export const needsBanner = ({ mark, reason }: RunOutcome): boolean =>
  reason !== undefined || mark === 'warning' || mark === 'stopped';

const TONES = {
  running: 'neutral',
  passed: 'neutral',
  failed: 'danger',
  warning: 'warning',
  stopped: 'neutral',
} as const satisfies Record<RunMark, string>;

interface RunStatusBannerProps {
  run: TestPlanV2Run;
  /** It says that it is running, and nobody runs it any more. */
  isLost?: boolean;
  /** Of the plan as it is now. */
  planSteps?: readonly PlanStep[];
  onRetry?: () => void;
  /** The transcript beside it tells the verdict. */
  hasRunCompleteMessage?: boolean;
  /** More to do about it. */
  actions?: ReactNode;
}

/** Why a run has no verdict, or that it failed, and the way to run it again. */
export function RunStatusBanner({
  run,
  isLost,
  planSteps,
  onRetry,
  actions,
  ...props
}: RunStatusBannerProps) {
  const outcome = useRunOutcome(run, isLost, planSteps);
  const { mark, title, text, summary, reason } = outcome;
  if (!needsBanner(outcome)) return null;
  if (reason && bannerHiddenByRunComplete(reason, props.hasRunCompleteMessage ?? false)) return null;
  return (
    <Notice
      // The page reads out how a run ends; an old one is not read out again.
      role="note"
      tone={TONES[mark]}
      data-testid={`run-status-banner-${reason ?? 'not-graded'}`}
      title={
        <span className={styles.title}>
          {title}
          <span className={styles.age}>{formatRelativeTime(run.endedAt ?? run.updatedAt)}</span>
        </span>
      }
      actions={
        <>
          {actions}
          {onRetry && (
            <Button size="sm" icon={<Play size={14} />} onClick={onRetry}>
              Re-run test plan
            </Button>
          )}
        </>
      }
    >
      {(summary ?? text) && <p className={styles.text}>{summary ?? text}</p>}
    </Notice>
  );
}
