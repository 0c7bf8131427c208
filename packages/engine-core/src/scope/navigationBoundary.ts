// Where the environment under test ends. An agent that leaves it tests somebody else's site or, worse, works on the
// real data of production while staging is under test. Nothing here calls `returnRouteResetsPageState`.
import { classifyHost } from '../errors/preflightErrors.ts';
import { isAuthSurfaceUrl } from './navigationScope.ts';

/** What a judge says about two hosts of one domain. */
export interface BoundaryVerdict {
  relation: 'same_environment' | 'different_environment' | 'uncertain';
  /** 0 to 1. */
  confidence: number;
  reason: string;
}

export type BoundaryAssessmentKind =
  /** A blank page, or one made by the app itself. */
  | 'no_website'
  | 'same_environment'
  | 'external_allowed'
  /** The product's own sign-in on another host, which is part of the app from then on. */
  | 'product_sign_in'
  /** A sign-in that comes back to the app, on a site that is none of it. */
  | 'outside_sign_in'
  /** Another host of the app's domain: its dashboard, or its production. */
  | 'same_product_ambiguous'
  | 'other_environment'
  | 'other_site';

export interface BoundaryAssessment {
  kind: BoundaryAssessmentKind;
  leaning: 'allow' | 'contain';
}

export interface BoundaryQuestion {
  destUrl: string;
  /** Every address that is known to be inside; the app under test comes first. */
  appUrls: readonly string[];
  allowExternalNavigation?: boolean;
  /** The project has an account, so that a sign-in elsewhere can succeed. */
  hasLoginIdentity?: boolean;
}

const ALLOWED = { leaning: 'allow' } as const;
const CONTAINED = { leaning: 'contain' } as const;

export function assessNavigationBoundary(question: BoundaryQuestion): BoundaryAssessment {
  const { destUrl, allowExternalNavigation, hasLoginIdentity } = question;
  // Advertisements open windows with pages that they have made themselves.
  const dest = URL.parse(destUrl.replace(/^blob:(?=http)/i, ''));
  const app = question.appUrls.flatMap(url => URL.parse(url) ?? []);
  if (!dest || app.length === 0 || !['http:', 'https:', 'file:'].includes(dest.protocol)) {
    return { kind: 'no_website', ...ALLOWED };
  }
  if (app.some(url => isSameHost(url, dest))) return { kind: 'same_environment', ...ALLOWED };
  if (allowExternalNavigation) return { kind: 'external_allowed', ...ALLOWED };
  if (dest.protocol === 'file:') return { kind: 'other_site', ...CONTAINED };

  const product = app.filter(url => registrableDomain(url.hostname) === registrableDomain(dest.hostname));
  if (product.length === 0) {
    return hasLoginIdentity && isSignInAddress(dest)
      ? { kind: 'outside_sign_in', ...ALLOWED }
      : { kind: 'other_site', ...CONTAINED };
  }
  if (product.every(url => isCrossEnvironmentEscape(url.href, destUrl))) {
    return isSignInAddress(dest) && returnsToApp(dest, app)
      ? { kind: 'outside_sign_in', ...ALLOWED }
      : { kind: 'other_environment', ...CONTAINED };
  }
  return isSignInAddress(dest)
    ? { kind: 'product_sign_in', ...ALLOWED }
    : { kind: 'same_product_ambiguous', ...CONTAINED };
}

export const DEFAULT_BOUNDARY_THRESHOLDS = { allow: 0.8, contain: 0.55 };

export interface BoundaryDecision {
  /** `escalate` holds the agent back as well, and leaves the question to the user. */
  action: 'allow' | 'contain' | 'escalate';
  reason: string;
}

/** Without a judge an ambiguous host counts as outside: acting on the wrong system cannot be undone. */
export function decideBoundaryAction(
  { kind, leaning }: BoundaryAssessment,
  verdict: BoundaryVerdict | null | undefined,
  thresholds = DEFAULT_BOUNDARY_THRESHOLDS,
): BoundaryDecision {
  if (kind !== 'same_product_ambiguous') return { action: leaning, reason: kind };
  if (!verdict) return { action: 'contain', reason: 'ambiguous; no judge (fail-closed)' };
  const { relation, confidence, reason } = verdict;
  if (relation === 'same_environment' && confidence >= thresholds.allow) return { action: 'allow', reason };
  if (relation === 'different_environment' && confidence >= thresholds.contain) {
    return { action: 'contain', reason };
  }
  return { action: 'escalate', reason };
}

const ENVIRONMENT_WORD =
  /^(?:staging|stage|stg|dev|develop|development|test|testing|qa|uat|sit|int|integration|preprod|preview|sandbox)\d*$/;

