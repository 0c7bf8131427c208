// Which addresses an agent's browser may open, and which addresses are worth opening at all. Nothing here throws:
// agents and users write these texts by hand.
import { type AreaDescription, isSignupClassArea } from '../accounts/signupArea.ts';
import { classifyHost } from '../errors/preflightErrors.ts';

/** One place that an agent is confined to: everything below a path of one origin. */
export interface NavigationScopeEntry {
  /** As written. */
  raw: string;
  origin: string;
  /** Ends in "/", so that "/app/" does not cover "/apple". */
  pathPrefix: string;
}

export interface ScopedNavigationRequest {
  /** May be relative to the current page. */
  targetUrl: string;
  currentUrl: string;
  /** Addresses and root-relative paths. */
  scope?: readonly string[];
  allowExternalNavigation?: boolean;
  /** Host whose certificate was refused, so that the browser went on without HTTPS. */
  httpsCertFallbackHost?: string;
  /** The page itself links to the target; an agent cannot have made it up. */
  pageAuthoredTarget?: boolean;
  sameOriginLinksAllowed?: boolean;
}

export type ScopedNavigationReason =
  | 'non_http_target'
  | 'no_scope'
  | 'external_validation_exception'
  | 'scope_match'
  | 'same_origin_link'
  | 'auth_surface_exception'
  | 'outside_scope';

export interface ScopedNavigationDecision {
  allowed: boolean;
  reason: ScopedNavigationReason;
  /** The entry that allowed the target. */
  matchedScope?: string;
}

