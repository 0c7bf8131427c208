/*
 * Turns a scope that waits in the chat into tests and ends with something the user can read. It
 * settles the sign-in first, because that decides which plans can be tested at all, then selects
 * among those and hands them to `testApproved` together with the rest and their reasons. Depending
 * on the outcome, the model presents the findings or a fixed message says why nothing was tested.
 */
import type { ChatSession } from '@zorvanta/shared-types';
import type { ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import type { ApprovedPlan } from '../../contracts/coordinator.ts';
import { letModelPresent } from '../checkpoints/drain.ts';
import { NEEDS_CREDENTIALS } from '../checkpoints/notTested.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { planIsUserNamed } from '../results/areaNames.ts';
import { testApproved } from './fanOut.ts';
import { selectHighRiskPlans } from './selection.ts';
import { arrangeSignIn, decideSignIn, isBehindLogin, noteWalls } from './signIn.ts';

/** Tests the scope that the turn's own loop presented, the riskiest areas first, and asks the model for the findings. */
export async function executeCapturedScope(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  { hasUserScope }: { hasUserScope: boolean },
): Promise<void> {
  const { chat, turn } = runtime;
  const scope = chat.pendingScope;
  if (turn.scopeRun !== 'due' || !scope) return;
  // Closed before the first await, so a second call in this turn returns at once and no area is
  // tested twice.
  turn.scopeRun = 'closed';

  const signIn = await decideSignIn(runtime, session, scope);
  const asksForAccount = scope.needs.some(({ type }) => type === 'credentials');
  // Held back only if all three hold: the scope asks for credentials, there is no account, and no
  // other way to sign in was found. With `register` nothing is withheld.
  const withholdAuth = asksForAccount && !signIn.hasAccount && !signIn.method;
  const arranged = arrangeSignIn(scope, signIn);
  const isMapped = [...turn.childStates.values()].some(({ intent }) => intent?.area.isDiscovery);
  const wantsAll = hasUserScope && !isMapped;
  const possible = arranged.filter(({ whyUntested }) => !whyUntested).map(({ plan }) => plan);
  const selected = selectHighRiskPlans(
    { ...scope, initial_plans: possible },
    { registers: signIn.method === 'register', withholdAuth, hasUserScope, wantsAll },
  );
  // Plans that cannot be tested skip the selection but stay in the list. Of five plans with two
  // untestable, three are selected from; if two are taken, four are approved.
  const approved = [...selected, ...arranged.filter(({ whyUntested }) => whyUntested)];

  if (approved.every(({ whyUntested }) => whyUntested)) {
    return emitCoordinatorMessage(runtime, session, ALL_BEHIND_LOGIN);
  }
  const notice = withholdAuth && describeWithheld(scope, approved, hasUserScope);
  if (notice) await emitCoordinatorMessage(runtime, session, notice);
  const children = await testApproved(runtime, session, noteWalls(scope, approved, signIn), signIn);
  if (children.length > 0 || turn.isPaused) {
    await letModelPresent(runtime, session, 'Present findings checkpoint for the high-priority auto-run');
  } else {
    const wanted = approved.filter(({ whyUntested }) => !whyUntested);
    // Only the first area's reason is told; without one the text stays empty.
    const [reason = ''] = wanted.map(({ plan }) => turn.untestedAreas.get(plan.area));
    await emitCoordinatorMessage(runtime, session, `I mapped your app but couldn't test any area. ${reason}`);
  }
}

const ALL_BEHIND_LOGIN =
  "I mapped your app, but the highest-priority areas are behind a login. Add credentials (or share a test account) and I'll test them.";

function describeWithheld(
  scope: ScopeCheckpointData,
  approved: readonly ApprovedPlan[],
  hasUserScope: boolean,
): string | undefined {
  // Areas the user named come first, and by name. The general notice below is used only if there
  // are none.
  const isWanted = ({ plan, whyUntested }: ApprovedPlan) =>
    hasUserScope && whyUntested === NEEDS_CREDENTIALS && planIsUserNamed(scope, plan);
  const wanted = approved.filter(isWanted).map(({ plan }) => plan.area.trim());
  if (wanted.length > 0) {
    return `The area(s) you asked me to check — ${wanted.join(', ')} — are behind a login, so I can't test them without project credentials. Add a test account (or credentials) and I'll run them next.`;
  }
  // Nothing held back by a login means no notice.
  if (!approved.some(({ plan, whyUntested }) => whyUntested && isBehindLogin(scope, plan))) return undefined;
  return "Some areas are behind a login, but credentials were not provided — I'm testing the publicly reachable areas and deferred the authenticated ones. Share a test account (or add credentials) and I'll test them next.";
}