/** Whether the host names tell of two environments of one product, such as staging and production. */
export function isCrossEnvironmentEscape(appUrl: string, destUrl: string): boolean {
  const app = URL.parse(appUrl)?.hostname ?? '';
  const dest = URL.parse(destUrl)?.hostname ?? '';
  if (!app || !dest || registrableDomain(app) !== registrableDomain(dest)) return false;
  return environmentOf(app) !== environmentOf(dest);
}

const environmentOf = (host: string): string =>
  wordsOf(host)
    .filter(word => ENVIRONMENT_WORD.test(word))
    .join(' ');

const wordsOf = (host: string): string[] => host.slice(0, -registrableDomain(host).length).split(/[.-]/);

/** Says nothing of which service it is: "www", and the "pr-88" of a preview. */
const MERE_NUMBER = /^(?:www|pr|mr|\d*)$/;

/** What a domain calls one of its services in every environment: "docs", or nothing for the product itself. */
const serviceAt = (address: string): string =>
  wordsOf(URL.parse(address)?.hostname ?? '')
    .filter(word => !ENVIRONMENT_WORD.test(word) && !MERE_NUMBER.test(word))
    .join(' ');

/** The same service in another environment: for "staging.kite.com" that is "www.kite.com", but not "docs.kite.com". */
export const isCounterpart = (appUrl: string, destUrl: string): boolean =>
  serviceAt(appUrl) === serviceAt(destUrl) && isCrossEnvironmentEscape(appUrl, destUrl);

/** Ports and protocols do not count: an app and its interface often share a machine. */
function isSameHost(one: URL, other: URL): boolean {
  if (one.protocol === 'file:' || other.protocol === 'file:') return one.protocol === other.protocol;
  return one.hostname.replace(/^www\./, '') === other.hostname.replace(/^www\./, '');
}

const SIGN_IN_PATH =
  /(?:^|\/)(?:log[-_]?in2?|sign[-_]?[io]n|auth|oauth2?|authori[sz](?:e|ation)|sso|saml2?|openid-connect|adfs|anmeld(?:en|ung)|einloggen|(?:se-)?connecter|connexion|iniciar-?sesion|accedi|entrar|inloggen)(?:[/.]|$)/i;
const SIGN_IN_HOST = /^(?:log-?in|sign-?in|sso|auth|accounts?|idp?|identity)\./i;

/** Whether people sign in there, by the address alone. */
export function isSignInAddress(url: URL): boolean {
  return isAuthSurfaceUrl(url) || SIGN_IN_PATH.test(url.pathname) || SIGN_IN_HOST.test(url.hostname);
}

