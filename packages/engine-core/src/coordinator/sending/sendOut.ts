// Agents for the plans of a scope: side by side, or one after the other where they share an account.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ApprovedPlan, ChildState } from '../../contracts/coordinator.ts';
import { addInstruction } from '../conversation/openConversation.ts';
import { isForbidden, isSameSite } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey } from '../project/areaNames.ts';
import type { ApprovedScope } from '../scoping/approvedScope.ts';
import { isAlsoMeant } from '../scoping/ownSite.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { childResultMessage } from './child/childResult.ts';
import type { SpawnArgs } from './order.ts';
import { buildSpawnArgs } from './planOrders.ts';
import { inPlace } from './planPlace.ts';
import { spawn } from './spawn.ts';

export function noteUntested({ turn }: LeadAgent, approved: readonly ApprovedPlan[]): void {
  for (const { plan, whyUntested } of approved) {
    if (whyUntested) turn.untestedAreas.set(plan.area, whyUntested);
    else turn.untestedAreas.delete(plan.area);
  }
}

/** Resolves when everybody has begun, and whoever is in line has ended. */
export async function sendOut(
  runtime: LeadAgent,
  session: ChatSession,
  { plans: approved, signIn }: ApprovedScope,
): Promise<ChildState[]> {
  const plans = await Promise.all(approved.map(each => placed(runtime, session, each)));
  noteUntested(runtime, plans);
  const wanted = plans.filter(({ whyUntested }) => !whyUntested).map(({ plan }) => plan);
  const calls = buildSpawnArgs(runtime, session, wanted, signIn);
  const sharesAccount = signIn.method === 'register' || session.config.userProvidedTestEmail !== undefined;
  const isInLine = (call: SpawnArgs) => sharesAccount && concernsAccount(call);
  const others = calls.filter(call => !isInLine(call));
  const inLine = calls.filter(isInLine).sort((one, other) => placeInLine(one) - placeInLine(other));

  const { parallelChildren, platform } = session.config;
  const isParallel = parallelChildren === true && platform !== 'mobile';
  const children = isParallel
    ? await Promise.all([sendEach(runtime, session, others, true), sendEach(runtime, session, inLine, false)])
    : [await sendEach(runtime, session, [...others, ...inLine], false)];
  await tellModel(runtime, session, children.flat());
  return children.flat();
}

/** The user may have gone on to another place since it was planned. */
async function placed(
  runtime: LeadAgent,
  session: ChatSession,
  approved: ApprovedPlan,
): Promise<ApprovedPlan> {
  const { plan, whyUntested } = approved;
  const { area, url } = plan;
  // Agents have come there from where the tests are now: "getkite.com" may lead to "kite.com".
  const isSeen = [...runtime.chat.observedUrls].some(seen => isSameSite(seen, url));
  if (whyUntested || isAlsoMeant(runtime, url) || (isSeen && !isForbidden(runtime, url))) return approved;
  const moved = await inPlace(runtime, session, plan, { title: area, address: url });
  if (moved) return { plan: { ...moved, area } };
  return { plan, whyUntested: `It lies at ${url}; name that address to have it tested there.` };
}

const concernsAccount = ({ authMode, authSurfaceKind }: SpawnArgs): boolean =>
  authMode === 'precondition' || ['authenticated_area', 'login', 'signup'].includes(authSurfaceKind ?? '');

/** Whoever registers leaves the shared browser signed in, and whoever tests a login begins by signing out. */
const placeInLine = ({ authMode, authSurfaceKind }: SpawnArgs): number =>
  authSurfaceKind === 'signup' ? 0 : authMode === 'under_test' ? 2 : 1;

async function sendEach(
  runtime: LeadAgent,
  session: ChatSession,
  calls: readonly SpawnArgs[],
  background: boolean,
): Promise<ChildState[]> {
  const { turn, chat } = runtime;
  const children: ChildState[] = [];
  let account: string | undefined;
  for (const args of calls) {
    // The user has to help first. A child that only waits for an answer is in nobody's way but in the shared browser.
    if (turn.isPaused && !(background && chat.wait)) break;
    const context = [describeMap(turn), account, describeEarlierTries(turn, args.label)]
      .filter(Boolean)
      .join('\n\n');
    const outcome = await spawn(runtime, { session, args: { ...args, background, context } });
    if (outcome.kind === 'refused') {
      turn.untestedAreas.set(args.label, outcome.reason);
      continue;
    }
    children.push(outcome.child);
    const { summary } = outcome.child.result ?? {};
    if (args.authSurfaceKind === 'signup' && summary) account = `An agent was sent to register: ${summary}`;
  }
  return children;
}

/** How to get into the app at all, for instance. */
function describeMap({ childStates }: CoordinatorTurn): string {
  const mappers = [...childStates.values()].filter(({ intent }) => intent?.area.isDiscovery);
  const summaries = mappers.flatMap(({ result }) => result?.summary || []);
  return summaries.length > 0 ? `The agent that mapped the app says: ${summaries.join(' ')}` : '';
}

/** Whoever was stopped there has found something all the same. */
function describeEarlierTries({ childStates }: CoordinatorTurn, area: string): string {
  const tries = [...childStates.values()].filter(({ label }) => areaLabelKey(label) === areaLabelKey(area));
  const issues = tries.flatMap(({ result }) => result?.issues ?? []).map(({ title }) => `- ${title}`);
  return issues.length > 0
    ? ['An agent was stopped here before. What it has reported stays reported:', ...issues].join('\n')
    : '';
}

async function tellModel(
  runtime: LeadAgent,
  session: ChatSession,
  children: readonly ChildState[],
): Promise<void> {
  const { untestedAreas, pendingChildResults } = runtime.turn;
  const isComing = ({ id, endTime }: ChildState) =>
    endTime === undefined || pendingChildResults.some(({ childId }) => childId === id);
  const results = children.filter(child => !isComing(child)).map(child => childResultMessage(child));
  const untested = [...untestedAreas].map(([area, reason]) => `- ${area}: ${reason}`);
  const lines = [
    `Agents were sent to these approved areas: ${children.map(({ label }) => label).join(', ') || 'none'}.`,
    children.some(isComing) && 'Results that are not here yet arrive as [CHILD_RESULT] messages.',
    untested.length > 0 && `Not tested:\n${untested.join('\n')}`,
    "When all results are there, present the findings checkpoint with present_checkpoint(type='findings'). Until the user writes again, send out nobody else.",
  ];
  await addInstruction(runtime, session, lines.filter(Boolean).join('\n\n'), results);
}
