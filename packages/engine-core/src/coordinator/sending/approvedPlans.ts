// An approved scope becomes several agents. Each of its areas is tested, or the findings tell why not.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import type { ApprovedPlan, ChildState } from '../../contracts/coordinator.ts';
import { cardsOf } from '../chat/cards.ts';
import { keepApprovedPlans } from '../chat/unfinishedWork.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey, distinctName } from '../project/areaNames.ts';
import type { ApprovedScope } from '../scoping/approvedScope.ts';
import { DEFERRED } from '../scoping/leftOut.ts';
import { decideSignIn, isBehindLogin } from '../scoping/signIn.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { childrenEnded } from './background.ts';
import { decisiveChildren } from './child/testedAreas.ts';
import { noteUntested, sendOut } from './sendOut.ts';

/** Sends agents to all plans without a reason against it. The model is asked for the findings next. */
export async function sendToApprovedAreas(
  runtime: LeadAgent,
  session: ChatSession,
  { plans, signIn }: ApprovedScope,
): Promise<ChildState[]> {
  const { chat, turn } = runtime;
  chat.pendingScope = undefined;
  turn.scopeRun = 'closed';
  const distinct = withDistinctNames(plans);
  await keepApprovedPlans(runtime, distinct, turn.startedAt);
  return sendOut(runtime, session, { plans: distinct, signIn });
}

/** Nobody could be sent out, or all came back from something like a login without a test. Waits for their ends. */
export async function metOnlyWalls(turn: CoordinatorTurn, children: readonly ChildState[]): Promise<boolean> {
  await childrenEnded(turn);
  turn.signal.throwIfAborted();
  return !turn.isPaused && !turn.answeredWait && children.every(metWall);
}

function metWall({ status, result }: ChildState): boolean {
  const { reportedStatus, blockKind, issues = [], coverage = [] } = result ?? {};
  const isBlocked = status === 'blocked' || reportedStatus === 'blocked';
  const hasSeenNothing = issues.length === 0 && coverage.every(({ tested }) => tested.length === 0);
  // Where robots are kept out nobody else gets in, and whoever went in circles met no wall.
  return isBlocked && hasSeenNothing && blockKind !== 'cloudflare' && blockKind !== 'loop';
}

/** Those that were to wait take the place of the ones that nobody could test, if they need no login. */
export async function sendToOtherAreas(
  runtime: LeadAgent,
  session: ChatSession,
  { plans, signIn }: ApprovedScope,
  proposed: ScopeCheckpointData,
): Promise<ChildState[]> {
  const { turn } = runtime;
  const others = plans.flatMap(({ plan, whyUntested }): ApprovedPlan[] => {
    if (whyUntested === DEFERRED && !isBehindLogin(proposed, plan)) return [{ plan }];
    const reason = whyUntested ?? turn.untestedAreas.get(plan.area);
    return reason ? [{ plan, whyUntested: reason }] : [];
  });
  if (others.every(({ whyUntested }) => whyUntested)) return [];
  const failed = plans.flatMap(({ plan, whyUntested }) => (whyUntested ? [] : plan.area.trim()));
  const notice = `I couldn't test what comes first (${failed.join(', ')}), so I'm testing other areas that need no login.`;
  await emitCoordinatorMessage(runtime, session, notice);
  return sendToApprovedAreas(runtime, session, { plans: others, signIn });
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
export async function sendToRemainingAreas(runtime: LeadAgent, session: ChatSession): Promise<boolean> {
  const { turn } = runtime;
  const remaining = remainingPlans(runtime);
  noteUntested(runtime, remaining);
  if (remaining.every(({ whyUntested }) => whyUntested)) return false;
  const scope = cardsOf(turn.messages, 'scope').at(-1)?.data ?? {};
  const signIn = await decideSignIn(runtime, session, scope);
  await sendOut(runtime, session, { plans: remaining, signIn });
  return true;
}

/** The user wants no more of them tested, and the findings say so. */
export function giveUpRemainingAreas(runtime: LeadAgent): void {
  const whyUntested = 'Stopped by user';
  noteUntested(
    runtime,
    remainingPlans(runtime).map(approved => ({ whyUntested, ...approved })),
  );
}

const remainingPlans = ({ chat, turn }: LeadAgent): ApprovedPlan[] =>
  (chat.unfinished?.approved ?? []).filter(({ plan }) => !hasEnded(turn.childStates.values(), plan.area));

function hasEnded(children: Iterable<ChildState>, area: string): boolean {
  const tries = [...children].filter(({ label }) => areaLabelKey(label) === areaLabelKey(area));
  const [child] = decisiveChildren(tries);
  return child !== undefined && child.status !== 'interrupted' && child.status !== 'failed';
}