// Sign-in pages name the place to go back to, often inside the address of a further page of their own.
const RETURN_ADDRESS =
  /[?&](?:redirect|redirect_?ur[il]|return|return_?to|return_?ur[il]|continue|callback|callback_?ur[il]|next|app_domain|wreply|wtrealm|service)=https?:\/\/([^/?#&:]+)/gi;
const MOST_NESTED_ADDRESSES = 3;

/** Whether the address belongs to a sign-in that comes back to the app, not to a site that has accounts of its own. */
export function returnsToApp(url: URL, app: readonly URL[]): boolean {
  if (/[?&]SAMLRequest=/i.test(url.search)) return true;
  const domains = app.map(each => registrableDomain(each.hostname));
  let query = url.search;
  for (let depth = 0; depth < MOST_NESTED_ADDRESSES; depth++) {
    query = decodeLeniently(query);
    const hosts = [...query.matchAll(RETURN_ADDRESS)].map(([, host]) => registrableDomain(host!));
    if (hosts.some(host => domains.includes(host))) return true;
  }
  return false;
}

function decodeLeniently(text: string): string {
  return text.replace(/%[0-7][0-9a-f]/gi, code => String.fromCharCode(Number.parseInt(code.slice(1), 16)));
}

// Below these, every customer has a name of their own.
const COUNTRY_SUFFIX = /^(?:ac|co|com|edu|go|gob|gov|ltd|ne|net|or|org|plc)\.[a-z]{2}$/;
const HOSTING_SUFFIXES = new Set(
  `a.run.app amplifyapp.com app.github.dev appspot.com appwrite.network atlassian.net au.auth0.com auth0.com
  awsapprunner.com azurecontainer.io azurecontainerapps.io azurestaticapps.net azurewebsites.net b4a.app
  base44.app blogspot.com bolt.host bubbleapps.io cleverapps.io cloudfront.net csb.app deno.dev devtunnels.ms
  duckdns.org elasticbeanstalk.com eu.auth0.com firebaseapp.com fly.dev framer.app framer.website github.io
  gitlab.io gitpod.io glitch.me herokuapp.com hf.space hosted.app kinsta.cloud koyeb.app loca.lt lovable.app
  lovableproject.com my.salesforce.com myfritz.net myshopify.com netlify.app ngrok-free.app ngrok-free.dev
  ngrok.app ngrok.dev ngrok.io nip.io northflank.app odoo.com okta.com ondigitalocean.app onrender.com pages.dev
  pantheonsite.io pythonanywhere.com repl.co replit.app replit.dev run.app scalingo.io sharepoint.com
  squarespace.com sslip.io stackblitz.io streamlit.app supabase.co surge.sh trycloudflare.com up.railway.app
  us.auth0.com vercel.app vusercontent.net web.app webflow.io wixsite.com wordpress.com workers.dev wpengine.com
  zeabur.app zendesk.com`
    .trim()
    .split(/\s+/),
);
/** These put the name of a region, or of a service, between their own and the customer's. */
const REGIONAL_SUFFIX =
  /^(?:(?:(?:s3(?:-website)?|elb|execute-api|lambda-url|[a-z]{2}(?:-[a-z]+)+-\d)[.-])+(?:amazonaws\.com|elasticbeanstalk\.com|on\.aws)|[a-z\d]+\.azurecontainerapps\.io|[a-z]{2}\.r\.appspot\.com|[a-z]+\d?\.devtunnels\.ms)$/;
const isShared = (suffix: string): boolean =>
  COUNTRY_SUFFIX.test(suffix) || HOSTING_SUFFIXES.has(suffix) || REGIONAL_SUFFIX.test(suffix);

/** The part of a host name that one owner has. An IP address stands for itself. */
export function registrableDomain(host: string): string {
  const name = host.toLowerCase();
  if (/^\d{1,3}(?:\.\d{1,3}){3}$/.test(name) || name.includes(':')) return name;
  const labels = name.split('.').filter(Boolean);
  const suffix = labels.findIndex((_, index) => isShared(labels.slice(index).join('.')));
  return labels.slice(suffix < 0 ? -2 : Math.max(0, suffix - 1)).join('.');
}

/** Whose app an address belongs to: a domain has one owner, and in one's own network each port is an app of its own. */
export function appAt(address: string): string {
  const { host = '', hostname = '' } = URL.parse(address) ?? {};
  return classifyHost(hostname) ? host : registrableDomain(hostname);
}

/** Whether an address is the sign-in page of another company than the one whose app is under test. */
export function isExternalLoginAddress({
  url,
  appUrls,
}: {
  url: string;
  appUrls: readonly string[];
}): boolean {
  const page = URL.parse(url);
  if (!page || !['http:', 'https:'].includes(page.protocol) || !isSignInAddress(page)) return false;
  const domain = registrableDomain(page.hostname);
  return appUrls.every(app => registrableDomain(URL.parse(app)?.hostname ?? '') !== domain);
}

// An agent without credentials that ran into such a page: either its task needs that sign-in and ends there, or the
// page was met in passing and can be left again.

/** What a judge says about a task and the outside sign-in that it led to. */
export interface ExternalLoginNecessity {
  necessity: 'required' | 'incidental' | 'uncertain';
  confidence: number;
  reason: string;
}

export interface ExternalLoginDecision {
  action: 'recover' | 'terminal';
  reason: string;
  necessity?: ExternalLoginNecessity;
}

/** How an agent got back to the app, the least intrusive way first. */
export type ReturnRoute = 'popup_closed' | 'history_back' | 'last_page_inside' | 'start_page';

export const MAX_INCIDENTAL_EXTERNAL_LOGIN_RECOVERIES = 3;
export const INCIDENTAL_EXTERNAL_LOGIN_RETURN_NAV_TIMEOUT_MS = 5_000;
export const DEFAULT_EXTERNAL_LOGIN_NECESSITY_THRESHOLDS = { recover: 0.8 };

/** Only a confident "met in passing" lets the agent go on: a step that needed the sign-in must not count as done. */
export function applyExternalLoginNecessity(
  decision: ExternalLoginDecision,
  necessity: ExternalLoginNecessity | null | undefined,
  thresholds = DEFAULT_EXTERNAL_LOGIN_NECESSITY_THRESHOLDS,
): ExternalLoginDecision {
  if (decision.action !== 'recover') return decision;
  if (!necessity) return { action: 'terminal', reason: 'necessity_unjudged' };
  if (necessity.necessity === 'required') {
    return { action: 'terminal', reason: 'task_required_login', necessity };
  }
  if (necessity.necessity !== 'incidental') {
    return { action: 'terminal', reason: 'necessity_uncertain', necessity };
  }
  if (!(necessity.confidence >= thresholds.recover)) {
    return { action: 'terminal', reason: 'necessity_low_confidence', necessity };
  }
  return { ...decision, necessity };
}

/** Only a closed window leaves the page of the app as it was. */
export function returnRouteResetsPageState(route: ReturnRoute): boolean {
  return route !== 'popup_closed';
}

/** Leaving an outside sign-in can lead to the next one; then nothing was won. */
export function recoveryLandedOnExternalLogin(landing: { landedUrl: string; appOrigin: string }): boolean {
  return isExternalLoginAddress({ url: landing.landedUrl, appUrls: [landing.appOrigin] });
}
