// How agents get into areas behind a login, and which areas stay untested for it. The user may have chosen on the card.
import type { ChatSession } from '@zorvanta/shared-types';
import { isNothingBut } from '../../accounts/signupArea.ts';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import type { PlanItem, ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import type { ApprovedPlan } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { type AuthMethod, readAuthMethod } from '../hearing/scopeReply.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey, findAreaExactFirst } from '../project/areaNames.ts';
import { ACCOUNT_EXISTS, NEEDS_CREDENTIALS, SIGN_IN_UNWANTED } from './leftOut.ts';
import { MERGED_AREA_NAME } from './signupLoginMerge.ts';

export interface SignIn {
  hasAccount: boolean;
  /** Absent: with a stored account, or else not at all. */
  method?: AuthMethod;
}

/** A choice binds for the whole chat, unless an account was stored since. */
export async function decideSignIn(
  runtime: LeadAgent,
  session: ChatSession,
  { testEmailNeeded, initial_plans = [] }: Partial<ScopeCheckpointData>,
): Promise<SignIn> {
  const { asked, goal, messages, isAsGuest } = runtime.turn;
  const hasAccount = (await hasTestAccount(runtime, session)) === true;
  const earlier = messages.flatMap(({ role, text = '' }) => (role === 'user' && readAuthMethod(text)) || []);
  const canRegister =
    testEmailNeeded || initial_plans.some(({ authSurfaceKind }) => authSurfaceKind === 'signup');
  const fallback = hasAccount ? undefined : (earlier.at(-1) ?? (canRegister ? 'register' : undefined));
  const method = readAuthMethod(asked.at(-1)?.text ?? goal) ?? (isAsGuest ? 'skip' : fallback);
  return { hasAccount, ...(method && (hasAccount || method !== 'login') && { method }) };
}

/** Whether the project has one. Nothing when that cannot be read. */
export async function hasTestAccount(
  runtime: LeadAgent,
  { projectId }: ChatSession,
): Promise<boolean | undefined> {
  try {
    return (await listTestAccounts(runtime.baseDeps, projectId)).length > 0;
  } catch (error) {
    runtime.log('warn', 'CoordinatorRuntime', 'Test accounts unreadable', { error: messageOf(error) });
    return undefined;
  }
}

/** The login itself is open to everybody, whatever the map says of it. */
export const isBehindLogin = ({ areas }: Pick<ScopeCheckpointData, 'areas'>, plan: PlanItem): boolean =>
  !isNothingBut('login', plan.area) &&
  (plan.authMode === 'precondition' || findAreaExactFirst(areas, plan.area)?.requires_auth === true);

/** The plans as they can be carried out, and the areas that nobody is sent to. */
export function arrangeSignIn(scope: ScopeCheckpointData, { hasAccount, method }: SignIn): ApprovedPlan[] {
  const leftOut = (scope.left_out ?? []).map(({ area, reason }) => ({
    plan: { area, url: '', focus: [] },
    whyUntested: reason,
  }));
  const planned = scope.initial_plans.flatMap((plan): ApprovedPlan[] => {
    const needsAccount = isBehindLogin(scope, plan);
    const entrance = (['signup', 'login'] as const).find(kind => isNothingBut(kind, plan.area));
    const { authSurfaceKind: surface = entrance } = plan;
    if (method === 'skip' && (needsAccount || surface)) {
      return [{ plan, whyUntested: SIGN_IN_UNWANTED }];
    }
    if (method === 'login' && surface === 'signup') return withoutSignup(plan);
    if (entrance)
      return [{ plan: { ...plan, authMode: plan.authMode ?? 'under_test', authSurfaceKind: surface } }];
    if (!needsAccount || !(hasAccount || method === 'register')) return [{ plan }];
    const { authMode = 'precondition', authSurfaceKind = 'authenticated_area' } = plan;
    return [{ plan: { ...withoutAccountNote(plan), authMode, authSurfaceKind } }];
  });
  return [...planned, ...leftOut];
}

/** Without an account an agent sees no more of such an area than its login, and nobody knows what else lies behind it. */
export function noteWalls(
  scope: ScopeCheckpointData,
  approved: readonly ApprovedPlan[],
  { hasAccount, method }: SignIn,
): ApprovedPlan[] {
  if (hasAccount || method === 'register') return [...approved];
  const noted = approved.flatMap(each => {
    if (each.whyUntested || !isBehindLogin(scope, each.plan)) return [each];
    const behind = { ...each.plan, area: `${each.plan.area} behind the login` };
    return [each, { plan: behind, whyUntested: NEEDS_CREDENTIALS }];
  });
  const login = approved.find(({ plan, whyUntested }) => !whyUntested && isNothingBut('login', plan.area));
  const isToldAlready = noted.some(({ whyUntested }) => whyUntested === NEEDS_CREDENTIALS);
  if (!login || isToldAlready) return noted;
  return [...noted, { plan: { ...login.plan, area: 'Behind the login' }, whyUntested: NEEDS_CREDENTIALS }];
}

/** The login is tested all the same where both were to be one journey. */
function withoutSignup(plan: PlanItem): ApprovedPlan[] {
  if (areaLabelKey(plan.area) !== areaLabelKey(MERGED_AREA_NAME))
    return [{ plan, whyUntested: ACCOUNT_EXISTS }];
  const login: PlanItem = {
    area: 'Sign in',
    url: plan.url,
    focus: ['Sign in with the stored account', 'Confirm the post-login authenticated UI is reachable'],
    authMode: 'under_test',
    authSurfaceKind: 'login',
  };
  return [{ plan: login }, { plan: { ...plan, area: 'Sign up' }, whyUntested: ACCOUNT_EXISTS }];
}

/** What the choice means to an agent that may come across a login. */
export function describeSignInMethod({ method }: SignIn, { authSurfaceKind }: PlanItem): string | undefined {
  if (method === 'skip') return 'Neither sign in nor register: the user wants neither of them.';
  if (method === 'login') return 'If you have to sign in, use the stored account. Never register one.';
  return method === 'register' && authSurfaceKind === 'authenticated_area' ? REGISTER : undefined;
}
const REGISTER =
  'This area needs an account, and none is stored. An earlier agent may have left the browser signed in: then go on with that account. Otherwise register one first, with the address that you are given for it, or else with test-{{timestamp}}@example.com.';

// ---- Plans that were made without an account

const NO_ACCOUNT = 'Credentials not provided — testing unauthenticated flows only';

/** Only where the scope asks for an account that the project does not have. */
export function notePlansWithoutAccount(
  plans: readonly PlanItem[],
  { areas, needs }: Pick<ScopeCheckpointData, 'areas' | 'needs'>,
): PlanItem[] {
  if (!needs.some(({ type }) => type === 'credentials')) return [...plans];
  const behindLogin = new Set(
    areas.filter(({ requires_auth }) => requires_auth).map(({ name }) => areaLabelKey(name)),
  );
  return plans.map(plan => {
    if (!behindLogin.has(areaLabelKey(plan.area)) || plan.skip?.includes(NO_ACCOUNT)) return plan;
    return { ...plan, skip: plan.skip ? `${plan.skip}. ${NO_ACCOUNT}` : NO_ACCOUNT };
  });
}

/** There is an account now. */
function withoutAccountNote(plan: PlanItem): PlanItem {
  const { skip, ...rest } = plan;
  const others = skip?.replace(NO_ACCOUNT, '').replace(/[.\s]+$/, '');
  return others ? { ...rest, skip: others } : rest;
}
