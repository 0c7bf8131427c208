/*
 * Decides whether an address may be opened or written to, and answers with metadata for the agent
 * instead of throwing. Navigation passes through the local file rule, then the origins the app
 * itself has led to, then the configured scope. Writes pass the same checks first and then the
 * containment boundary, which the kill switch can turn off. In both functions, undefined means go
 * ahead.
 */
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { decideScopedNavigation } from '../../scope/navigationScope.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { assess, originUnderTest, resolveContainmentAction } from './boundary.ts';
import { refuseLocalFile } from './localFiles.ts';

/** The answer instead of a navigation that the session does not allow, or nothing. */
export function refuseOutsideScope(
  session: BrowserSession,
  targetUrl: string,
  origin: 'typed' | 'link on the page',
): EnvStateMetadata | undefined {
  const refusal = refuseLocalFile(session, targetUrl);
  if (refusal) return { error: `${targetUrl} was not opened. ${refusal}.` };
  const { config, route } = session;
  const currentUrl = session.page.url();
  // A relative target such as "/orders" resolves against the current page; the second attempt
  // serves an absolute target when the current address is no usable base. A target that neither
  // can read still goes to the scope decision.
  const target = URL.parse(targetUrl, currentUrl) ?? URL.parse(targetUrl);
  // The whole origin passes here, whatever paths the scope lists.
  if (target && route.canonicalOrigins.has(target.origin)) return undefined;

  const { allowed, reason, matchedScope } = decideScopedNavigation({
    targetUrl,
    currentUrl,
    scope: config.browserNavigationScope,
    allowExternalNavigation: config.allowExternalNavigation,
    httpsCertFallbackHost: route.certificateFallbackHost,
    pageAuthoredTarget: origin === 'link on the page',
    sameOriginLinksAllowed: !killSwitchDisabled('SCOPE_SAME_ORIGIN_LINKS'),
  });
  if (reason === 'same_origin_link') session.log('a link leaves the paths of the scope', { matchedScope });
  if (allowed) return undefined;
  const scope = config.browserNavigationScope?.join(', ');
  return {
    error: `${targetUrl} is outside this agent's scope (${scope}) and was not opened.`,
    scopedNavigation: { status: 'blocked', targetUrl, reason },
  };
}

/** The answer instead of a request that would change data where the agent itself may not go, or nothing. */
export async function refuseWriteTo(
  session: BrowserSession,
  url: string,
): Promise<EnvStateMetadata | undefined> {
  // Passing 'typed' keeps pageAuthoredTarget false, so a write is never presented as a link that
  // the page offered.
  const outsideScope = refuseOutsideScope(session, url, 'typed');
  if (outsideScope || killSwitchDisabled('TARGET_CONTAINMENT')) return outsideScope;
  // Only 'allow' lets the write through; whatever else the containment answers ends in the refusal
  // below.
  const { action } = await resolveContainmentAction(session, assess(session, url), url);
  if (action === 'allow') return undefined;
  const { origin } = new URL(url);
  return {
    error: `${origin} is outside the environment under test (${originUnderTest(session)}), so nothing was sent there. This is a limit of the test, not a defect of the application.`,
  };
}
