/*
 * Decides, once a page has moved, whether the agent may stay there. A blocking sign-in is dealt
 * with first; any other address is assessed, and then either remembered as a place to stay or left
 * again with a note to the agent. The session's `route` carries what later checks need: whether
 * the page is still arriving, which origins are the app's own and which sign-ins were met.
 */
import type { BrowserActionRequest, EnvStateMetadata } from '../../contracts/browserService.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import type { BoundaryAssessmentKind, BoundaryDecision } from '../../scope/navigationBoundary.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { isAppsSignIn } from './appsSignIn.ts';
import {
  acceptArrival,
  assess,
  hasAccount,
  isNamedForSecrets,
  originUnderTest,
  resolveContainmentAction,
} from './boundary.ts';
import { canMovePage } from './lookingActions.ts';
import { isBlockedBySignIn, leaveSignIn } from './outsideSignIn.ts';
import { returnInside } from './returnInside.ts';

/** Brings an agent back that has left the environment under test, and says so. */
export async function keepInside(
  session: BrowserSession,
  request: BrowserActionRequest,
): Promise<EnvStateMetadata> {
  const { page, route } = session;
  // This can only end an arrival, never begin one. After a mere look, a late redirect still counts
  // as part of opening the page; after a click it counts as leaving.
  route.isArriving &&= request.action === 'navigate' || !canMovePage(request);
  if (!route.hasMoved(page)) return {};
  // This comes before an arrival is accepted, so that a start address leading to such a sign-in is
  // not taken for the app.
  if (await isBlockedBySignIn(session)) return leaveSignIn(session, request);

  // Read once, because the page may move on while the decision is awaited.
  const destUrl = page.url();
  if (route.isArriving) acceptArrival(session);
  const assessment = assess(session, destUrl);
  const decision = await resolveContainmentAction(session, assessment, destUrl);
  if (decision.action !== 'allow' && !killSwitchDisabled('TARGET_CONTAINMENT')) {
    return bringBack(session, request, destUrl, decision);
  }
  // Also reached when containment is switched off, so a foreign page is then recorded like an
  // allowed one.
  rememberSignIn(session, assessment.kind, destUrl);
  route.stayedInside(page);
  return {};
}

function rememberSignIn(session: BrowserSession, kind: BoundaryAssessmentKind, url: string): void {
  const { route } = session;
  // Such an address leaves the current sign-in as it is.
  if (kind === 'no_website') return;
  const { origin, host } = new URL(url);
  if (kind === 'product_sign_in') route.ownOrigins.add(origin);
  // Any other website ends the sign-in under way, while `signInHosts` keeps each host that was
  // met.
  route.signInHost = kind === 'outside_sign_in' ? host : undefined;
  if (!route.signInHost) return;
  route.signInHosts.add(host);
  // While the agent looks for the fields: a password may follow, and whether it may go there takes seconds to find out.
  if (hasAccount(session) && !isNamedForSecrets(session, url)) void isAppsSignIn(session, host);
}

async function bringBack(
  session: BrowserSession,
  request: BrowserActionRequest,
  destUrl: string,
  { action, reason }: BoundaryDecision,
): Promise<EnvStateMetadata> {
  // What follows the path may hold codes and tokens.
  const dest = destUrl.replace(/[?#].*$/s, '');
  const targetOrigin = originUnderTest(session);
  // If the action could not have moved the page, the page must have left by itself.
  const returnRoute = await returnInside(session, { leftByItself: !canMovePage(request) });
  session.log('brought an agent back', { dest, targetOrigin, reason, returnRoute });

  const outcome = returnRoute
    ? `so the browser went back to ${session.page.url()}`
    : 'and the browser found no way back';
  // Browsers keep pages for whoever goes back, and the app may have signed the agent out on the way.
  const asBefore =
    returnRoute === 'history_back'
      ? ' That page is shown as it was before. To see what this has changed in the app, open its address again.'
      : '';
  const advice =
    action === 'escalate' && !session.config.unattendedRun
      ? 'If the task needs that site, ask the user.'
      : 'This is a limit of the test, not a defect of the application. If the user has named that site, open it by its address. Otherwise the user has to do so, in the chat or in the project’s memory, if the task needs it.';
  session.note(
    `This led to ${dest}, outside the environment under test (${targetOrigin}), ${outcome}.${asBefore} ${advice}`,
  );
  // Without a way back the page is still outside, so the move is not recorded as settled.
  if (returnRoute) session.route.stayedInside(session.page);
  return {
    crossEnvironmentContainment: { status: 'contained', destUrl: dest, targetOrigin, reason },
  };
}
