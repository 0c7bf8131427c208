// An approved scope becomes several agents. Each of its areas is tested, or the findings tell why not.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import type { ApprovedPlan, ChildState } from '../../contracts/coordinator.ts';
import { latestScope } from '../conversation/pendingScope.ts';
import { keepApprovedPlans } from '../conversation/unfinishedWork.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { sameHttpOrigin } from '../intent/explicitUrl.ts';
import { areaLabelKey, distinctName, matchesOfArea, plansOfAreas } from '../results/areaNames.ts';
import { cardsOf } from '../results/storedCards.ts';
import { decisiveChildren } from '../results/testedAreas.ts';
import { classifyScopeApprovalReply, extractScopeApprovalAreaNames } from './approval.ts';
import { noteUntested, sendOut } from './sendOut.ts';
import { arrangeSignIn, decideSignIn, noteWalls, type SignIn } from './signIn.ts';

const NOT_IN_SCOPE = 'The scope has no area of this name.';

/** True when the pending scope's plans were run, also when no agent could be sent out. */
export async function tryAutoFanOutFromScope(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  userText: string,
): Promise<boolean> {
  const scope = runtime.chat.pendingScope;
  if (!scope?.initial_plans.length || classifyScopeApprovalReply(userText) !== 'approval') return false;
  const signIn = await decideSignIn(runtime, session, scope);
  const approved = arrangeSignIn(narrowDown(runtime, scope, userText), signIn);
  await testApproved(runtime, session, noteWalls(scope, approved, signIn), signIn);
  return true;
}

/** What was changed on the card wins over the names in the text. */
function narrowDown(
  { turn }: CoordinatorRuntime,
  scope: ScopeCheckpointData,
  userText: string,
): ScopeCheckpointData {
  const plans = scope.initial_plans;
  const isAdjusted = latestScope(turn.messages).card?.adjustedPlans?.length;
  const names = isAdjusted ? [] : [...(extractScopeApprovalAreaNames(userText) ?? [])];
  if (names.length === 0) return scope;
  const named = plansOfAreas(plans, names);
  const unknown = names.filter(name => matchesOfArea(plans, name, ({ area }) => area).length === 0);
  return {
    ...scope,
    initial_plans: named.length > 0 ? named : plans,
    left_out: unknown.map(area => ({ area, reason: NOT_IN_SCOPE })),
  };
}

/** Sends agents to all plans without a reason against it. The model is asked for the findings next. */
export async function testApproved(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  approved: ApprovedPlan[],
  signIn: SignIn,
): Promise<ChildState[]> {
  const { chat, turn } = runtime;
  chat.pendingScope = undefined;
  turn.scopeRun = 'closed';
  const distinct = withDistinctNames(approved);
  await keepApprovedPlans(runtime, distinct, turn.startedAt);
  return sendOut(runtime, session, distinct, signIn);
}

/** A scope may have two plans for one area, and each has a result of its own. */
function withDistinctNames(approved: readonly ApprovedPlan[]): ApprovedPlan[] {
  const names: { label: string }[] = [];
  return approved.map(each => {
    const area = distinctName(each.plan.area, names);
    names.push({ label: area });
    return { ...each, plan: { ...each.plan, area } };
  });
}

/**
 * Goes on with an approved scope whose test broke off, with those areas that nobody has come to an end with. False when
 * nothing is left of it.
 */
export async function testRemainingAreas(
  runtime: CoordinatorRuntime,
  session: ChatSession,
): Promise<boolean> {
  const { turn } = runtime;
  const remaining = remainingPlans(runtime);
  noteUntested(runtime, remaining);
  if (remaining.every(({ whyUntested }) => whyUntested)) return false;
  const scope = cardsOf(turn.messages, 'scope').at(-1)?.data ?? {};
  await sendOut(runtime, session, remaining, await decideSignIn(runtime, session, scope));
  return true;
}

/** Otherwise the user has gone on to something else, and the rest of the scope is no part of that. */
export const isOfApprovedScope = ({ chat, turn }: CoordinatorRuntime, childId: string): boolean => {
  const area = areaLabelKey(turn.childStates.get(childId)?.label);
  return chat.unfinished?.approved?.some(({ plan }) => areaLabelKey(plan.area) === area) ?? false;
};

/** It was an agent of the scope that ended last, and the app is still where the scope was found. */
export function hasScopeBrokenOff(runtime: CoordinatorRuntime, { config }: ChatSession): boolean {
  const { chat, turn } = runtime;
  const last = [...turn.childStates.keys()].at(-1);
  const isHere = ({ plan }: ApprovedPlan) => sameHttpOrigin(plan.url, config.initialUrl);
  return last !== undefined && isOfApprovedScope(runtime, last) && chat.unfinished!.approved!.some(isHere);
}

/** The user wants no more of them tested, and the findings say so. */
export function giveUpRemainingAreas(runtime: CoordinatorRuntime): void {
  const whyUntested = 'Stopped by user';
  noteUntested(
    runtime,
    remainingPlans(runtime).map(approved => ({ whyUntested, ...approved })),
  );
}

const remainingPlans = ({ chat, turn }: CoordinatorRuntime): ApprovedPlan[] =>
  (chat.unfinished?.approved ?? []).filter(({ plan }) => !hasEnded(turn.childStates.values(), plan.area));

function hasEnded(children: Iterable<ChildState>, area: string): boolean {
  const tries = [...children].filter(({ label }) => areaLabelKey(label) === areaLabelKey(area));
  const [child] = decisiveChildren(tries);
  return child !== undefined && child.status !== 'interrupted' && child.status !== 'failed';
}
