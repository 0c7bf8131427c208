// What is told of a run that ended before anybody graded it: why, how far it came, and that this is no pass.
import type { PlanStep, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { clipped } from '../reading/words.ts';

/** Whatever else can end a run has words of its own. */
export const DEFAULT_BLOCKED_SUMMARY =
  'Run ended without a verdict. The agent ended its turn without a report on the steps, so nothing was judged. Run the plan again.';
export const UNEXECUTED_STEP_NOTE =
  'Never executed — the run ended before reaching this step, so it has no pass/fail verdict.';

export interface BlockedRun {
  reason: 'max_iterations' | 'slow_site' | 'browser_unobservable' | 'control_unresponsive';
  steps: readonly PlanStep[];
  /** The step at which it stopped, from 1; none when it never reached one. */
  currentStep: number | undefined;
  maxIterations?: number;
  /** What the browser or the loop said, in sentences. */
  detail?: string;
}

export function buildBlockedSummary(run: BlockedRun): string {
  const { what, so } = EXPLANATIONS[run.reason];
  const limit = run.maxIterations ? ` of ${run.maxIterations} iterations` : '';
  const detail = run.reason === 'max_iterations' ? '' : run.detail?.trim();
  return [what.replace('{limit}', limit), detail, ...progressOf(run), so].filter(Boolean).join(' ');
}

const EXPLANATIONS: Readonly<Record<BlockedRun['reason'], { what: string; so: string }>> = {
  max_iterations: {
    what: 'Run hit the iteration ceiling{limit} before reaching a verdict — the agent kept acting but never completed the plan (a common signature when the app under test stalls mid-task).',
    so: 'This is NOT a pass: the run is reported as blocked because it stopped short of a verdict.',
  },
  control_unresponsive: {
    what: 'A control on the page did not respond — it reported every click as successful and changed nothing on the page, so the test could not get past it.',
    so: 'This is NOT a pass, and it is NOT the agent getting stuck: an unresponsive control is a defect in the app under test.',
  },
  browser_unobservable: {
    what: "The test browser stopped being observable — it kept executing the page's script but stopped producing new frames, so the agent could no longer see the page it was acting on and the run was stopped rather than allowed to continue blind.",
    so: 'This is NOT a pass, and it is NOT a fault in your app: it is a failure in our browser capture. Re-running the plan is the right next step.',
  },
  slow_site: {
    what: 'The app under test was too slow to respond, so the run stopped before reaching a verdict.',
    so: 'This is NOT a pass: it reflects target-app slowness, not a completed test.',
  },
};

const LONGEST_STEP_TEXT = 119;

function progressOf({ steps, currentStep = 0 }: BlockedRun): string[] {
  if (steps.length === 0) return [];
  const reached = Math.min(Math.max(currentStep, 0), steps.length);
  const text = clipped(steps[reached - 1]?.text ?? '', LONGEST_STEP_TEXT);
  return [
    `${reached}/${steps.length} steps reached; no per-step verdict was graded before the run stopped.`,
    text ? `Last step reached: ${reached} ("${text}").` : 'No step was reached before the run stopped.',
  ];
}

// ---- The rows of such a run

type Rows = readonly TestPlanV2StepResult[];

/** The last step that the run reached, from 1. */
export function synthesizedStopBoundary(rows: Rows): number | undefined {
  const reached = rows.filter(row => row.reached || row.status === 'warning');
  return reached.length > 0 ? Math.max(...reached.map(({ stepIndex }) => stepIndex)) : undefined;
}

/** Whether the rows hold nothing but their numbers, as for a run that never got to its plan. */
export const isSlimSynthesizedRecord = (rows: Rows): boolean =>
  rows.length > 0 &&
  rows.every(
    ({ synthesized, step, note, status }) => synthesized && !step && (!note || status === 'warning'),
  );
