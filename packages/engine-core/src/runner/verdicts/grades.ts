// Every check of the plan gets its own grade, and no others count.
import { isStrict, type PlanCriterion } from '@zorvanta/shared-types';
import { killSwitchEnabled, zeroGradeVerifyBounceEnabled } from '../../ground/featureFlags.ts';
import { crossStepPinSubstantiated, pinOf } from '../../plans/pinnedValues.ts';
import { contentTokens, criteriaOf } from '../../plans/planCriteria.ts';
import type { Grade, Report, SendBack, Stage, StepReport } from './report.ts';
import { statusOf } from './rulings.ts';

/**
 * A skipped step counts as having no checks, so no grade is missing there and stray grades on it
 * are no offence.
 */
const checksOf = ({ facts }: StepReport): readonly PlanCriterion[] =>
  facts.isSkipped ? [] : criteriaOf(facts.step);

/** The checks without a grade, by their number. */
function ungradedIn(step: StepReport): number[] {
  // Criterion numbers start at 1 while positions start at 0. With three checks and grades for 1
  // and 3, this gives [2]. A grade counts by its number alone, so one whose words speak of another
  // check still fills its place.
  const graded = new Set(step.grades.map(({ result }) => result.criterionIndex));
  return checksOf(step).flatMap((_, position) => (graded.has(position + 1) ? [] : position + 1));
}

// ---- Grades that belong to no check, or to another one

export const refuseInventedChecks: Stage = report => {
  // Asks the agent to correct its numbers as long as the report may still be sent back for this
  // reason. After that the grades stay, and are marked or relabelled so that they can be told from
  // proper ones.
  if (!killSwitchEnabled('CRITERIA_CONTAINMENT')) return undefined;
  const planned = report.steps.flatMap(checksOf);
  const offences = report.steps.flatMap(step => {
    // Two kinds offend: a grade whose number led to no check, and one whose number led to a check
    // that its words do not speak of.
    const grades = step.grades.filter(grade => !grade.criterion || isMiscounted(grade, planned));
    return checksOf(step).length > 0 && grades.length > 0 ? [{ step, grades }] : [];
  });
  if (offences.length === 0) return undefined;
  if (report.maySendBack('unauthored_criterion_grades')) return askForNumbers(offences);
  for (const { step, grades } of offences) {
    // While a check of the step still lacks a grade, a grade without a check may have been meant
    // for it, so it is marked as unauthored only where no gap is left.
    const isComplete = ungradedIn(step).length === 0;
    for (const { criterion, named = '', result } of grades) {
      if (!criterion && isComplete) result.unauthored = true;
      if (!criterion) continue;
      // The result shows the words of the grade instead of the check that its number points to,
      // which they do not describe.
      result.check = named;
      // Nobody knows which check has failed, so it may be one that has to pass.
      if (!result.passed) result.strict = true;
    }
  }
  return undefined;
};

/**
 * Models count from 0, or across steps. Then the number leads to a check of which the grade's words say nothing, while they
 * clearly speak of another one.
 */
function isMiscounted({ criterion, named = '' }: Grade, planned: readonly PlanCriterion[]): boolean {
  // All conditions must hold: more than one content word, none shared with the check under this
  // number, and at least two shared with a single check anywhere in the plan. So a grade numbered
  // 2 that has two words of check 3 and none of check 2 is miscounted, while one shared word with
  // check 2 is enough to let it stand.
  const words = contentTokens(named);
  const speaksOf = ({ check }: PlanCriterion, atLeast: number) =>
    [...contentTokens(check)].filter(word => words.has(word)).length >= atLeast;
  return (
    !!criterion && words.size > 1 && !speaksOf(criterion, 1) && planned.some(check => speaksOf(check, 2))
  );
}

function askForNumbers(offences: readonly { step: StepReport; grades: readonly Grade[] }[]): SendBack {
  const steps = offences.map(({ step, grades }) => {
    // A miscounted grade is cited with its words, since its number alone would look valid to the
    // agent.
    const references = grades.map(({ reference, criterion, named }) =>
      criterion ? `${reference} for "${named}"` : reference,
    );
    return `step ${step.facts.index} has criteria 1..${checksOf(step).length}, but you graded ${references.join(', ')}`;
  });
  return {
    reason: 'unauthored_criterion_grades',
    response: {
      offendingStepIndexes: offences.map(({ step }) => step.facts.index),
      instruction: `Your run_complete referenced criteria the test plan does not have — ${steps.join('; ')}. Every criteriaResults entry must carry a criterionIndex that the plan actually printed for that step (the number in front of the bullet) and a stepIndex equal to its step's. Resubmit run_complete using only those numbers. You cannot add a criterion: if you observed a problem the plan does not check for, say so in the step note or report it as an issue instead of grading it as a criterion.`,
    },
  };
}

// ---- Checks without a grade

interface Gap {
  step: StepReport;
  number: number;
  criterion: PlanCriterion;
  /** The earlier step under which the model has graded it. */
  source?: number;
}

