// Whether the app has a login, whether the project has an account for it, and who has used it: cards offer tests by that.
import type { AppMapSurface, ChatSession } from '@zorvanta/shared-types';
import type { FindingsCheckpointData, PlanItem, ScopeArea } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { SIGNED_IN } from '../../contracts/explorer.ts';
import { messageOf } from '../../errors/errorText.ts';
import { cardsOf } from '../chat/cards.ts';
import type { LeadAgent } from '../lead.ts';
import { hasTestAccount } from '../scoping/signIn.ts';
import { hasTested } from '../sending/child/testedAreas.ts';

/** It may have come into a browser in which another one has signed in. Then only its plan tells. */
export const wasSignedIn = ({ result }: Pick<ChildState, 'result'>): boolean =>
  result?.deeds?.some(deed => deed.startsWith(SIGNED_IN)) === true ||
  result?.draftTestCase?.steps.some(({ authRole }) => authRole === 'login') === true;

export async function describeSignIn(
  runtime: LeadAgent,
  session: ChatSession,
  testers: readonly ChildState[],
): Promise<Pick<FindingsCheckpointData, 'has_auth_surface' | 'hasExistingCredentials' | 'was_signed_in'>> {
  const { turn } = runtime;
  const [hasExistingCredentials, has_auth_surface] = await Promise.all([
    hasTestAccount(runtime, session),
    hasAuthSurface(runtime, session),
  ]);
  // Its agents find the browser as those before them have left it.
  const wasBefore = cardsOf(turn.messages, 'findings').at(-1)?.data.was_signed_in && !turn.isAsGuest;
  const isSignedIn = testers.some(child => hasTested(child) && (wasBefore || wasSignedIn(child)));
  return {
    ...(has_auth_surface !== undefined && { has_auth_surface }),
    ...(hasExistingCredentials !== undefined && { hasExistingCredentials }),
    ...(isSignedIn && { was_signed_in: true }),
  };
}

async function hasAuthSurface(runtime: LeadAgent, { projectId }: ChatSession): Promise<boolean | undefined> {
  const { baseDeps, chat, turn } = runtime;
  const scope = chat.pendingScope ?? cardsOf(turn.messages, 'scope').at(-1)?.data;
  // A scope is no longer pending when its areas are tested.
  const tested = [...turn.childStates.values()].flatMap(({ intent }) => intent?.area ?? []);
  try {
    return computeHasAuthSurface({
      areas: scope?.areas,
      initialPlans: [...(scope?.initial_plans ?? []), ...tested],
      appMapSurfaces: (await baseDeps.appMapRepo?.get(projectId))?.surfaces,
      testEmailNeeded: scope?.testEmailNeeded,
    });
  } catch (error) {
    runtime.log('warn', 'CoordinatorRuntime', 'App map unreadable', { error: messageOf(error) });
    return undefined;
  }
}

const computeHasAuthSurface = ({
  areas = [],
  initialPlans = [],
  appMapSurfaces = [],
  testEmailNeeded,
}: {
  areas?: readonly Pick<ScopeArea, 'requires_auth'>[];
  initialPlans?: readonly Pick<PlanItem, 'authSurfaceKind'>[];
  appMapSurfaces?: readonly Pick<AppMapSurface, 'auth_required'>[];
  testEmailNeeded?: boolean;
}): boolean =>
  testEmailNeeded === true ||
  areas.some(({ requires_auth }) => requires_auth === true) ||
  initialPlans.some(({ authSurfaceKind }) => Boolean(authSurfaceKind?.trim())) ||
  appMapSurfaces.some(({ auth_required }) => auth_required === true);
