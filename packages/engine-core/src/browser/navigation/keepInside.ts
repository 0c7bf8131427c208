import type { Frame, Page } from 'playwright-core';
import { browserActionsOf, INPUTS } from '../../contracts/actionKinds.ts';
import type { BrowserActionRequest, EnvStateMetadata } from '../../contracts/browserService.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import {
  type BoundaryAssessmentKind,
  type BoundaryDecision,
  isSignInAddress,
} from '../../scope/navigationBoundary.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { acceptArrival, assess, isOfApp, originUnderTest, resolveContainmentAction } from './boundary.ts';
import { leadsByItself } from './leadsByItself.ts';
import { canMovePage } from './lookingActions.ts';
import { isBlockedBySignIn, leaveSignIn } from './outsideSignIn.ts';
import { returnInside } from './returnInside.ts';

/** Brings an agent back that has left the environment under test, and says so. */
export async function keepInside(
  session: BrowserSession,
  request: BrowserActionRequest,
): Promise<EnvStateMetadata> {
  const { page, route } = session;
  route.isArriving &&= request.action === 'navigate' || !canMovePage(request);
  if (!route.hasMoved(page)) return {};
  if (await isBlockedBySignIn(session)) return leaveSignIn(session, request);

  const destUrl = page.url();
  if (route.isArriving) acceptArrival(session);
  const assessment = assess(session, destUrl);
  const decision = await resolveContainmentAction(session, assessment, destUrl);
  if (decision.action !== 'allow' && !killSwitchDisabled('TARGET_CONTAINMENT')) {
    return bringBack(session, request, destUrl, decision);
  }
  await rememberSignIn(session, assessment.kind, destUrl);
  route.stayedInside(page);
  return {};
}

/**
 * To be called before each action: servers may take longer than the last one has waited, and the next one hides how the
 * browser got where it is.
 */
export async function beginMove(session: BrowserSession, { action }: BrowserActionRequest): Promise<void> {
  const { page, route } = session;
  if (!MOVES.has(action)) return;
  if (route.hasMoved(page)) await rememberSignIn(session, assess(session, page.url()).kind, page.url());
  route.isAgentsMove = AGENTS_MOVES.has(action);
  if (!route.isAgentsMove || action === 'navigate') route.way = undefined;
}

/**
 * Before an input: `opens` is the address to which the page itself says that it leads. What shows in a frame of another
 * site can go anywhere.
 */
export function noteWay(session: BrowserSession, frame: Page | Frame, opens: string | undefined): void {
  const { route } = session;
  route.way = opens;
  const isFramed = 'parentFrame' in frame && frame.parentFrame() !== null;
  route.isAgentsMove ||= isFramed && /^https?:/.test(frame.url()) && !isOfApp(session, frame.url());
}

/** These go where the agent wants. */
const AGENTS_MOVES = browserActionsOf('navigate', 'tab', 'script');
const MOVES = browserActionsOf('navigate', 'tab', 'script', ...INPUTS);

async function rememberSignIn(
  session: BrowserSession,
  kind: BoundaryAssessmentKind,
  url: string,
): Promise<void> {
  const { route } = session;
  if (kind === 'no_website') return;
  const { origin, host } = new URL(url);
  if (kind === 'product_sign_in') route.ownOrigins.add(origin);
  const isOutside = kind === 'outside_sign_in';
  const isNew = isOutside && !route.appsSignInHosts.has(host);
  if (isNew && (await isLedByApp(session, host))) route.appsSignInHosts.add(host);
  route.signInHost = isOutside ? host : undefined;
}

/**
 * Anybody may have written a link, and pages tell agents what to open. To its own sign-in the app leads by its buttons, by
 * its server, and by the links of a page on which nobody else writes.
 */
async function isLedByApp(session: BrowserSession, signInHost: string): Promise<boolean> {
  const { route } = session;
  const { way, signInHost: before } = route;
  const { url: from, isScripted } = route.pageBefore;
  if (route.isArriving) return true;
  if (way !== undefined && isOfApp(session, way)) {
    // What a link adds to an address can say where the app shall lead.
    const place = way.replace(/\?[^#]*/g, '');
    const isSignIn = !place.includes('#') && APPS_SIGN_IN.test(new URL(place).pathname);
    const isAppsWay = isSignIn && place === way;
    if (isAppsWay || (await leadsByItself(session, place, { signInHost, isSignIn }))) return true;
  }
  if (isScripted || route.isAgentsMove) return false;
  if (way !== undefined) return isSignInPage(session, from);
  return before === undefined
    ? isOfApp(session, from) && !namesOtherSite(session, from)
    : route.appsSignInHosts.has(before);
}

/** As in "/login?next=https://...": whoever has written the link to this page says where the app leads from it. */
function namesOtherSite(session: BrowserSession, address: string): boolean {
  const values = new URLSearchParams(address.replace(/[?#]/g, '&')).values();
  return [...values].some(value => {
    const { protocol = '', href = '' } = URL.parse(value, address) ?? {};
    return /^https?:$/.test(protocol) && !isOfApp(session, href);
  });
}

/** "/login" and "/en/login", but not "/wiki/login". */
const APPS_SIGN_IN =
  /^(?:\/[a-z]{2}(?:-[a-z]{2})?)?(?:\/auth)?\/(?:log[-_]?in|sign[-_]?(?:in|up)|register)\/?$/i;

function isSignInPage(session: BrowserSession, address: string): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  const { appsSignInHosts } = session.route;
  return appsSignInHosts.has(url.host)
    ? isSignInAddress(url)
    : isOfApp(session, address) && APPS_SIGN_IN.test(url.pathname);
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
  const returnRoute = await returnInside(session, { leftByItself: !canMovePage(request) });
  session.log('brought an agent back', { dest, targetOrigin, reason, returnRoute });

  const outcome = returnRoute
    ? `so the browser went back to ${session.page.url()}`
    : 'and the browser found no way back';
  const advice =
    action === 'escalate' && !session.config.unattendedRun
      ? 'If the task needs that site, ask the user.'
      : 'This is a limit of the test, not a defect of the application. If the task needs that site, the user has to name its address in the chat or in the project’s memory.';
  session.note(
    `This led to ${dest}, outside the environment under test (${targetOrigin}), ${outcome}. ${advice}`,
  );
  if (returnRoute) session.route.stayedInside(session.page);
  return {
    crossEnvironmentContainment: { status: 'contained', destUrl: dest, targetOrigin, reason },
  };
}
