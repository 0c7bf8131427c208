// Values that a plan learns from its runs: what a check showed several times in a row is expected from then on.
import type {
  CriterionGrounding,
  HealProposal,
  PlanCriterion,
  TestPlanRecord,
  TestPlanV2Run,
  TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import { logOf } from '../bridge/telemetry.ts';
import { changeTestPlanAction } from '../projects/testPlans.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { failureText } from '../state/failureText.ts';

/** How many runs in a row must agree. */
const GROUNDING_CONFIRMATIONS = 3;

/** A value that changed its form and not its meaning: the user decides whether the new form is expected. */
export interface HealProposalItem {
  /** Counted from 1. */
  stepIndex: number;
  check: string;
  proposal: HealProposal;
}

export function healProposalsOf(stepResults: readonly TestPlanV2StepResult[] = []): HealProposalItem[] {
  return stepResults.flatMap(({ stepIndex, criteriaResults = [] }) =>
    criteriaResults.flatMap(({ check, healProposal: proposal }) =>
      proposal ? { stepIndex, check, proposal } : [],
    ),
  );
}

/** Nobody is asked twice: whoever has accepted the new form expects it, whenever they come back to the run. */
export const isHealOpen = (
  { steps }: TestPlanRecord,
  { stepIndex, check, proposal }: HealProposalItem,
): boolean =>
  steps[stepIndex - 1]?.criteria?.some(
    criterion =>
      criterion.check === check && criterion.grounding && criterion.grounding.value !== proposal.toValue,
  ) ?? false;

/** Rejects when it cannot be stored, also because the plan has no such check any more. */
export async function acceptHealProposal(testPlanId: string, item: HealProposalItem): Promise<void> {
  let isThere = false;
  const edit = (plan: TestPlanRecord): TestPlanRecord => {
    const edited = withHealedValue(plan, item);
    isThere = edited !== plan;
    return edited;
  };
  await appStore.set(changeTestPlanAction, { testPlanId, edit });
  if (!isThere) throw new Error('The plan has changed, and this check is no longer where it was.');
}

/** Gives back the same plan when it does not have the check, or has learned no value for it. */
export function withHealedValue(
  plan: TestPlanRecord,
  { stepIndex, check, proposal: { toValue: value, evidence } }: HealProposalItem,
): TestPlanRecord {
  const observedAt = new Date().toISOString();
  return withCriteria(plan, (criterion, step) => {
    const { grounding } = criterion;
    if (step !== stepIndex || criterion.check !== check || !grounding) return criterion;
    return { ...criterion, grounding: { ...grounding, value, evidence, observedAt, status: 'confirmed' } };
  });
}

/** Never fails: without what could be learned, the plan stays as it was. */
export async function learnFromRun(run: TestPlanV2Run): Promise<void> {
  const { id, testPlanId, sessionId, stepResults = [] } = run;
  const isNews = stepResults.some(({ criteriaResults = [] }) =>
    criteriaResults.some(({ groundingObservation }) => groundingObservation),
  );
  if (!isNews) return;
  try {
    const listed = await getPlatform().data.testPlanRuns.list({
      testPlanId,
      limit: String(GROUNDING_CONFIRMATIONS + 1),
    });
    const runs = [run, ...listed.filter(other => other.id !== id)];
    await appStore.set(changeTestPlanAction, { testPlanId, edit: plan => withLearnedValues(plan, runs) });
  } catch (error) {
    const details = { error: failureText(error, String(error)) };
    logOf('GroundedExpectations', sessionId)('warn', 'grounding_apply_failed', details);
  }
}

/** Takes the runs newest first. Gives back the same plan when there is nothing new in them. */
export function withLearnedValues(plan: TestPlanRecord, runs: readonly TestPlanV2Run[]): TestPlanRecord {
  return withCriteria(plan, (criterion, step) => {
    const grounding = learnedValue(criterion, step, runs);
    return grounding === criterion.grounding ? criterion : { ...criterion, grounding };
  });
}

function learnedValue(
  { check, grounding: known }: PlanCriterion,
  step: number,
  runs: readonly TestPlanV2Run[],
): CriterionGrounding | undefined {
  const observations = runs.map(run => observationOf(run, step, check));
  const [newest] = observations;
  if (!newest) return known;
  const { value, evidence, envKey, observedAt, runId } = newest;
  const firstOther = observations.findIndex(other => other?.value !== value || other.envKey !== envKey);
  const greens = firstOther < 0 ? observations.length : firstOther;
  const status = greens >= GROUNDING_CONFIRMATIONS ? 'confirmed' : 'candidate';
  // Only the user takes back what counts as expected, unless the plan has gone another way for as long.
  const isExpected = known?.status === 'confirmed' && (status === 'candidate' || envKey === known.envKey);
  // The last record of a run comes more than once.
  const isOld = known?.runId === runId && known.value === value;
  return isExpected || isOld ? known : { value, evidence, envKey, observedAt, runId, greens, status };
}

const observationOf = ({ stepResults = [] }: TestPlanV2Run, step: number, check: string) =>
  stepResults
    .find(({ stepIndex }) => stepIndex === step)
    ?.criteriaResults?.find(result => result.check === check)?.groundingObservation;

/** `edit` gets the step's number, counted from 1. */
function withCriteria(
  plan: TestPlanRecord,
  edit: (criterion: PlanCriterion, step: number) => PlanCriterion,
): TestPlanRecord {
  const steps = plan.steps.map((step, position) => {
    if (step.type !== 'verify' || !step.criteria) return step;
    const criteria = step.criteria.map(criterion => edit(criterion, position + 1));
    return criteria.every((criterion, place) => criterion === step.criteria?.[place])
      ? step
      : { ...step, criteria };
  });
  return steps.every((step, position) => step === plan.steps[position]) ? plan : { ...plan, steps };
}
