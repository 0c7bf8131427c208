/*
 * Decides from a plan's title how its replayed run ends, and works out the step results that
 * belong to this ending. `recordedRunFor` picks the ending from a table, and `stepResultsOf`
 * applies it to the steps, with `gradeOf` for each criterion of a judged step. An ending without a
 * verdict leads to results that tell just how far the run came. Nothing is kept between calls.
 */
import type {
  CriterionResult,
  PlanCriterion,
  RunTerminationReason,
  StepStatus,
  TestPlanRecord,
  TestPlanV2Run,
  TestPlanV2StepResult,
} from '@zorvanta/shared-types';

/** How a run ends. */
export interface RecordedRun {
  /** Plans run this way whose title contains this word. */
  word: string;
  status: Exclude<TestPlanV2Run['status'], 'running'>;
  terminationReason: RunTerminationReason;
  summary?: string;
  errorMessage?: string;
  /** Of the plan's last verify step, or of the last step when it has none. The others pass. */
  verdict?: StepStatus;
  /** The run ends at its middle, and nobody judges its steps. */
  isCutShort?: true;
  /** It does not begin, and this is why. */
  refusal?: string;
  /** It goes on until somebody stops it. */
  isEndless?: true;
  /** What a check showed in place of the expected value, in another form. */
  healed?: string;
}

/**
 * Stands outside the table below: its empty word is contained in every title and would match there
 * too.
 */
const PASSED: RecordedRun = {
  word: '',
  status: 'passed',
  terminationReason: 'completed',
  summary: 'All steps work as described.',
  verdict: 'passed',
};

/**
 * The first entry whose word is in the title wins, so the order counts: "Warn if the payment
 * fails" contains both "warn" and "fail" and ends as failed. Words must be in lower case, because
 * the title is lowered before the comparison.
 */
export const RECORDED_RUNS: readonly RecordedRun[] = [
  {
    word: 'fail',
    status: 'failed',
    terminationReason: 'completed',
    summary: 'The cart does not keep the right quantity.',
    verdict: 'failed',
  },
  {
    word: 'warn',
    status: 'passed',
    terminationReason: 'completed',
    summary: 'The order went through. One optional check did not hold.',
    verdict: 'warning',
  },
  {
    word: 'heal',
    status: 'passed',
    terminationReason: 'completed',
    summary: 'All steps work. One price is written in another way now.',
    verdict: 'passed',
    healed: 'EUR 24.00',
  },
  {
    word: 'block',
    status: 'blocked',
    terminationReason: 'blocked_by_issue',
    summary: 'The shop asks for a code that was sent to a phone.',
    isCutShort: true,
  },
  {
    word: 'halt',
    status: 'blocked',
    terminationReason: 'supervisor_halted',
    summary: 'The agent tried the same button again and again.',
    isCutShort: true,
  },
  {
    word: 'dead button',
    status: 'failed',
    terminationReason: 'control_unresponsive',
    summary: 'The button "Place order" does nothing.',
    isCutShort: true,
  },
  {
    word: 'blind',
    status: 'error',
    terminationReason: 'browser_unobservable',
    errorMessage: 'The browser stopped showing the page.',
    isCutShort: true,
  },
  {
    word: 'error',
    status: 'error',
    terminationReason: 'error',
    errorMessage: 'The connection to the model provider was refused. Check your network and try again.',
    isCutShort: true,
  },
  { word: 'refuse', status: 'error', terminationReason: 'error', refusal: 'Gemini API key not set' },
  { word: 'slow', status: 'cancelled', terminationReason: 'user_stopped', isEndless: true },
];

export function recordedRunFor({ title }: Pick<TestPlanRecord, 'title'>): RecordedRun {
  const words = title.toLowerCase();
  return RECORDED_RUNS.find(({ word }) => words.includes(word)) ?? PASSED;
}

/** `reached` is the last step that the run came to, counted from 1. */
export function stepResultsOf(
  { steps }: TestPlanRecord,
  run: RecordedRun,
  { runId, reached }: { runId: string; reached: number },
): TestPlanV2StepResult[] {
  // Endings that are cut short or endless have no verdict, and neither has the ending of a run
  // that was stopped.
  const { verdict } = run;
  const isUnjudged = !verdict;
  // Gives -1 when no step is a verify step, and then the last step decides. For action, verify,
  // action it gives 1, so the second step gets the verdict and the other two pass.
  const judged = steps.findLastIndex(({ type }) => type === 'verify');
  const decisive = judged < 0 ? steps.length - 1 : judged;
  return steps.map((step, position) => {
    const stepIndex = position + 1;
    if (isUnjudged) {
      // Spreading `false` adds nothing, so steps that were not reached have no `reached` field at
      // all. With 4 steps and `reached` 2, the statuses are skipped, warning, skipped, skipped,
      // and the first two carry `reached: true`. With `reached` 0, all are skipped.
      const wasReached = stepIndex <= reached && { reached: true };
      const status = stepIndex === reached ? 'warning' : 'skipped';
      return { stepIndex, synthesized: true, status, ...wasReached };
    }
    const status = position === decisive ? verdict : 'passed';
    // A step without criteria keeps `undefined` here. The healed value goes to the criteria of the
    // deciding step alone.
    const criteriaResults = step.criteria?.map((criterion, place) =>
      gradeOf(criterion, { place, status, runId, healed: position === decisive ? run.healed : undefined }),
    );
    const note = status === 'failed' ? 'The page shows "2 items" and not "3 items".' : undefined;
    return { stepIndex, status, step, note, criteriaResults };
  });
}

interface Grade {
  place: number;
  status: StepStatus;
  runId: string;
  healed?: string;
}

function gradeOf(
  { check, strict = true, grounding, expectedValue }: PlanCriterion,
  { place, status, runId, healed }: Grade,
): CriterionResult {
  // A failed or warning step fails by its first criterion, and its further ones pass. So a step
  // with three criteria shows one that failed and two that hold.
  const passed = status === 'passed' || place > 0;
  const observed = passed ? (expectedValue ?? '€24.00') : '2 items';
  const envKey = 'shop.test';
  // For a healed value of "EUR 24.00" the evidence is "Total: EUR 24.00", while `observed` still
  // holds the old form, which the proposal falls back to when the criterion has no grounding.
  const evidence = `Total: ${healed ?? observed}`;
  return {
    check,
    strict,
    passed,
    observed: healed ?? observed,
    criterionIndex: place + 1,
    ...(!passed && { note: 'The page shows "2 items".' }),
    ...(passed &&
      !healed && {
        groundingObservation: {
          value: observed,
          evidence,
          envKey,
          runId,
          observedAt: new Date().toISOString(),
        },
      }),
    ...(healed && {
      healed: true,
      driftVerdict: 'cosmetic',
      healProposal: { fromValue: grounding?.value ?? observed, toValue: healed, evidence, envKey },
    }),
  };
}
