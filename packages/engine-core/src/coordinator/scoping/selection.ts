// Which plans of a scope are tested first when nobody has approved it yet. The others stay for later, each with its reason.
import type { PlanItem, ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import type { ApprovedPlan } from '../../contracts/coordinator.ts';
import { scopeProvenanceEnabled } from '../../ground/featureFlags.ts';
import { findAreaExactFirst, planIsUserNamed } from '../project/areaNames.ts';
import { DEFERRED, NEEDS_CREDENTIALS } from './leftOut.ts';
import { isBehindLogin } from './signIn.ts';

interface SelectionOptions {
  /** Some area needs an account that is yet to be created. */
  registers: boolean;
  /** There is no account for areas behind a login. */
  withholdAuth: boolean;
  /** There is one, and it is there to be used. */
  hasAccount: boolean;
  /** The user has said what to test, so that the areas' origins mean something. */
  hasUserScope: boolean;
  /** Nobody has looked around for areas: these are the ones that were asked for. */
  wantsAll: boolean;
}

/** All plans of the scope in their order; those without a reason are tested now. */
export function selectHighRiskPlans(
  scope: ScopeCheckpointData,
  { registers, withholdAuth, hasAccount, hasUserScope, wantsAll }: SelectionOptions,
): ApprovedPlan[] {
  const plans = scope.initial_plans;
  const wanted = wantsAll ? plans : selectWanted(scope, hasUserScope && scopeProvenanceEnabled());
  const isOpen = (plan: PlanItem) => !isBehindLogin(scope, plan);

  let now = new Set(wanted);
  if (withholdAuth) {
    const reachable = wanted.filter(isOpen);
    now = new Set(reachable.length > 0 ? reachable : plans.filter(isOpen));
  } else if (registers && !wanted.every(isOpen)) {
    // Somewhere among them the account is created.
    now = new Set(plans.filter(plan => now.has(plan) || isOpen(plan)));
  } else if (hasAccount && wanted.every(isOpen)) {
    // Most of what an app is for lies behind its login.
    now = new Set([...wanted, ...riskiest(scope, plan => !isOpen(plan))]);
  }
  return plans.map(plan => {
    if (now.has(plan)) return { plan };
    const isWithheld = withholdAuth && wanted.includes(plan);
    return { plan, whyUntested: isWithheld ? NEEDS_CREDENTIALS : DEFERRED };
  });
}

function selectWanted(scope: ScopeCheckpointData, knowsOrigins: boolean): PlanItem[] {
  const plans = scope.initial_plans;
  if (knowsOrigins && plans.some(plan => planIsUserNamed(scope, plan))) {
    return plans.filter(plan => planIsUserNamed(scope, plan) || riskOf(scope, plan) === 'high');
  }
  return riskiest(scope, () => true);
}

const riskOf = ({ areas }: ScopeCheckpointData, { area }: PlanItem) => findAreaExactFirst(areas, area)?.risk;

function riskiest(scope: ScopeCheckpointData, isMeant: (plan: PlanItem) => boolean): PlanItem[] {
  const plans = scope.initial_plans.filter(isMeant);
  const ofRisk = (...risks: unknown[]) => plans.filter(plan => risks.includes(riskOf(scope, plan)));
  return [ofRisk('high'), ofRisk('high', 'medium'), plans].find(({ length }) => length > 0) ?? [];
}
