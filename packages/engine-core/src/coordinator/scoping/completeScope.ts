// The scope of a test: what the model planned, completed with what it cannot know.
import type { ChatSession } from '@zorvanta/shared-types';
import type { PlanItem, ScopeArea, ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import { messageOf } from '../../errors/errorText.ts';
import type { LeadAgent } from '../lead.ts';
import { persistScopeCheckpointToAppMap } from '../project/appMap.ts';
import { areaLabelKey, matchesOfArea } from '../project/areaNames.ts';
import { ACCOUNT_EXISTS } from './leftOut.ts';
import { hasTestAccount, notePlansWithoutAccount } from './signIn.ts';
import { applySignupLoginMerge } from './signupLoginMerge.ts';

/**
 * Pairs plans with areas first, so that the merge of sign-up and login sees complete lists. What
 * is remembered is the merged scope, before the notes on a missing account, the notices and the
 * layout are added.
 */
export async function completeScope(
  runtime: LeadAgent,
  session: ChatSession,
  claimed: ScopeCheckpointData,
): Promise<ScopeCheckpointData> {
  // Three answers are possible: true, false and undefined for unknown. The merge treats unknown
  // like no account, while the notes on plans need a definite false, and an unknown answer leaves
  // hasExistingCredentials out.
  const hasAccount = await hasTestAccount(runtime, session);
  const scope = mergeSignupAndLogin(runtime, pairPlansWithAreas(claimed), hasAccount === true);
  const notices = noticesOf(runtime);
  await rememberAreas(runtime, session, scope);
  return {
    ...scope,
    initial_plans:
      hasAccount === false ? notePlansWithoutAccount(scope.initial_plans, scope) : scope.initial_plans,
    ...(notices.length > 0 && { notices }),
    ...(runtime.turn.layout && { layout: runtime.turn.layout }),
    ...(hasAccount !== undefined && { hasExistingCredentials: hasAccount }),
  };
}

/** The user approves areas, and plans are what runs: neither may be without the other, under the same name. */
function pairPlansWithAreas(scope: ScopeCheckpointData): ScopeCheckpointData {
  // A copy, because take() removes plans from it and the claimed scope must stay as it was.
  const left = [...scope.initial_plans];
  // A plan that is taken leaves the list, so no two areas share one. Without the check for
  // undefined, indexOf would give -1 and splice would remove the last plan.
  const take = (plan: PlanItem | undefined) => (plan ? left.splice(left.indexOf(plan), 1)[0] : undefined);
  // Exact names are settled for all areas first; otherwise the looser match of an early area could
  // take the plan that belongs exactly to a later one.
  const exact = scope.areas.map(({ name }) =>
    take(left.find(({ area }) => areaLabelKey(area) === areaLabelKey(name))),
  );
  // An area without any match gets a plan of its own, with its reason as the focus. A matched plan
  // takes over the area's name, so both sides read the same.
  const plans = scope.areas.map(({ name, url, reason }, index): PlanItem => {
    const plan = exact[index] ?? take(matchesOfArea(left, name, ({ area }) => area)[0]);
    return { ...(plan ?? { url, focus: [reason || `Test ${name}`] }), area: name };
  });
  // Has to come after both passes, when only plans without an area are left.
  const areas = left.map(
    ({ area, url, focus, authMode }): ScopeArea => ({
      name: area,
      url,
      risk: 'medium',
      reason: focus.join('; '),
      requires_auth: authMode === 'precondition',
    }),
  );
  // Both lists end up equally long and in the same order: two areas and three plans with one match
  // give four of each.
  return { ...scope, areas: [...scope.areas, ...areas], initial_plans: [...plans, ...left] };
}

function mergeSignupAndLogin(
  runtime: LeadAgent,
  scope: ScopeCheckpointData,
  hasProjectCredentials: boolean,
): ScopeCheckpointData {
  // Read before the merge, which may drop the very plan that asks for sign-up. It only counts when
  // the turn's scope is specific.
  const asksForSignup = scope.initial_plans.some(({ authSurfaceKind }) => authSurfaceKind === 'signup');
  const { areas, initialPlans, decision, affectedAreaNames } = applySignupLoginMerge({
    areas: scope.areas,
    initialPlans: scope.initial_plans,
    hasProjectCredentials,
    preserveSignupWithCredentials: runtime.turn.scope === 'specific' && asksForSignup,
  });
  if (decision !== 'no_change') {
    runtime.log('info', 'CoordinatorRuntime', 'signup_login_merge', { decision, affectedAreaNames });
  }
  const isDropped = decision === 'dropped_signup_with_creds';
  return {
    ...scope,
    areas,
    initial_plans: initialPlans,
    ...(isDropped && { left_out: affectedAreaNames.map(area => ({ area, reason: ACCOUNT_EXISTS })) }),
  };
}

/** What the agents' browsers had to tell, each thing once. */
function noticesOf({ turn }: LeadAgent): NonNullable<ScopeCheckpointData['notices']> {
  const notices = [...turn.childStates.values()].flatMap(({ result }) => result?.notices ?? []);
  // Of each kind the earliest notice survives, at the place of the latest: A1, B1, A2 is reversed
  // to A2, B1, A1, the map keeps A1 in the first place, and turning back gives B1, A1.
  return [...new Map(notices.toReversed().map(notice => [notice.kind, notice])).values()].reverse();
}

/** The card does not depend on it. */
async function rememberAreas(
  runtime: LeadAgent,
  session: ChatSession,
  scope: ScopeCheckpointData,
): Promise<void> {
  try {
    // The await keeps a rejected save inside the try, so it ends as a warning and the scope is
    // still returned.
    await persistScopeCheckpointToAppMap(runtime, session, scope);
  } catch (error) {
    runtime.log('warn', 'CoordinatorRuntime', 'Scope not added to the app map', { error: messageOf(error) });
  }
}
