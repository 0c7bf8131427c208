// Signing up and signing in are one journey: whoever tests the login needs the account that the sign-up creates.
import { isNothingBut } from '../../accounts/signupArea.ts';
import type { PlanItem, ScopeArea } from '../../contracts/checkpoints.ts';
import { areaLabelKey } from '../project/areaNames.ts';
import { readCapabilities } from './areaIntent.ts';

/**
 * arrangeSignIn relies on this name: when a stored account is to be used, withoutSignup compares a
 * plan's area with it through areaLabelKey and splits the merged plan into "Sign in" and a "Sign
 * up" that is left out. A plan under another name would be left out as a whole, login included.
 */
export const MERGED_AREA_NAME = 'Sign up & Sign in';
/**
 * selectWanted picks high risk first, so the journey is among the first plans even where both
 * entrances were rated lower.
 */
const MERGED_AREA_RISK = 'high';
const MERGED_AREA_REASON = 'Critical entry — covers account creation, email verification, and first sign-in';
const MERGED_FOCUS = [
  'Real end-to-end registration with the test email identity',
  'Email verification, when the app asks for it',
  'Sign in using the credentials that were just registered',
  'Confirm the post-login authenticated UI is reachable',
];
/** The plan for the login was written when there was no account for it. */
const HAS_ACCOUNT = 'But what is left out for want of an account, test with the one that you register';

interface SignupLoginScope {
  areas: readonly ScopeArea[];
  initialPlans: readonly PlanItem[];
  hasProjectCredentials: boolean;
  /** The user asked for the sign-up. */
  preserveSignupWithCredentials: boolean;
}

interface SignupLoginMerge {
  areas: ScopeArea[];
  initialPlans: PlanItem[];
  decision: 'no_change' | 'dropped_signup_with_creds' | 'merged_signup_login';
  affectedAreaNames: string[];
}

/** Leaves the given lists as they are. */
export function applySignupLoginMerge(scope: SignupLoginScope): SignupLoginMerge {
  const areas = [...scope.areas];
  const initialPlans = [...scope.initialPlans];
  const signup = findEntrance('signup', areas, initialPlans);
  const login = findEntrance('login', areas, initialPlans);
  // One area can serve as both entrances, for instance when a signup plan and a login plan name
  // the same area. There is nothing to join then, and the copies go back unchanged.
  if (!signup || !login || signup.area === login.area) {
    return { areas, initialPlans, decision: 'no_change', affectedAreaNames: [] };
  }

  // Several plans may share one area, so the name counts beside the identity of the plan that was
  // found.
  const isOf = (entrance: Entrance, plan: PlanItem) =>
    plan === entrance.plan || isSameName(plan.area, entrance.area.name);
  const isAskedFor = scope.preserveSignupWithCredentials || signup.area.origin === 'user_scope';
  // With a stored account the login can be tested without registering, so the sign-up goes and the
  // login keeps its own area and plan. A sign-up that the user asked for is merged instead.
  if (scope.hasProjectCredentials && !isAskedFor) {
    return {
      areas: areas.filter(area => area !== signup.area),
      initialPlans: initialPlans.filter(plan => !isOf(signup, plan)),
      decision: 'dropped_signup_with_creds',
      affectedAreaNames: [signup.area.name || '(unnamed signup)'],
    };
  }

  // The merged area takes the place of whichever entrance comes first, and the other one vanishes:
  // Orders, Sign up, Login, Cart become Orders, Sign up & Sign in, Cart. Among the plans the
  // merged one moves to the very front, since other areas may need its account.
  const first = areas.findIndex(area => area === signup.area || area === login.area);
  const isMerged = (area: ScopeArea) => area === signup.area || area === login.area;
  const others = initialPlans.filter(plan => !isOf(signup, plan) && !isOf(login, plan));
  return {
    areas: areas.flatMap((area, index) =>
      index === first ? [mergedArea(signup, login)] : isMerged(area) ? [] : [area],
    ),
    initialPlans: [mergedPlan(signup, login), ...others],
    decision: 'merged_signup_login',
    affectedAreaNames: [signup.area.name || '(unnamed signup)', login.area.name || '(unnamed login)'],
  };
}

const isSameName = (one: string, other: string): boolean => areaLabelKey(one) === areaLabelKey(other);

