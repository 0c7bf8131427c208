// What the model has written, as one entry for each step of the plan, with every grade bound to the check it is about.
import { isStrict, STEP_STATUSES, type StepStatus } from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext } from '../../contracts/loop.ts';
import { detectNarrativeObservedValue } from '../../grading/notes/narrativeValue.ts';
import { readJsonAnswer } from '../../llm/jsonAnswer.ts';
import { pinOf } from '../../plans/pinnedValues.ts';
import {
  bindGrades,
  criteriaOf,
  describeCriterionReference,
  type ReportedGrade,
} from '../../plans/planCriteria.ts';
import { inSentences, textOf } from '../../reading/words.ts';
import { textArgument } from '../../runtime/toolAnswer.ts';
import type { PlanRun, StepFacts } from '../planRun.ts';
import { type Grade, inFrontOf, Report, type StepReport } from './report.ts';
import { worstOf } from './rulings.ts';

interface WrittenGrade extends ReportedGrade {
  passed?: unknown;
  note?: unknown;
  observed?: unknown;
}

interface Entry {
  step: number;
  status: StepStatus;
  note: string;
  grades: WrittenGrade[];
}

export function readReport(run: PlanRun, { args }: ToolCall, context: ToolCallContext): Report {
  const entries = listOf(args.stepResults).map(readEntry);
  // The plan has no place for them, but what is broken is broken.
  const strayFailures = entries.filter(({ step, status }) => !run.step(step) && status === 'failed');
  const report = new Report({
    run,
    context,
    status: readStatus(args.status) === 'passed' && strayFailures.length === 0 ? 'passed' : 'failed',
    summary: textOf(args.summary),
    reflection: textArgument(args.reflection),
    steps: run.steps.map(facts =>
      readStep(
        run,
        facts,
        entries.filter(({ step }) => step === facts.index),
      ),
    ),
  });
  for (const { step, note } of strayFailures) {
    report.headlines.push(`Failed: step ${step}, which is not part of the plan. ${note}`.trim());
  }
  return report;
}

/** Who has seen the app fail knows the verdict, whatever else the plan needs from the user. */
export function failedReportIn({ args, ...call }: ToolCall): ToolCall | undefined {
  const steps = listOf(args.failedSteps);
  if (steps.length === 0) return undefined;
  const summary = inSentences([textArgument(args.obstacle), textArgument(args.question)]);
  const failed = steps.map(step => ({ ...step, status: 'failed' }));
  const isFailed = steps.some(({ stepIndex }) => unquoted(stepIndex) === unquoted(args.stepIndex));
  const open = { stepIndex: args.stepIndex, status: 'skipped', note: textArgument(args.obstacle) };
  const stepResults = isFailed ? failed : [...failed, open];
  return { ...call, name: 'run_complete', args: { status: 'failed', summary, stepResults } };
}

// Some models put lists, numbers and truth values in quotes, and a sound app must not fail for that.

function listOf(value: unknown): Record<string, unknown>[] {
  const list = typeof value === 'string' ? readJsonAnswer(value) : value;
  return Array.isArray(list) ? list.filter(entry => typeof entry === 'object' && entry !== null) : [];
}

const unquoted = (value: unknown): unknown =>
  typeof value === 'string' && /^(?:true|[1-9]\d*)$/i.test(value) ? JSON.parse(value.toLowerCase()) : value;

const SHORTEST = 'pass'.length;

/** Also in capitals or cut short: "PASS". */
export function readStatus(written: unknown): StepStatus | undefined {
  const word = textOf(written).trim().toLowerCase();
  return word.length < SHORTEST ? undefined : STEP_STATUSES.find(status => status.startsWith(word));
}

function readEntry(
  { stepIndex, status, note, criteriaResults }: Record<string, unknown>,
  position: number,
): Entry {
  const step = Number(stepIndex ?? position + 1);
  return {
    step,
    // Whatever else it may mean, it is no pass.
    status: status === undefined ? 'passed' : (readStatus(status) ?? 'warning'),
    note: textOf(note),
    grades: listOf(criteriaResults).map(({ passed, criterionIndex, ...grade }) => ({
      ...grade,
      passed: unquoted(passed),
      criterionIndex: unquoted(criterionIndex),
    })),
  };
}

/** Models report a step twice when they come back to it. The worse news counts. */
function readStep(run: PlanRun, facts: StepFacts, entries: readonly Entry[]): StepReport {
  const written = entries.flatMap(({ grades }) => grades);
  const criteria = criteriaOf(facts.step);
  const positions = bindGrades(written, criteria, facts.index, run.tokenValues);
  return {
    facts,
    reported: entries.length > 0 ? worstOf(entries.map(({ status }) => status)) : undefined,
    note: inFrontOf('', ...entries.map(({ note }) => note)),
    grades: written.map((grade, index) => readGrade(run, facts, grade, positions[index])),
    rulings: [],
  };
}

function readGrade(
  { tokenValues }: PlanRun,
  { index, step }: StepFacts,
  written: WrittenGrade,
  position: number | undefined,
): Grade {
  const criterion = position === undefined ? undefined : criteriaOf(step)[position];
  const said = {
    passed: written.passed === true,
    note: textOf(written.note) || undefined,
    observed: textOf(written.observed) || undefined,
  };
  const story = detectNarrativeObservedValue(said.observed, pinOf(criterion, tokenValues));
  return {
    criterion,
    reference: describeCriterionReference(written, index),
    said,
    named: textOf(written.check),
    result: {
      // People read it, and some models only name it: "total".
      check: criterion?.check ?? textOf(written.check),
      strict: criterion ? isStrict(criterion) : true,
      ...said,
      ...(position !== undefined && { criterionIndex: position + 1 }),
      ...(story && {
        observedShape: {
          kind: 'narrative',
          reasonCode: story.reasonCode,
          shadow: true,
          markers: story.markers,
        },
      }),
    },
  };
}
