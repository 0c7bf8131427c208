// What agents are told about a navigation that ended elsewhere than they may think.
import type { NavigateMeta } from '../contracts/browserService.ts';
import { appAt } from './navigationBoundary.ts';

/** A redirect to another app that ended at a sign-in page: the requested page needs an account there. */
export interface PreviewAuthFinding {
  requestedUrl: string;
  finalUrl: string;
  redirectChain: string[];
  detectedProvider: string;
  /** Source of the pattern that knew the sign-in page by its path. */
  matchedPattern: string;
}

const SIGN_IN_PATHS = [
  /^\/log-?in(?=\/|$)/i,
  /^\/sign-?in(?=\/|$)/i,
  /^\/auth(?=\/|$)/i,
  /^\/authorize(?=\/|$)/i,
  /^\/oauth2?(?=\/|$)/i,
  /^\/sso(?=\/|$)/i,
];

export function computeNavigateMeta(visit: {
  requestedUrl: string;
  finalUrl: string;
  redirectChain?: string[];
  previousUrl?: string;
  staysLoaded?: boolean;
}): NavigateMeta {
  const requested = URL.parse(visit.requestedUrl);
  const final = URL.parse(visit.finalUrl);
  return {
    requestedUrl: visit.requestedUrl,
    finalUrl: visit.finalUrl,
    originChanged: requested !== null && final !== null && requested.origin !== final.origin,
    redirectChain: visit.redirectChain ?? [],
    ...(visit.previousUrl !== undefined && { previousUrl: visit.previousUrl }),
    ...(visit.staysLoaded && { staysLoaded: true }),
  };
}

export function detectPreviewRequiresAuth(meta: NavigateMeta): PreviewAuthFinding | null {
  const path = URL.parse(meta.finalUrl)?.pathname;
  // Many apps lead to "www" or to HTTPS, and their own sign-in is for the agent to use.
  if (path === undefined || appAt(meta.requestedUrl) === appAt(meta.finalUrl)) return null;
  const pattern = SIGN_IN_PATHS.find(each => each.test(path));
  if (!pattern) return null;
  return {
    requestedUrl: meta.requestedUrl,
    finalUrl: meta.finalUrl,
    redirectChain: meta.redirectChain,
    detectedProvider: 'generic',
    matchedPattern: pattern.source,
  };
}

/** Nothing when the navigation stayed on its origin. */
export function formatCrossOriginNavigateNote(
  meta: NavigateMeta,
  signIn: PreviewAuthFinding | null = detectPreviewRequiresAuth(meta),
): string | null {
  if (!meta.originChanged) return null;
  const chain = meta.redirectChain.join(' -> ') || '(direct)';
  const redirect = `navigate: requested ${meta.requestedUrl}, redirected cross-origin to ${meta.finalUrl} via ${chain}.`;
  if (!signIn) return redirect;
  return `${redirect} This destination looks like an authentication bridge (path matches ${signIn.matchedPattern}). The requested URL likely requires credentials Zorvanta does not have. Do NOT retry navigate to ${meta.requestedUrl} in this turn — instead, surface this to the user (ask whether they have credentials for the preview, or want to provide a different URL).`;
}

/** Who wants to know whether something is kept has to know whether the page was loaded anew, and in which state. */
export function formatSamePageNavigateNote(meta: NavigateMeta): string | null {
  if (meta.staysLoaded)
    return `Note: the page was NOT loaded anew, only the part behind the "#" has changed. To load it anew, navigate to ${meta.requestedUrl} once more.`;
  const previous = URL.parse(meta.previousUrl ?? '');
  const requested = URL.parse(meta.requestedUrl);
  if (!previous || !requested || previous.origin !== requested.origin) return null;
  if (withoutTrailingSlash(previous.pathname) !== withoutTrailingSlash(requested.pathname)) return null;
  if (!hasState(previous) || hasState(requested)) return null;
  const dropped = previous.search === '' ? 'its part behind the "#" was' : 'query parameters were';
  return `Note: you navigated to ${meta.requestedUrl} but the page before navigation was ${meta.previousUrl} — ${dropped} dropped, so the page was loaded anew, but in a different state (often a fresh/empty view). If the intent was to see the same state again, navigate to ${meta.previousUrl} exactly.`;
}

function withoutTrailingSlash(path: string): string {
  return path.length > 1 && path.endsWith('/') ? path.slice(0, -1) : path;
}

function hasState(url: URL): boolean {
  return url.search !== '' || url.hash !== '';
}
