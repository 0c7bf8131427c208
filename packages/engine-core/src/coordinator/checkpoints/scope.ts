// The scope of a test: what the model planned, completed with what it cannot know.
import type { ChatSession } from '@zorvanta/shared-types';
import type { PlanItem, ScopeArea, ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import { messageOf } from '../../errors/errorText.ts';
import { extractLatestValidUrlFromText } from '../../scope/navigationScope.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { withLatestExplicitUrl } from '../intent/explicitUrl.ts';
import { applySignupLoginMerge } from '../intent/signupLoginMerge.ts';
import { persistScopeCheckpointToAppMap } from '../knowledge/appMapTools.ts';
import { areaLabelKey, matchesOfArea } from '../results/areaNames.ts';
import { ACCOUNT_EXISTS } from './notTested.ts';
import { hasTestAccount } from './signIn.ts';

/**
 * Takes the scope that the model claimed through fixed steps: plans are paired with areas, a newly
 * typed address is applied, signup and login are merged, and the areas are remembered before the
 * scope is returned with its notices. Pairing comes first, so the later steps find a plan for each
 * area. Whether there is an account has three answers: undefined counts as none for the merge, but
 * adds neither notes to the plans nor hasExistingCredentials. The app map gets the scope without
 * notes and notices.
 */
export async function completeScope(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  claimed: ScopeCheckpointData,
): Promise<ScopeCheckpointData> {
  const hasAccount = await hasTestAccount(runtime, session);
  const corrected = withLatestExplicitUrl(pairPlansWithAreas(claimed), addressTypedSinceScope(runtime));
  const scope = mergeSignupAndLogin(runtime, corrected, hasAccount === true);
  const notices = noticesOf(runtime);
  await rememberAreas(runtime, session, scope);
  return {
    ...scope,
    initial_plans:
      hasAccount === false ? notePlansWithoutAccount(scope.initial_plans, scope) : scope.initial_plans,
    ...(notices.length > 0 && { notices }),
    ...(hasAccount !== undefined && { hasExistingCredentials: hasAccount }),
  };
}

/** The user approves areas, and plans are what runs: neither may be without the other, under the same name. */
function pairPlansWithAreas(scope: ScopeCheckpointData): ScopeCheckpointData {
  const left = [...scope.initial_plans];
  // Taking a plan removes it, so no two areas share one. It has to be an object out of `left`: for
  // another one indexOf gives -1, and splice would remove the last plan instead.
  const take = (plan: PlanItem | undefined) => (plan ? left.splice(left.indexOf(plan), 1)[0] : undefined);
  // Exact names go first, for all areas. Otherwise an earlier area could take, by a looser match,
  // the plan that bears a later area's very name.
  const exact = scope.areas.map(({ name }) =>
    take(left.find(({ area }) => areaLabelKey(area) === areaLabelKey(name))),
  );
  // With areas Login and Cart and plans Cart and Search, Cart gets its own plan. Login, if Search
  // does not match it, gets a new one from its reason, and Search is left to become a third area.
  const plans = scope.areas.map(({ name, url, reason }, index): PlanItem => {
    const plan = exact[index] ?? take(matchesOfArea(left, name, ({ area }) => area)[0]);
    return { ...(plan ?? { url, focus: [reason || `Test ${name}`] }), area: name };
  });
  // Must come after the plans are taken, when `left` holds only those that no area wanted. They
  // are appended in the same order on both sides, so area and plan keep the same index.
  const areas = left.map(
    ({ area, url, focus, authMode }): ScopeArea => ({
      name: area,
      url,
      risk: 'medium',
      reason: focus.join('; '),
      requires_auth: authMode === 'precondition',
    }),
  );
  return { ...scope, areas: [...scope.areas, ...areas], initial_plans: [...plans, ...left] };
}

/**
 * The address with which the user corrects a scope that stands in the chat. One that was typed before the app was
 * looked at is where the test began, and corrects nothing.
 */
export function addressTypedSinceScope({ turn, baseDeps }: CoordinatorRuntime): string | undefined {
  const { messages, goal } = turn;
  const scope = messages.findLastIndex(({ actionArgs }) => actionArgs?.type === 'scope');
  if (scope < 0) return undefined;
  // Starts at the newest scope card and keeps only what the user wrote, without empty texts. The
  // goal is joined last, so an address in it counts as the latest.
  const texts = messages.slice(scope).flatMap(({ role, text }) => (role === 'user' && text) || []);
  const allowLocalFileUrls = baseDeps.computerUseService?.allowsLocalFileUrls?.() === true;
  return extractLatestValidUrlFromText([...texts, goal].join('\n'), { allowLocalFileUrls });
}

function mergeSignupAndLogin(
  runtime: CoordinatorRuntime,
  scope: ScopeCheckpointData,
  hasProjectCredentials: boolean,
): ScopeCheckpointData {
  // Looked up before the merge, which may drop the signup plan. Signup is kept despite an account
  // only if the turn is specific and a plan asks for it.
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
  // Areas dropped because of the account are listed with their reason, in place of any earlier
  // `left_out`. With other decisions the scope's own list stays.
  return {
    ...scope,
    areas,
    initial_plans: initialPlans,
    ...(isDropped && { left_out: affectedAreaNames.map(area => ({ area, reason: ACCOUNT_EXISTS })) }),
  };
}

/** What the agents' browsers had to tell, each thing once. */
function noticesOf({ turn }: CoordinatorRuntime): NonNullable<ScopeCheckpointData['notices']> {
  const notices = [...turn.childStates.values()].flatMap(({ result }) => result?.notices ?? []);
  // A Map keeps the place of a key's first entry and the value of its last. Reversed twice, A1,
  // B1, A2 becomes B1, A1: each kind has its earliest notice, at the place of its latest.
  return [...new Map(notices.toReversed().map(notice => [notice.kind, notice])).values()].reverse();
}

/**
 * Also the text by which the note is found again and removed, so a note in another wording would
 * be neither recognised nor taken away.
 */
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
    // The check for the note makes a second call harmless. A plan that is skipped for another
    // reason keeps it: "Slow" becomes "Slow. " and the note.
    if (!behindLogin.has(areaLabelKey(plan.area)) || plan.skip?.includes(NO_ACCOUNT)) return plan;
    return { ...plan, skip: plan.skip ? `${plan.skip}. ${NO_ACCOUNT}` : NO_ACCOUNT };
  });
}

/** There is an account now. */
export function withoutAccountNote(plan: PlanItem): PlanItem {
  const { skip, ...rest } = plan;
  // Takes away the joining dot and space along with the note, so "Slow. " and the note become
  // "Slow" again. If nothing else was there, the plan loses `skip` altogether.
  const others = skip?.replace(NO_ACCOUNT, '').replace(/[.\s]+$/, '');
  return others ? { ...rest, skip: others } : rest;
}

/** The card does not depend on it. */
async function rememberAreas(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  scope: ScopeCheckpointData,
): Promise<void> {
  try {
    // Awaited inside the try, so that a failed write ends in the log and the scope is still
    // returned.
    await persistScopeCheckpointToAppMap(runtime, session, scope);
  } catch (error) {
    runtime.log('warn', 'CoordinatorRuntime', 'Scope not added to the app map', { error: messageOf(error) });
  }
}