export const AUTH_SURFACE_PATH_RE =
  /(?:^|\/)(?:auth|login|log-in|sign-?in|sign-?up|register|registration|create-?account|account\/(?:new|create)|verify-?email|email-?verification|confirm-?email|password-?reset|forgot-?password)(?:[/?#]|$)/i;
export const AUTH_SURFACE_QUERY_RE =
  /(?:^|&)(?:mode|screen|view|step)=(?:sign[_-]?up|register|login|sign[_-]?in)(?:\W|$)/i;

const WEB_ADDRESS = /^https?:\/\//i;
const IPV4_HOST = /^\d{1,3}(?:\.\d{1,3}){3}$/;
/** "xn--" begins those that are not written in Latin letters. */
const TOP_LEVEL_DOMAIN = /\.(?:[a-z]{2,}|xn--[a-z\d-]+)$/i;

export function parseBrowserNavigationScope(
  scope: readonly string[] | undefined,
  currentUrl?: string,
): NavigationScopeEntry[] {
  const base = WEB_ADDRESS.test(currentUrl ?? '') ? currentUrl : undefined;
  return (scope ?? []).flatMap(entry => {
    const raw = String(entry ?? '').trim();
    const url = WEB_ADDRESS.test(raw)
      ? URL.parse(raw)
      : raw.startsWith('/') && base
        ? URL.parse(raw, base)
        : null;
    if (!url || !isWebUrl(url)) return [];
    return [{ raw, origin: url.origin, pathPrefix: normalizePathPrefix(url.pathname) }];
  });
}

/** The first rule that applies decides. */
export function decideScopedNavigation(request: ScopedNavigationRequest): ScopedNavigationDecision {
  const target = URL.parse(request.targetUrl, request.currentUrl) ?? URL.parse(request.targetUrl);
  if (!target || !isWebUrl(target)) return { allowed: true, reason: 'non_http_target' };

  const entries = parseBrowserNavigationScope(request.scope, request.currentUrl);
  if (entries.length === 0) return { allowed: true, reason: 'no_scope' };
  if (request.allowExternalNavigation) return { allowed: true, reason: 'external_validation_exception' };

  const onSameOrigin = entries.filter(entry =>
    isEquivalentOrigin(new URL(entry.origin), target, request.httpsCertFallbackHost),
  );
  const covering = onSameOrigin.find(entry => matchesPathPrefix(target.pathname, entry.pathPrefix));
  if (covering) return { allowed: true, reason: 'scope_match', matchedScope: covering.raw };
  if (onSameOrigin[0] && request.pageAuthoredTarget && request.sameOriginLinksAllowed) {
    return { allowed: true, reason: 'same_origin_link', matchedScope: onSameOrigin[0].raw };
  }

  const targetDomain = registrableDomain(target.hostname);
  if (
    isAuthSurfaceUrl(target) &&
    entries.some(entry => registrableDomain(new URL(entry.origin).hostname) === targetDomain)
  ) {
    return { allowed: true, reason: 'auth_surface_exception' };
  }
  return { allowed: false, reason: 'outside_scope' };
}

export function normalizePathPrefix(pathname: string): string {
  return pathname.endsWith('/') ? pathname : `${pathname}/`;
}

export function matchesPathPrefix(pathname: string, pathPrefix: string): boolean {
  return normalizePathPrefix(pathname).startsWith(pathPrefix);
}

/** Whether people sign in, sign up or confirm their address there. */
export function isAuthSurfaceUrl(url: URL): boolean {
  return AUTH_SURFACE_PATH_RE.test(url.pathname) || AUTH_SURFACE_QUERY_RE.test(url.search.slice(1));
}

function isWebUrl(url: URL): boolean {
  return url.protocol === 'http:' || url.protocol === 'https:';
}

function isEquivalentOrigin(entry: URL, target: URL, httpsCertFallbackHost?: string): boolean {
  if (entry.port !== target.port) return false;
  if (entry.protocol === target.protocol) {
    return entry.hostname.replace(/^www\./, '') === target.hostname.replace(/^www\./, '');
  }
  return (
    entry.protocol === 'https:' &&
    entry.hostname === httpsCertFallbackHost &&
    target.hostname === httpsCertFallbackHost
  );
}

/** The last two labels, without a list of public suffixes. An IP address has no domain, so it stands for itself. */
function registrableDomain(hostname: string): string {
  if (IPV4_HOST.test(hostname)) return hostname;
  return hostname.toLowerCase().split('.').filter(Boolean).slice(-2).join('.');
}

/** For flows that lead across the paths of an app: the whole origin of the address, or the given scope without one. */
export function broadenScopeToOrigin(url: string | undefined, originalScope: string[]): string[] {
  const origin = WEB_ADDRESS.test(url ?? '') ? URL.parse(url!)?.origin : undefined;
  return origin ? [`${origin}/`] : originalScope;
}

export function broadenScopeForSignup(
  plan: AreaDescription & { url?: string },
  originalScope: string[],
): string[] {
  return isSignupClassArea(plan) ? broadenScopeToOrigin(plan.url, originalScope) : originalScope;
}

export function broadenScopeForCapability(
  capability: string | undefined,
  url: string | undefined,
  originalScope: string[],
): string[] {
  return capability === 'email_verification' ? broadenScopeToOrigin(url, originalScope) : originalScope;
}

/** An address that a browser can try, in whatever network its host may be. Whether somebody answers there is seen then. */
export function isOpenableUrl(url: string, { allowLocalFileUrls }: { allowLocalFileUrls: boolean }): boolean {
  const parsed = URL.parse(url);
  return parsed?.protocol === 'file:' ? allowLocalFileUrls : parsed !== null && isWebUrl(parsed);
}

/** Whether a word can name an app under test. One that only looks like a host cannot. */
export function isValidDiscoveryUrl(url: string, options: { allowLocalFileUrls: boolean }): boolean {
  const parsed = URL.parse(url);
  if (parsed?.protocol === 'file:') return options.allowLocalFileUrls;
  if (!parsed || !isWebUrl(parsed)) return false;
  const host = parsed.hostname;
  return host === 'localhost' || IPV4_HOST.test(host) || host.startsWith('[') || TOP_LEVEL_DOMAIN.test(host);
}

export function isFileProtocolUrl(url: string): boolean {
  return URL.parse(url)?.protocol === 'file:';
}

/** Scripts that leave no blanks between words: what such a sentence says next would pass for a part of the address. */
export const UNSPACED = String.raw`\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}\p{scx=Lao}\p{scx=Khmr}\p{scx=Mymr}`;
/** Up to a quotation mark of any kind. Only the name of a site may be written in such a script. */
const HTTP_URL = new RegExp(
  String.raw`https?:\/\/(?=[\p{L}\d])(?:(?:[\p{L}\p{M}\p{N}_\-]+\.)+[a-z][a-z\d\-]+)?[^\s<>"\{\}\|\\\^\x60\[\]\p{Pi}\p{Pf}„‚…${UNSPACED}]*`,
  'giu',
);

/** "https://anna:p@ss@shop.test" is the shop's address, also where something stands in for the secret. */
const SIGN_IN = /(?<=https?:\/\/)(?:[^\s/?#,;|[\]]|\[[^[\]\n]*\])+@/gi;

export const withoutSignIns = (text: string): string => text.replace(SIGN_IN, '');

/** In text order, repeats included, and without sign-ins. */
export const extractHttpUrls = (text: string): string[] =>
  (withoutSignIns(text).match(HTTP_URL) ?? [])
    .map(stripUrlTrailingPunctuation)
    .filter(url => !PLACE_IN_CODE.test(url));

/** What a stack trace names is no page that anybody could open: "http://shop.test/app.js:88:21" */
const PLACE_IN_CODE = /^\w+:\/\/[^/]+\/.*:\d+:\d+$/;

/** The end of a sentence, a bracket or a mark-up around an address is no part of it. */
export function stripUrlTrailingPunctuation(value: string): string {
  let end = value.length;
  while ('.,;:!?)]}>\'"*'.includes(value[end - 1] ?? ' ') && !closesOwnBracket(value, end)) end -= 1;
  return value.slice(0, end);
}

/** As in https://wiki.test/Mug_(cup) */
const closesOwnBracket = (text: string, end: number): boolean =>
  text[end - 1] === ')' && text.lastIndexOf('(', end - 2) > text.lastIndexOf(')', end - 2);

/** Addresses as people type them: often in quotes, and without the protocol. */
export function ensureUrlProtocol(text: string): string {
  const address = text
    .trim()
    .replace(/^["'`“”‘’]+|["'`“”‘’]+$/g, '')
    .trim();
  if (!address || address === 'about:blank' || /^[a-z][a-z\d+.-]*:\/\//i.test(address)) return address;
  // Servers on one's own machine and network rarely have a certificate.
  const host = URL.parse(`http://${address}`)?.hostname;
  return `${host && classifyHost(host) ? 'http' : 'https'}://${address}`;
}
