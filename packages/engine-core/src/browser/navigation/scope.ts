import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import { killSwitchDisabled } from '../../featureFlags.ts';
import { decideScopedNavigation } from '../../scope/navigationScope.ts';
import type { BrowserSession } from '../sessions/session.ts';

/** The answer instead of a navigation that the session's scope does not allow, or nothing. */
export function refuseOutsideScope(
  session: BrowserSession,
  targetUrl: string,
  origin: 'typed' | 'link on the page',
): EnvStateMetadata | undefined {
  const { config, route } = session;
  const currentUrl = session.page.url();
  const target = URL.parse(targetUrl, currentUrl) ?? URL.parse(targetUrl);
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
