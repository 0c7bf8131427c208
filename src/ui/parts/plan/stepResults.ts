// What a run says of the steps of its plan. The plan may have changed since.
import { sanitizeProviderErrorText } from '@zorvanta/platform';
import {
  type ChatMessage,
  type CriterionResult,
  deriveStepStatusFromCriteria,
  isRecord,
  isStrict,
  type PlanCriterion,
  type PlanStep,
  type StepStatus,
  type TestPlanRunStatus,
  type TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import type { GalleryScreenshot } from '../media/ScreenshotGallery.tsx';
import { matchInOrder } from './matchInOrder.ts';

export const displayedStepStatus = ({ status, criteriaResults }: TestPlanV2StepResult): StepStatus =>
  deriveStepStatusFromCriteria(status, criteriaResults);

// ---- Which result belongs to which step

export type StepResultMap = ReadonlyMap<number, TestPlanV2StepResult>;

/**
 * By the step's place in the plan, from 0. Steps may have been added, moved and edited since: a result goes with its step.
 * A pass says nothing of a step that expects something else now, and a failure is shown whatever has become of its words.
 */
export function mapStepResultsToSteps(
  steps: readonly PlanStep[],
  results: readonly TestPlanV2StepResult[] = [],
): StepResultMap {
  const placed = new Map<number, TestPlanV2StepResult>();
  const put = (result: TestPlanV2StepResult, place = -1) => {
    const isFree = place in steps && !placed.has(place);
    if (isFree) placed.set(place, result);
    return isFree;
  };
  const ordered = inOrder(results);
  const textOf = ({ step }: TestPlanV2StepResult) => step?.text;
  const [told, wordless] = [ordered.filter(textOf), ordered.filter(result => !textOf(result))];
  const texts = steps.map(({ text }) => text);
  const stayed = matchInOrder(
    told.map(result => textOf(result)!),
    texts,
  );
  for (const [from, to] of stayed) put(told[from]!, to);
  for (const result of wordless) put(result, placeOf(result) ?? results.indexOf(result));
  for (const result of told.filter((_, place) => !stayed.has(place))) {
    const isMoved = put(
      result,
      texts.findIndex((text, place) => text === textOf(result) && !placed.has(place)),
    );
    if (!isMoved && displayedStepStatus(result) !== 'passed') put(result, placeOf(result));
  }
  return new Map([...placed].filter(([place, result]) => !isOutdatedPass(steps[place]!, result)));
}

const isOutdatedPass = (step: PlanStep, result: TestPlanV2StepResult): boolean =>
  displayedStepStatus(result) === 'passed' &&
  result.step !== undefined &&
  expectationsOf(result.step) !== expectationsOf(step);

const expectationsOf = ({ criteria = [] }: PlanStep): string =>
  JSON.stringify(criteria.map(({ check, expectedValue }) => [check, expectedValue]));

/** Whether the results are those of other steps. A run may leave single actions out, and may sign in with another account. */
export function hasPlanChangedSince(
  steps: readonly PlanStep[],
  results: readonly TestPlanV2StepResult[] = [],
): boolean {
  if (results.length === 0 || results.some(({ step }) => !step)) return false;
  const placed = mapStepResultsToSteps(steps, results);
  const kept = new Set(placed.values());
  if (results.some(result => result.step!.type !== 'setup' && !kept.has(result))) return true;
  const isCheck = ({ type, criteria = [] }: PlanStep) => type === 'verify' || criteria.length > 0;
  if (steps.some((step, place) => isCheck(step) && !placed.has(place))) return true;
  const leftOut = Math.max(...results.map(({ stepIndex }) => stepIndex)) - results.length;
  return Math.max(...placed.keys()) + 1 - placed.size > leftOut;
}

/** Older results may lack their number. */
const placeOf = ({ stepIndex }: Partial<TestPlanV2StepResult>): number | undefined =>
  typeof stepIndex === 'number' ? stepIndex - 1 : undefined;

const inOrder = (results: readonly TestPlanV2StepResult[]): TestPlanV2StepResult[] =>
  results.toSorted((a, b) => (placeOf(a) ?? Infinity) - (placeOf(b) ?? Infinity) || 0);

/** Empty when the results do not tell of a whole run. */
export function stepsAsExecuted(results: readonly TestPlanV2StepResult[]): PlanStep[] {
  const ordered = inOrder(results);
  const isWhole = ordered.every((result, place) => placeOf(result) === place && result.step);
  return isWhole ? ordered.map(({ step }) => step!) : [];
}

export interface DisplayedSteps {
  steps: PlanStep[];
  /** They are the steps of the run, and not those of the plan as it is now. */
  asExecuted: boolean;
  /** The run ended before anything was graded. */
  synthesized: boolean;
}

export function resolveDisplayedSteps(
  planSteps: readonly PlanStep[] = [],
  results: readonly TestPlanV2StepResult[] = [],
): DisplayedSteps {
  const synthesized = results.length > 0 && results.every(result => result.synthesized);
  const executed = stepsAsExecuted(results);
  if (executed.length > 0 && executed.length >= planSteps.length) {
    return { steps: executed, asExecuted: true, synthesized };
  }
  const steps = planSteps.length > 0 ? [...planSteps] : inOrder(results).flatMap(({ step }) => step ?? []);
  return { steps, asExecuted: false, synthesized };
}

// ---- The picture that shows a failure

export interface RunScreenshot {
  messageId?: string;
  /** Counted from 1. */
  stepIndex?: number;
  stepText?: string;
}

export type StepScreenshot = RunScreenshot & GalleryScreenshot;

/** Which step each of a run's pictures belongs to, as the end of the run tells it. */
export function screenshotStepIndexes(
  messages: readonly ChatMessage[],
  count: number,
): (number | undefined)[] {
  const end = messages.find(
    ({ actionName, actionArgs }) => actionName === 'run_complete' && Array.isArray(actionArgs?.screenshots),
  );
  const entries = (end?.actionArgs?.screenshots ?? []) as unknown[];
  return Array.from({ length: count }, (_, place) => {
    const entry = entries.length === count ? entries[place] : undefined;
    return isRecord(entry) && typeof entry.stepIndex === 'number' ? entry.stepIndex : undefined;
  });
}

/** The place of the picture that the step was graded from, or else of the likeliest one; -1 when there are none. */
export function stepScreenshotIndex(
  screenshots: readonly RunScreenshot[],
  result: Pick<TestPlanV2StepResult, 'evidence'>,
  stepText: string,
  stepNumber: number,
): number {
  const id = result.evidence?.screenshotId;
  const graded = id ? screenshots.findIndex(({ messageId }) => messageId === id) : -1;
  return graded >= 0 ? graded : findStepEvidenceIndex(screenshots, stepText, stepNumber);
}

export function findStepEvidenceIndex(
  screenshots: readonly RunScreenshot[],
  stepText: string,
  stepNumber: number,
): number {
  const latest = (fits: (screenshot: RunScreenshot) => boolean) => screenshots.findLastIndex(fits);
  const candidates = [
    latest(({ stepIndex }) => stepIndex === stepNumber),
    latest(screenshot => screenshot.stepText === stepText),
    latest(({ stepIndex }) => stepIndex !== undefined && stepIndex <= stepNumber),
  ];
  return candidates.find(place => place >= 0) ?? screenshots.length - 1;
}

// ---- What went wrong

export interface StepFailureLine {
  expected?: string;
  actual?: string;
}

const ACTUAL_LABEL = /^actual(?:\s+(?:text|values?))?\s*[:\-—]\s*/i;

export const withoutWarningNote = (check: string): string => check.replace(/ \(warning only\)$/, '');

export function stepFailureLines({ criteriaResults = [], note }: TestPlanV2StepResult): StepFailureLine[] {
  const missed = criteriaResults.filter(({ passed }) => !passed);
  if (missed.length > 0) {
    return missed.map(({ check, note: seen }) => ({
      expected: withoutWarningNote(check),
      actual: sanitizeProviderErrorText(seen)?.replace(ACTUAL_LABEL, ''),
    }));
  }
  const actual = sanitizeProviderErrorText(note);
  return actual ? [{ actual }] : [];
}

/** The grade of a check of the plan; `place` from 0, among `count` checks of the step. */
export function criterionResultFor(
  { check }: PlanCriterion,
  place: number,
  count: number,
  result: TestPlanV2StepResult | undefined,
): CriterionResult | undefined {
  const grades = result?.criteriaResults ?? [];
  if (grades.some(({ criterionIndex }) => typeof criterionIndex === 'number')) {
    return grades.find(({ criterionIndex }) => criterionIndex === place + 1);
  }
  const sameText = grades.find(grade => grade.check === check || withoutWarningNote(grade.check) === check);
  return sameText ?? (grades.length === count ? grades[place] : undefined);
}

export type CriterionAdvisoryState = 'strict' | 'advisory' | 'advisory-failed';

export function criterionAdvisoryState(
  ...[criterion, place, count, result]: Parameters<typeof criterionResultFor>
): CriterionAdvisoryState {
  if (isStrict(criterion)) return 'strict';
  const grade = criterionResultFor(criterion, place, count, result);
  return grade?.passed === false ? 'advisory-failed' : 'advisory';
}

/** Whether a check says its expected value itself, with or without quotation marks. */
export function expectedValueInCheck(check: string, expected: string): boolean {
  const comparable = (text: string) => text.toLowerCase().replace(/\s+/g, ' ').trim();
  const value = comparable(expected.trim().replace(/^["'`“”‘’](.*)["'`“”‘’]$/s, '$1'));
  return value !== '' && comparable(check).includes(value);
}

// ---- A run in one line

export interface StepResultSummaryCounts {
  evaluated: number;
  passed: number;
  failed: number;
  warnings: number;
}

export function countStepResults(results: readonly TestPlanV2StepResult[]): StepResultSummaryCounts {
  const graded = results.filter(({ synthesized }) => !synthesized).map(displayedStepStatus);
  const count = (status: StepStatus) => graded.filter(each => each === status).length;
  return {
    evaluated: graded.length - count('skipped'),
    passed: count('passed'),
    failed: count('failed'),
    warnings: count('warning'),
  };
}

/** Nothing for a run without a verdict, and nothing that would contradict it: "All 3 steps passed" says too much of one that was stopped. */
export function formatStepResultSummary(
  runStatus: TestPlanRunStatus,
  results: readonly TestPlanV2StepResult[] = [],
): string | undefined {
  const { evaluated, passed, failed, warnings } = countStepResults(results);
  if (evaluated === 0 || runStatus !== (failed > 0 ? 'failed' : 'passed')) return undefined;
  if (failed > 0) return `${failed} of ${evaluated} steps failed`;
  if (warnings === 0) return `All ${evaluated} steps passed`;
  return `${passed} of ${evaluated} steps passed, ${warnings} warning${warnings === 1 ? '' : 's'}`;
}