export const refuseUngradedChecks: Stage = report => {
  // The gaps of all steps are gathered, with their sources, before any is filled. Filling adds
  // passed grades, and a source searched for afterwards could rest on one of those instead of on a
  // grade that the agent gave.
  const gaps = report.steps.filter(step => claimsToHold(report, step)).flatMap(step => gapsOf(report, step));
  // A gap is settled if only verify steps lie between its source and its own step. With source 2
  // and step 5, steps 3 and 4 must both be verify steps; one action among them leaves the gap
  // open.
  const open = gaps.filter(gap => !isSettledBefore(report, gap));
  const steps = new Set(open.map(({ step }) => step));
  // Another step that has failed decides the run anyway.
  const isDecided = report.steps.some(step => !steps.has(step) && statusOf(step) === 'failed');
  // Only a run that would otherwise pass is sent back. In the other cases the gaps are filled
  // below, without asking the agent.
  const isWorthIt = report.status === 'passed' && !isDecided && zeroGradeVerifyBounceEnabled();
  if (open.length > 0 && isWorthIt && report.maySendBack('ungraded_verify_criteria')) {
    return askForGrades([...steps], open);
  }
  for (const gap of gaps) fill(report, gap);
  return undefined;
};

/** In a run that passes, a warning has to say which check it is about. */
const claimsToHold = ({ status }: Report, { reported }: StepReport): boolean =>
  reported === 'passed' || (reported === 'warning' && status === 'passed');

const gapsOf = (report: Report, step: StepReport): Gap[] =>
  ungradedIn(step).map(number => {
    // The number came from this same list of checks, so the lookup cannot miss.
    const criterion = checksOf(step)[number - 1]!;
    return { step, number, criterion, source: sourceOf(report, step, criterion) };
  });

function sourceOf(
  { run, steps }: Report,
  { facts }: StepReport,
  criterion: PlanCriterion,
): number | undefined {
  const { tokenValues } = run;
  const pin = pinOf(criterion, tokenValues);
  // Only a strict check with a pinned value can borrow a grade from another step; for others the
  // gap stays without a source.
  if (!pin || !isStrict(criterion) || !killSwitchEnabled('PIN_CROSS_STEP_SUBSTANTIATION')) return undefined;
  // The check finds itself here, so one hit is normal. Two mean that the plan asks for the same
  // words and value twice, and a grade could not be told to belong to one or the other.
  const twins = steps
    .flatMap(checksOf)
    .filter(each => each.check === criterion.check && pinOf(each, tokenValues) === pin);
  if (twins.length > 1) return undefined;
  const grades = steps.flatMap(step =>
    step.grades.map(({ said, named, result, criterion: own }) => {
      // The words that the agent gave come before those of the planned check, and isBound tells
      // whether the number of the grade led to a check at all.
      const { index } = step.facts;
      return {
        ...said,
        check: named || result.check,
        step: index,
        stepNote: step.note,
        isBound: own !== undefined,
      };
    }),
  );
  return crossStepPinSubstantiated(criterion, facts.index, grades, tokenValues);
}

/** Nothing has been done to the app since the step under which it was graded. */
const isSettledBefore = ({ run }: Report, { source, step }: Gap): boolean =>
  source !== undefined && run.steps.slice(source, step.facts.index - 1).every(({ isVerify }) => isVerify);

/** What the agent has passed as a whole the judge of passes compares check by check, whether it has spoken of them or not. */
function fill(report: Report, gap: Gap): void {
  // There are three outcomes, and each adds a passed grade. Without a source the grade is marked
  // as forgotten. With a settled source it stands as it is. With a source that an action may have
  // outdated, the step is also held to a warning.
  const { step, number: criterionIndex, criterion, source } = gap;
  const { check } = criterion;
  const pin = pinOf(criterion, report.run.tokenValues);
  const isSettled = isSettledBefore(report, gap);
  const isForgotten = source === undefined;
  const note = isForgotten
    ? 'The agent has passed this step without a word on this check.'
    : `Pinned expectation "${pin}" was ${isSettled ? "graded and substantiated in an earlier step of this run; attributed here to keep this step's verdict correct" : 'substantiated by an earlier-step grade; not re-verified at this step'}.`;
  step.grades.push({
    criterion,
    reference: '',
    said: { passed: true, note: undefined, observed: undefined },
    result: { check, strict: isStrict(criterion), passed: true, note, criterionIndex },
    isForgotten,
  });
  // A forgotten check gets no ruling here; its mark is what sets it apart from a check that was
  // graded.
  if (isForgotten || isSettled) return;
  const because = `Verdict withheld (cross-step substantiation): pinned expectation "${pin}" substantiated by an earlier-step grade; not re-verified at this step.`;
  step.rulings.push({ by: 'refuseUngradedChecks', atMost: 'warning', because });
}

function askForGrades(steps: readonly StepReport[], gaps: readonly Gap[]): SendBack {
  const missing = steps.map(step => {
    const checks = checksOf(step);
    // Only open gaps are listed. If none of three checks has a grade but the third is settled by
    // an earlier step, the text says "did not grade 1, 2"; "graded none of them" needs all three
    // to be open.
    const numbers = gaps.flatMap(gap => (gap.step === step ? gap.number : []));
    const which =
      numbers.length === checks.length ? 'graded none of them' : `did not grade ${numbers.join(', ')}`;
    return `step ${step.facts.index} is a verify step with criteria 1..${checks.length} printed in the plan, but your run_complete ${which}`;
  });
  return {
    reason: 'ungraded_verify_criteria',
    response: {
      offendingStepIndexes: steps.map(({ facts }) => facts.index),
      instruction: `Your run_complete reported verify step(s) as passed without grading all of their printed criteria — ${missing.join('; ')}. Resubmit run_complete with a criteriaResults entry (stepIndex, criterionIndex, passed, and note/observed with the evidence you saw) for EVERY printed criterion of those steps, including step(s) you already reported.`,
    },
  };
}
