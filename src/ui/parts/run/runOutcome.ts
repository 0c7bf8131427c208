// How a run ended, in words that help: why, and what to do next. Every screen that tells of a run takes them from here.
import { ensureSentenceEnd, friendlyLlmErrorText } from '@zorvanta/engine-core';
import { sanitizeProviderErrorText } from '@zorvanta/platform';
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { formatStepResultSummary } from '../plan/stepResults.ts';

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
}

export const isSuperseded = ({
  supersededByRunId,
  terminationReason,
}: Pick<TestPlanV2Run, 'supersededByRunId' | 'terminationReason'>): boolean =>
  Boolean(supersededByRunId) || terminationReason === 'superseded_by_retry';

/** Nothing for a run that needs no explanation. */
export function resolveRunBannerReason(
  run: EndedRun | null | undefined,
  isLost = false,
): RunBannerReason | undefined {
  if (!run || isSuperseded(run)) return undefined;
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
      return undefined;
  }
  switch (run.status) {
    case 'failed':
    case 'error':
      return run.status;
    case 'blocked':
      return 'supervisor_halted';
    case 'cancelled':
      return 'user_stopped';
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

/** "warning": no verdict, and somebody should look; "stopped": no verdict, as the user wanted it. */
export type RunMark = 'running' | 'passed' | 'failed' | 'warning' | 'stopped';

export interface RunOutcome {
  mark: RunMark;
  title: string;
  /** Why, or how many steps. Empty when there is nothing to add. */
  text: string;
  reason?: RunBannerReason;
}

const TITLES: Readonly<Record<RunBannerReason, [mark: RunMark, title: string]>> = {
  user_stopped: ['stopped', 'Run stopped'],
  supervisor_halted: ['warning', 'Run stopped'],
  error: ['failed', 'Run failed'],
  failed: ['failed', 'Run failed'],
  orphaned: ['warning', 'Run ended unexpectedly'],
  browser_unobservable: ['warning', 'Run stopped — our browser lost the page'],
  control_unresponsive: ['warning', 'A control on the page did not respond'],
};

export function describeRun(run: EndedRun, circumstances: RunCircumstances = {}): RunOutcome {
  const { status, stepResults } = run;
  const verdict = formatStepResultSummary(status, stepResults);
  const reason = resolveRunBannerReason(run, circumstances.isLost);
  if (reason && reason !== 'failed') {
    const [mark, title] = TITLES[reason];
    const text = runBannerMessage(reason, run, circumstances);
    return { mark, title, text: text === `${title}.` ? '' : text, reason };
  }
  const text = verdict ? `${verdict}.` : ensureSentenceEnd(runDetail(run) ?? '');
  if (status === 'running') return { mark: 'running', title: 'Running', text: '' };
  if (status === 'passed') return { mark: 'passed', title: 'Test passed', text };
  if (status === 'failed') return { mark: 'failed', title: 'Test failed', text, reason };
  return { mark: 'warning', title: notGradedTitle(status), text };
}

export const notGradedTitle = (status: string): string =>
  `Run ${status === 'blocked' ? 'blocked' : 'stopped'} — not graded`;

export const SUPERSEDED = { label: 'RETRIED', title: 'Superseded by an automatic retry' };
