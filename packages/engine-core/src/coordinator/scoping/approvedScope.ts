// From a scope to the plans that agents carry out. Each of its areas is tested, or the findings tell why not.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ScopeArea, ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import type { ApprovedPlan } from '../../contracts/coordinator.ts';
import { latestScope } from '../chat/pendingScope.ts';
import { extractScopeApprovalAreaNames } from '../hearing/scopeReply.ts';
import type { LeadAgent } from '../lead.ts';
import { matchesOfArea, planIsUserNamed, plansOfAreas } from '../project/areaNames.ts';
import { NEEDS_CREDENTIALS } from './leftOut.ts';
import { selectHighRiskPlans } from './selection.ts';
import { arrangeSignIn, decideSignIn, isBehindLogin, noteWalls, type SignIn } from './signIn.ts';

/**
 * Turns a scope into plans together with a decision on how to sign in, either after the user's
 * approval or without asking. Both ways decide on the sign-in from the full scope and then arrange
 * the plans by it. With an approval the areas are narrowed down before that; without one, a
 * selection is made afterwards from the plans that nothing stands in the way of. Plans that cannot
 * be tested stay in the list with their reason in whyUntested, so callers must not take each plan
 * for one to run.
 */
export interface ApprovedScope {
  plans: ApprovedPlan[];
  signIn: SignIn;
  /** The areas of a scope that was made without an account. There is one now, and more may lie behind the login. */
  unmapped?: readonly ScopeArea[];
  /** For the user, where something stands in the way of a test. */
  notice?: string;
}

/** The user has approved the scope that waits, or only some of its areas. Nothing when none waits. */
export async function approveScope(
  runtime: LeadAgent,
  session: ChatSession,
  approval: string,
): Promise<ApprovedScope | undefined> {
  const scope = runtime.chat.pendingScope;
  if (!scope?.initial_plans.length) return undefined;
  const signIn = await decideSignIn(runtime, session, scope);
  const narrowed = narrowDown(runtime, scope, approval);
  // The pending scope has plans, so none are left only when no name in the approval matched. The
  // notice then asks again instead of testing areas that the user did not name.
  if (narrowed.initial_plans.length === 0) return { plans: [], signIn, notice: nameAreas(scope, narrowed) };
  const plans = arrangeSignIn(narrowed, signIn);
  // The scope asked for credentials when it was made, and now there is an account.
  const isNew = signIn.hasAccount && scope.needs.some(({ type }) => type === 'credentials');
  // Compares identity: narrowDown hands back the same object when it finds no names, and a copy
  // there would make this false every time. Plans adjusted on the card also come back as the same
  // object, hence the second check.
  const isWhole = narrowed === scope && !latestScope(runtime.turn.messages).card?.adjustedPlans?.length;
  const mayLogIn = signIn.method === undefined || signIn.method === 'login';
  return {
    plans: noteWalls(scope, plans, signIn),
    signIn,
    ...(isNew && isWhole && mayLogIn && { unmapped: scope.areas }),
  };
}

const NOT_IN_SCOPE = 'The scope has no area of this name.';

/**
 * The first scope gives the known areas, the second the unmatched names. With areas Login and
 * Search and the name Billing, the text says that "Billing" is unknown and offers "Login, Search".
 */
function nameAreas({ initial_plans }: ScopeCheckpointData, { left_out = [] }: ScopeCheckpointData): string {
  const unknown = left_out.map(({ area }) => `"${area}"`).join(', ');
  const known = initial_plans.map(({ area }) => area).join(', ');
  return `The scope has no area called ${unknown}, so nothing was tested. Its areas are: ${known}. Which of them shall I test?`;
}

/** What was changed on the card wins over the names in the text. */
function narrowDown({ turn }: LeadAgent, scope: ScopeCheckpointData, userText: string): ScopeCheckpointData {
  const plans = scope.initial_plans;
  const isAdjusted = latestScope(turn.messages).card?.adjustedPlans?.length;
  const names = isAdjusted ? [] : [...(extractScopeApprovalAreaNames(userText) ?? [])];
  if (names.length === 0) return scope;
  // For plans Login and Search and the names Search and Billing, Billing ends up here and only the
  // Search plan is kept.
  const unknown = names.filter(name => matchesOfArea(plans, name, ({ area }) => area).length === 0);
  return {
    ...scope,
    initial_plans: plansOfAreas(plans, names),
    left_out: unknown.map(area => ({ area, reason: NOT_IN_SCOPE })),
  };
}

// ---- Nobody was asked

/** The riskiest areas first. */
export async function selectFromScope(
  runtime: LeadAgent,
  session: ChatSession,
  scope: ScopeCheckpointData,
  hasUserScope: boolean,
): Promise<ApprovedScope> {
  const signIn = await decideSignIn(runtime, session, scope);
  const asksForAccount = scope.needs.some(({ type }) => type === 'credentials');
  // True only if the scope asks for credentials, there is no account, and no other way to sign in
  // was decided on.
  const withholdAuth = asksForAccount && !signIn.hasAccount && !signIn.method;
  const arranged = arrangeSignIn(scope, signIn);
  const isMapped = [...runtime.turn.childStates.values()].some(({ intent }) => intent?.area.isDiscovery);
  // Once a discovery agent has run in this turn, even a scope the user gave goes through the
  // selection without this flag.
  const wantsAll = hasUserScope && !isMapped;
  const possible = arranged.filter(({ whyUntested }) => !whyUntested).map(({ plan }) => plan);
  const selected = selectHighRiskPlans(
    { ...scope, initial_plans: possible },
    {
      registers: signIn.method === 'register',
      withholdAuth,
      hasAccount: signIn.hasAccount,
      hasUserScope,
      wantsAll,
    },
  );
  // The untested plans go back in after the selection, which never saw them; without this their
  // areas would vanish from the result.
  const plans = [...selected, ...arranged.filter(({ whyUntested }) => whyUntested)];
  if (plans.every(({ whyUntested }) => whyUntested)) return { plans, signIn, notice: ALL_BEHIND_LOGIN };
  const notice = withholdAuth ? describeWithheld(scope, plans, hasUserScope) : undefined;
  return { plans: noteWalls(scope, plans, signIn), signIn, notice };
}

const ALL_BEHIND_LOGIN =
  "I mapped your app, but the highest-priority areas are behind a login. Add credentials (or share a test account) and I'll test them.";

function describeWithheld(
  scope: ScopeCheckpointData,
  approved: readonly ApprovedPlan[],
  hasUserScope: boolean,
): string | undefined {
  // An area counts as wanted only if the user gave the scope, named the area, and missing
  // credentials are what keeps it from being tested.
  const isWanted = ({ plan, whyUntested }: ApprovedPlan) =>
    hasUserScope && whyUntested === NEEDS_CREDENTIALS && planIsUserNamed(scope, plan);
  const wanted = approved.filter(isWanted).map(({ plan }) => plan.area.trim());
  // Areas the user asked for come first: they are listed by name, and the general message below is
  // then not used.
  if (wanted.length > 0) {
    return `The area(s) you asked me to check — ${wanted.join(', ')} — are behind a login, so I can't test them without project credentials. Add a test account (or credentials) and I'll run them next.`;
  }
  // Without an untested plan behind the login there is nothing to explain, so the result carries
  // no notice.
  if (!approved.some(({ plan, whyUntested }) => whyUntested && isBehindLogin(scope, plan))) return undefined;
  return "Some areas are behind a login, but credentials were not provided — I'm testing the publicly reachable areas and deferred the authenticated ones. Share a test account (or add credentials) and I'll test them next.";
}
