// How a run ended, in words that help: why, and what to do next. Every screen that tells of a run takes them from here.
import { ensureSentenceEnd, friendlyLlmErrorText } from '@zorvanta/engine-core';
import { sanitizeProviderErrorText } from '@zorvanta/platform';
import type { PlanStep, TestPlanV2Run } from '@zorvanta/shared-types';
import { formatStepResultSummary, hasPlanChangedSince } from '../plan/stepResults.ts';
import {
  hasPassed,
  isSuperseded,
  type RunMark,
  type RunVerdict,
  runVerdict,
  VERDICTS,
} from './runVerdict.ts';

/** What is read of a run to tell how it ended. */
export type EndedRun = Pick<
  TestPlanV2Run,
  'status' | 'terminationReason' | 'supersededByRunId' | 'stepResults' | 'errorMessage' | 'summary'
>;

export type RunBannerReason =
  | 'user_stopped'
  | 'supervisor_halted'
  | 'error'
  | 'failed'
  | 'orphaned'
  | 'browser_unobservable'
  | 'control_unresponsive';

export interface RunCircumstances {
  /** It says that it is running, and nobody runs it any more. */
  isLost?: boolean;
  /** Model calls are paid with a key that the user was granted: only then there is usage to speak of. */
  hasManagedKey?: boolean;
  /** Of the plan as it is now, where the run speaks for the plan: a pass says nothing of steps that never ran. */
  planSteps?: readonly PlanStep[];
}

/** Nothing for a run that needs no explanation. */
export function resolveRunBannerReason(
  run: EndedRun | null | undefined,
  isLost = false,
): RunBannerReason | undefined {
  if (!run || isSuperseded(run)) return undefined;
  if (run.status === 'cancelled') return 'user_stopped';
  switch (run.terminationReason) {
    case 'user_stopped':
    case 'control_unresponsive':
    case 'supervisor_halted':
    case 'browser_unobservable':
    case 'error':
      return run.terminationReason;
    case 'cut_off':
      return 'orphaned';
    case 'blocked_by_issue':
      if (run.status === 'blocked') return undefined;
  }
  switch (run.status) {
    case 'failed':
    case 'error':
      return run.status;
    case 'blocked':
      return 'supervisor_halted';
    case 'running':
      return isLost ? 'orphaned' : undefined;
    case 'passed':
      return undefined;
  }
}

/** The result in the transcript says the same already. */
export const bannerHiddenByRunComplete = (reason: RunBannerReason, hasRunCompleteMessage: boolean): boolean =>
  reason === 'failed' && hasRunCompleteMessage;

export function runBannerMessage(
  reason: RunBannerReason,
  run: EndedRun,
  { hasManagedKey }: RunCircumstances = {},
): string {
  const isJudged = run.status === 'passed' || run.status === 'failed';
  const verdict = formatStepResultSummary(run.status, run.stepResults);
  const marks = verdict && `${verdict} — see the Steps panel for details.`;
  const detail = ensureSentenceEnd(runDetail(run) ?? '');
  const usage = hasManagedKey && 'No usage charged.';
  const sentences = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join(' ');

  switch (reason) {
    case 'user_stopped':
      return 'Run stopped.';
    case 'supervisor_halted':
      if (!isJudged) {
        const why = detail ? `: ${detail}` : '.';
        return sentences(`We stopped this run because the agent got stuck${why}`, usage);
      }
      return sentences(
        marks,
        detail,
        'We stopped this run before it finished, so any step the agent did not grade is marked with a warning instead of a verdict.',
        usage,
      );
    case 'error':
      return sentences(detail || 'The run broke off, and nobody could tell why.', usage);
    case 'browser_unobservable':
      return sentences(
        'Our test browser stopped showing the page part-way through, so the agent could no longer see what it was testing and we stopped the run instead of letting it continue blind. No verdict was reached, and this is not a problem with your app.',
        usage,
        'Re-run the plan to retry.',
      );
    case 'control_unresponsive':
      return sentences(
        isJudged && marks,
        'A control on the page reported every click as successful but changed nothing, so the test could not get past it.',
        isJudged && detail,
        'An unresponsive control is a defect in the app under test, not a problem with the agent.',
        usage,
      );
    case 'orphaned':
      return sentences(
        detail ||
          'The run never came to an end. This usually means that the window was closed or reloaded in the middle of it.',
        usage,
        'Re-run the plan to retry.',
      );
    case 'failed':
      return marks || detail || 'The run did not complete successfully.';
  }
}

/** What the run itself says of its end, without a provider's raw words. */
export const runDetail = ({
  errorMessage,
  summary,
}: Pick<TestPlanV2Run, 'errorMessage' | 'summary'>): string | undefined =>
  shown(errorMessage) ?? shown(summary);

const shown = (text: string | undefined) => text && sanitizeProviderErrorText(friendlyLlmErrorText(text));

// ---- The same for every run, in a title and a sentence

export interface RunOutcome {
  mark: RunMark;
  title: string;
  /** Why, or how many steps. Empty when there is nothing to add. */
  text: string;
  /** What the run itself says of its verdict: which checks were not compared, and what the agent has seen. */
  summary?: string;
  reason?: RunBannerReason;
}

const TITLES: Readonly<Record<RunBannerReason, string>> = {
  user_stopped: 'Run stopped',
  supervisor_halted: 'Run stopped',
  error: 'Run failed',
  failed: 'Test failed',
  orphaned: 'Run ended unexpectedly',
  browser_unobservable: 'Run stopped — our browser lost the page',
  control_unresponsive: 'A control on the page did not respond',
};

export const SUPERSEDED = { label: 'RETRIED', title: 'Superseded by an automatic retry' };

export function describeRun(run: EndedRun, circumstances: RunCircumstances = {}): RunOutcome {
  const { isLost, planSteps } = circumstances;
  const verdict = runVerdict(run, isLost);
  const { mark } = VERDICTS[verdict];
  if (isSuperseded(run)) return { mark, title: SUPERSEDED.label, text: SUPERSEDED.title };
  if (verdict === 'running') return { mark, title: 'Running', text: '' };
  if (planSteps && hasPassed(verdict) && hasPlanChangedSince(planSteps, run.stepResults)) {
    return { mark: 'stopped', title: 'Passed before the plan was changed', text: '' };
  }
  const reason = resolveRunBannerReason(run, isLost);
  const title = titleOf(run, verdict, reason);
  if (reason && reason !== 'failed') {
    const text = runBannerMessage(reason, run, circumstances);
    return { mark, title, text: text === `${title}.` ? '' : text, reason };
  }
  const counts = formatStepResultSummary(run.status, run.stepResults);
  if (!counts) return { mark, title, text: ensureSentenceEnd(runDetail(run) ?? ''), reason };
  return { mark, title, text: `${counts}.`, summary: run.summary?.trim() || undefined, reason };
}

function titleOf({ status }: EndedRun, verdict: RunVerdict, reason: RunBannerReason | undefined): string {
  if (verdict === 'fail')
    return reason || status !== 'blocked' ? 'Test failed' : 'Blocked by a reported issue';
  if (reason) return TITLES[reason];
  return verdict === 'pass' ? 'Test passed' : 'Test passed with warnings';
}
