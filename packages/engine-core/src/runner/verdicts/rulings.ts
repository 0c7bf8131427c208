// The statuses are computed: the grades first, then the strictest ruling.
import {
  AGENT_SUMMARY,
  deriveStepStatusFromCriteria,
  STEP_STRICTNESS,
  type StepStatus,
  type TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import { inSentences } from '../../reading/words.ts';
import { inFrontOf, type Report, type StepReport } from './report.ts';

export const worstOf = (statuses: readonly StepStatus[]): StepStatus =>
  statuses.reduce((worst, each) => (STEP_STRICTNESS[each] > STEP_STRICTNESS[worst] ? each : worst), 'passed');

export function statusOf({ facts, reported = 'skipped', grades, rulings }: StepReport): StepStatus {
  if (facts.isSkipped) return 'skipped';
  const results = grades.map(({ result }) => result);
  return worstOf([deriveStepStatusFromCriteria(reported, results), ...rulings.map(({ atMost }) => atMost)]);
}

/** Failed when any step is, and never better than what the model said. */
export const runStatusOf = ({ status, steps }: Report): 'passed' | 'failed' =>
  status === 'failed' || steps.some(step => statusOf(step) === 'failed') ? 'failed' : 'passed';

/** As they are stored, with the reasons in their notes. Steps of which nobody said anything have no result. */
export const stepResultsOf = (report: Report): TestPlanV2StepResult[] =>
  report.steps.filter(hasResult).map(step => {
    const { facts, reported, grades, evidence } = step;
    return {
      stepIndex: facts.index,
      status: statusOf(step),
      note: noteOf(step) || undefined,
      step: facts.step,
      ...(reported && { criteriaResults: grades.map(({ result }) => result) }),
      ...(evidence && { evidence }),
    };
  });

const hasResult = ({ facts, reported, rulings }: StepReport): boolean =>
  facts.isSkipped || reported !== undefined || rulings.length > 0;

/** What the agent has said of a step that did not end as it thought must not read like one more reason. */
function noteOf(step: StepReport): string {
  const { note, reported } = step;
  const reasons = reasonsOf(step);
  const isOverruled = reasons.length > 0 && reported !== undefined && reported !== statusOf(step);
  return inFrontOf(isOverruled && note ? `The agent's own words: ${note}` : note, ...reasons);
}

/** Why a step has ended as it has, where the model does not say so itself. */
function reasonsOf(step: StepReport): string[] {
  const status = statusOf(step);
  const rulings = step.rulings.filter(({ atMost }) => atMost === status);
  if (rulings.length > 0 || status === step.reported) return rulings.map(({ because }) => because);
  return step.grades.flatMap(({ refusal, result: { check, passed, unauthored } }) =>
    passed || unauthored ? [] : (refusal?.because ?? `"${check}" was graded as failed.`),
  );
}

// ---- In a sentence

/** The model's own words come last: it may praise a run that has failed. */
export function summaryOf({ headlines, summary, steps }: Report): string {
  const failures = steps.flatMap(headlinesOf);
  const sentences = [...headlines, ...new Set(failures)];
  return sentences.length > 0 ? inSentences(sentences) + AGENT_SUMMARY + summary : summary;
}

const isRefused = (step: StepReport): boolean => step.reported !== 'failed' && statusOf(step) === 'failed';

function headlinesOf(step: StepReport): string[] {
  const status = statusOf(step);
  const own = step.rulings.flatMap(({ atMost, headline }) => (atMost === status && headline) || []);
  if (own.length > 0 || status !== 'failed') return own;
  const reasons = isRefused(step) ? reasonsOf(step) : [step.note || failuresIn(step)];
  return [`Failed: step ${step.facts.index}. ${reasons.join(' ')}`.trim()];
}

/** As the model has found them. */
export const failuresIn = ({ grades }: StepReport): string =>
  grades
    .filter(({ result }) => !result.passed)
    .map(({ result: { check, note } }) =>
      [`"${check}" was graded as failed.`, note].filter(Boolean).join(' '),
    )
    .join(' ');

export const numbersOf = (steps: readonly StepReport[]): string =>
  steps.map(({ facts }) => facts.index).join(', ');
