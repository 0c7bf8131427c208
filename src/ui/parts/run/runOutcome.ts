// How a run ended, in words that help: why, and what to do next. Every screen that tells of a run takes them from here.
import { ensureSentenceEnd, friendlyLlmErrorText } from '@zorvanta/engine-core';
import { sanitizeProviderErrorText } from '@zorvanta/platform';
import {
  AGENT_SUMMARY,
  displayedStepStatus,
  hasPassed,
  isSuperseded,
  type PlanStep,
  type RunBannerReason,
  resolveRunBannerReason,
  runTitle,
  runVerdict,
  type TestPlanV2Run,
  type TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import { type StepFailureLine, stepFailureLines } from '../plan/stepGrades.ts';
import { hasPlanChangedSince, stepsAt } from '../plan/stepResults.ts';
import { type RunMark, VERDICTS } from './runMarks.ts';
import { formatStepResultSummary } from './stepCounts.ts';

/** What is read of a run to tell how it ended. */
export type EndedRun = Pick<
  TestPlanV2Run,
  'status' | 'terminationReason' | 'supersededByRunId' | 'stepResults' | 'errorMessage' | 'summary' | 'place'
>;

export interface RunCircumstances {
  /** It says that it is running, and nobody runs it any more. */
  isLost?: boolean;
  /** Model calls are paid with a key that the user was granted: only then there is usage to speak of. */
  hasManagedKey?: boolean;
  /** Of the plan as it is now, where the run speaks for the plan: a pass says nothing of steps that never ran. */
  planSteps?: readonly PlanStep[];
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
        return sentences(`This run ended without a verdict${why}`, usage);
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
  /** The text tells how many steps, and no more. */
  isCount?: boolean;
  /** Beside a count of steps, the reason for the verdict: what has failed, or which checks nobody has compared. */
  summary?: string;
  /** What the agent makes of it, where the verdict is not its own. */
  agentSummary?: string;
  reason?: RunBannerReason;
}

export function describeRun(run: EndedRun, circumstances: RunCircumstances = {}): RunOutcome {
  const { isLost, planSteps } = circumstances;
  const verdict = runVerdict(run, isLost);
  const { mark } = VERDICTS[verdict];
  const hasFailed = verdict === 'fail' && run.status !== 'blocked';
  const isOfOldPlan =
    planSteps !== undefined &&
    (hasFailed || hasPassed(verdict)) &&
    // A pass on staging proves nothing of the plan's own place. A failure there is none of other steps.
    hasPlanChangedSince(hasFailed ? stepsAt(run.place, planSteps) : planSteps, run.stepResults, hasFailed);
  const title = isOfOldPlan && hasFailed ? 'Failed before the plan was changed' : runTitle(run, isLost);
  if (isSuperseded(run)) return { mark, title, text: 'Superseded by an automatic retry' };
  if (verdict === 'running') return { mark, title, text: '' };
  if (isOfOldPlan && hasPassed(verdict)) {
    return { mark: 'stopped', title: 'Passed before the plan was changed', text: '' };
  }
  const reason = resolveRunBannerReason(run, isLost);
  if (reason && reason !== 'failed') {
    const text = runBannerMessage(reason, run, circumstances);
    return { mark, title, text: text === `${title}.` ? '' : text, reason };
  }
  const counts = formatStepResultSummary(run.status, run.stepResults);
  if (isOfOldPlan) {
    // The steps may have other numbers by now.
    const summary = firstFailureOf(run, ({ step }) => `"${step!.text}"`);
    return { mark, title, text: counts ? `${counts}.` : '', isCount: true, summary, reason };
  }
  if (!counts) return { mark, title, text: ensureSentenceEnd(runDetail(run) ?? ''), reason };
  return { mark, title, text: `${counts}.`, isCount: true, ...summariesOf(run, mark), reason };
}

function summariesOf(run: EndedRun, mark: RunMark): Pick<RunOutcome, 'summary' | 'agentSummary'> {
  const [summary = '', agentSummary] = (run.summary ?? '').trim().split(AGENT_SUMMARY);
  // An agent whose word nobody has changed praises a run that only warns.
  const warning = mark === 'warning' && agentSummary === undefined && firstWarningOf(run);
  if (warning) return { summary: warning, agentSummary: summary || undefined };
  return { summary: summary || firstFailureOf(run), agentSummary };
}

function firstFailureOf(
  { stepResults = [] }: EndedRun,
  nameOf = ({ stepIndex }: TestPlanV2StepResult) => `Step ${stepIndex}`,
): string | undefined {
  const failed = stepResults.find(result => displayedStepStatus(result) === 'failed');
  const [line] = failed ? stepFailureLines(failed) : [];
  return line && `${nameOf(failed!)}: ${inWords(line)}`;
}

const inWords = ({ actual, expected }: StepFailureLine): string => actual ?? `not so: ${expected}`;

/** What was wrong in a failed run: with the step of these words, where it is known which one counts. */
export function whyItFailed(run: EndedRun, stepText?: string): string | undefined {
  const failed = (run.stepResults ?? []).filter(result => displayedStepStatus(result) === 'failed');
  const told = failed.find(({ step }) => step?.text === stepText) ?? failed[0];
  const [line] = told ? stepFailureLines(told) : [];
  return line ? inWords(line) : runDetail(run);
}

function firstWarningOf({ stepResults = [] }: EndedRun): string | undefined {
  const warned = stepResults.find(result => displayedStepStatus(result) === 'warning');
  const reason = warned && stepFailureLines(warned).find(({ actual }) => actual)?.actual;
  return reason && `Step ${warned!.stepIndex}: ${reason}`;
}
