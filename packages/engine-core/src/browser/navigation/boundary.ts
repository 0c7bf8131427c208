import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import {
  appAt,
  assessNavigationBoundary,
  type BoundaryAssessment,
  type BoundaryDecision,
  type BoundaryVerdict,
  decideBoundaryAction,
  type ExternalLoginNecessity,
  isExternalLoginAddress,
  registrableDomain,
} from '../../scope/navigationBoundary.ts';
import { isNamedAddress } from '../../scope/userPlaces.ts';
import { withLimit } from '../limits.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { appUnderTestUrl } from './sessionRoute.ts';

const JUDGE_LIMIT_MS = 8_000;

/** Every address that is known to be inside; the app under test comes first. */
export function addressesInside({ config, route }: BrowserSession): string[] {
  const app = appUnderTestUrl(config, route);
  if (!app) return [];
  const scope = (config.browserNavigationScope ?? []).filter(entry => /^https?:\/\//i.test(entry.trim()));
  return [app, ...route.canonicalOrigins, ...route.ownOrigins, ...scope];
}

const OWN_MACHINE = ['localhost', '127.0.0.1', '[::1]'];

export function siteOf(address: string): string {
  const host = URL.parse(address)?.hostname ?? '';
  return OWN_MACHINE.includes(host) ? 'localhost' : registrableDomain(host);
}

export function originUnderTest(session: BrowserSession): string {
  const app = new URL(addressesInside(session)[0] ?? 'about:blank');
  return app.protocol === 'file:' ? 'file://' : app.origin;
}

export function hasAccount({ config, host, id }: BrowserSession): boolean {
  return config.hasProvisionedLoginIdentity === true || host.credentialsOf(id).length > 0;
}

/** Whether the user wants stored secrets to be typed at this address. */
export const isNamedForSecrets = ({ config }: BrowserSession, address: string): boolean =>
  isNamedAddress({ hosts: config.userPlaces?.secretHosts ?? [] }, address);

export function assess(session: BrowserSession, destUrl: string): BoundaryAssessment {
  const assessment = assessNavigationBoundary({
    destUrl,
    appUrls: addressesInside(session),
    allowExternalNavigation: session.config.allowExternalNavigation,
    hasLoginIdentity: hasAccount(session),
  });
  if (assessment.leaning === 'allow') return assessment;
  const isStillSigningIn = URL.parse(destUrl)?.host === session.route.signInHost;
  if (isStillSigningIn) return { kind: 'outside_sign_in', leaning: 'allow' };
  // Another host of the app's domain may be its production, which users name to keep tests away from it.
  return assessment.kind === 'other_site' && isNamedByUser(session, destUrl)
    ? { kind: 'external_allowed', leaning: 'allow' }
    : assessment;
}

/** The project's own address may be named as well, while the user wants the test elsewhere this time. */
export function isNamedByUser({ config }: BrowserSession, url: string): boolean {
  const { userPlaces, replacedUrl = '' } = config;
  return userPlaces !== undefined && appAt(url) !== appAt(replacedUrl) && isNamedAddress(userPlaces, url);
}

/**
 * "Create it in admin.kite.com, and look for it in the shop": what the agent opens by the very address that the user has
 * written belongs to the test, which no redirect says. Staging and production stay apart all the same, and so does the
 * project's own address while the user wants the test elsewhere.
 */
export function acceptNamedHost(session: BrowserSession, url: string): void {
  const { host = '', origin = '' } = URL.parse(url) ?? {};
  const { userPlaces, replacedUrl = '' } = session.config;
  // With or without a "www".
  const ofProject = assessNavigationBoundary({ destUrl: url, appUrls: [replacedUrl] });
  const isNamed = userPlaces?.hostsAskedFor?.includes(host) === true && ofProject.kind !== 'same_environment';
  if (isNamed && assess(session, url).kind === 'same_product_ambiguous') session.route.ownOrigins.add(origin);
}

/**
 * The app's own address has led to the page, so the page is part of the app, whatever its host: unless it is another
 * company's sign-in, which only stands before the app.
 */
export function acceptArrival(session: BrowserSession): boolean {
  const url = session.page.url();
  const { kind } = assess(session, url);
  if (kind === 'no_website' || kind === 'same_environment') return true;
  if (isExternalLoginAddress({ url, appUrls: addressesInside(session) })) return false;
  session.route.canonicalOrigins.add(new URL(url).origin);
  return true;
}

/** Asks the judge about ambiguous hosts only, and once for each. */
export async function resolveContainmentAction(
  session: BrowserSession,
  assessment: BoundaryAssessment,
  destUrl: string,
): Promise<BoundaryDecision> {
  const { host, route } = session;
  if (assessment.kind !== 'same_product_ambiguous' || !host.boundaryJudge) {
    return decideBoundaryAction(assessment, undefined);
  }
  const dest = new URL(destUrl);
  const targetOrigin = originUnderTest(session);
  let verdict = route.boundaryVerdicts.get(dest.host);
  if (!verdict) {
    host.startupNavigateReporter?.(session.id, 'boundary_judge', { host: dest.host });
    verdict = judgeBoundary(session, { targetOrigin, destUrl: dest.origin });
    route.boundaryVerdicts.set(dest.host, verdict);
  }
  return decideBoundaryAction(assessment, await verdict);
}

async function judgeBoundary(
  session: BrowserSession,
  question: { targetOrigin: string; destUrl: string },
): Promise<BoundaryVerdict | undefined> {
  try {
    const judging = session.host.boundaryJudge?.(question) ?? Promise.resolve(undefined);
    return (await withLimit('boundary judge', JUDGE_LIMIT_MS, judging)) ?? undefined;
  } catch (error) {
    session.log('the boundary judge failed', { ...question, error: String(error) }, 'warn');
    return undefined;
  }
}

/** Asks at most once for each host. Without a judge there is no answer. */
export async function resolveExternalLoginNecessity(
  session: BrowserSession,
  externalHost: string,
  { action, args }: BrowserActionRequest,
): Promise<ExternalLoginNecessity | undefined> {
  const { config, host, route } = session;
  if (!host.externalLoginNecessityJudge) return undefined;
  const known = route.loginNecessities.get(externalHost);
  if (known) return known;
  const judging = withLimit(
    'external login judge',
    JUDGE_LIMIT_MS,
    host.externalLoginNecessityJudge({
      appOrigin: originUnderTest(session),
      externalHost,
      stepText: config.planStepText ?? '',
      lastAction: typeof args.intent === 'string' ? `${action}: ${args.intent}` : action,
    }),
  ).then(
    answer => answer ?? undefined,
    (error: Error): ExternalLoginNecessity => ({
      necessity: 'uncertain',
      confidence: 0,
      reason: `judge threw: ${error.message}`,
    }),
  );
  route.loginNecessities.set(externalHost, judging);
  return judging;
}
