// Where a text that never came does not fail its step: the switches of the verdicts decide.
import {
  killSwitchDisabled,
  verifyAgentLiteralAbstainActionShapedEnabled,
  verifyAgentLiteralAbstainEnabled,
  verifyConflictWithholdEnabled,
  verifyLiteralProvenanceStepScopedEnabled,
  verifyPlanLiteralCriteriaDegradeEnabled,
} from '../../../ground/featureFlags.ts';
import { locatePlanLiteralMatch } from '../../../plans/planLiterals.ts';
import type { PlanRun } from '../../planRun.ts';
import type { StepReport } from '../report.ts';
import { isOwnGuess, isShownByGrades } from './otherProof.ts';

/** The agent has put into words of its own what it expected, and the page may say the same in others. */
export function isMereGuess(run: PlanRun, { facts }: StepReport): boolean {
  const { awaited } = facts.openCheck!;
  if (killSwitchDisabled('VERIFY_CONFLICT_RECONCILE') || !verifyAgentLiteralAbstainEnabled()) return false;
  if (!facts.step.criteria?.length && !verifyAgentLiteralAbstainActionShapedEnabled()) return false;
  const isOfOtherStep = locatePlanLiteralMatch(run.plan, awaited, facts.index) !== undefined;
  return isOwnGuess(run, facts, awaited) && (verifyLiteralProvenanceStepScopedEnabled() || !isOfOtherStep);
}

/** The plan's own text is missing, and yet nobody wants that to be more than a warning. */
export const isWithheld = (run: PlanRun, step: StepReport): boolean =>
  verifyConflictWithholdEnabled() ||
  (verifyPlanLiteralCriteriaDegradeEnabled() &&
    !!step.facts.step.criteria?.length &&
    isShownByGrades(run, step));