interface Entrance {
  area: ScopeArea;
  plan?: PlanItem;
}

/** What a plan says of its area counts more than a name. */
function findEntrance(
  kind: 'signup' | 'login',
  areas: readonly ScopeArea[],
  plans: readonly PlanItem[],
): Entrance | undefined {
  // Three ways lead to the area, the surest first: the name in the typed plan, then that plan's
  // address if exactly one area has it, then an open area whose name means nothing but this
  // entrance. Without an area there is no entrance, even if a typed plan exists, and so no merge.
  // The plan itself may be missing.
  const typed = plans.find(({ authSurfaceKind }) => authSurfaceKind === kind);
  // In many apps all areas have the same address.
  const atItsAddress = areas.filter(({ url }) => typed?.url && url === typed.url);
  const area =
    areas.find(({ name }) => typed && isSameName(name, typed.area)) ??
    (atItsAddress.length === 1 ? atItsAddress[0] : undefined) ??
    areas.find(({ name, requires_auth }) => !requires_auth && isNothingBut(kind, name));
  return area && { area, plan: typed ?? plans.find(plan => isSameName(plan.area, area.name)) };
}

const mergedArea = (signup: Entrance, login: Entrance): ScopeArea => ({
  name: MERGED_AREA_NAME,
  url: signup.area.url || login.area.url,
  risk: MERGED_AREA_RISK,
  reason: MERGED_AREA_REASON,
  // The child creates the account that others need.
  requires_auth: false,
});

/**
 * Either plan may be missing, or both; the areas then supply the address, and MERGED_FOCUS the
 * goals.
 */
function mergedPlan(signup: Entrance, login: Entrance): PlanItem {
  const plans = [signup.plan, login.plan].filter(plan => plan !== undefined);
  // Takes the first defined value, the sign-up's before the login's, unless one of the plans has
  // the preferred one. If the sign-up says false for allowExternalNavigation and the login true,
  // the result is true. With no value at all the key is left out instead of being set to
  // undefined.
  const firstOf = <Key extends keyof PlanItem>(key: Key, preferred?: PlanItem[Key]) => {
    const values = plans.map(plan => plan[key]).filter(value => value !== undefined);
    const value = preferred !== undefined && values.includes(preferred) ? preferred : values[0];
    return value === undefined ? {} : { [key]: value };
  };
  const capabilities = readCapabilities(
    plans.flatMap(({ requiredCapabilities }) => readCapabilities(requiredCapabilities)),
  );
  // A login plan that skips "Credentials not provided — testing unauthenticated flows only" keeps
  // that sentence and gets HAS_ACCOUNT after it, or the agent would leave out what its new account
  // opens. One final full stop is cut from each part, because the join puts its own between them.
  const skip = [signup.plan?.skip, login.plan?.skip, login.plan?.skip && HAS_ACCOUNT]
    .map(text => text?.trim().replace(/\.$/, ''))
    .filter(Boolean)
    .join('. ');
  // The kind "signup" matters to signIn.ts: decideSignIn concludes from it that an account can be
  // registered, and arrangeSignIn finds by it the plan to split when the user chooses the stored
  // account.
  return {
    area: MERGED_AREA_NAME,
    url: signup.plan?.url || signup.area.url || login.plan?.url || login.area.url,
    focus: withoutRepeats([...MERGED_FOCUS, ...plans.flatMap(({ focus }) => focus ?? [])]),
    authMode: 'under_test',
    authSurfaceKind: 'signup',
    ...firstOf('identityPosture'),
    ...(capabilities.length > 0 && { requiredCapabilities: { capabilities } }),
    ...firstOf('allowExternalNavigation', true),
    ...(skip && { skip }),
  };
}

/**
 * Goals count as equal regardless of case and spacing: of "Sign in  now" and "sign in now" the
 * first wording stays, in its place. Blank goals are dropped.
 */
function withoutRepeats(goals: readonly string[]): string[] {
  const byText = new Map<string, string>();
  for (const goal of goals.map(text => text.trim())) {
    const key = goal.toLowerCase().replace(/\s+/g, ' ');
    if (key && !byText.has(key)) byText.set(key, goal);
  }
  return [...byText.values()];
}
