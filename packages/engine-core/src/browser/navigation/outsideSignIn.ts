import type { Page } from 'playwright-core';
import type { BrowserActionRequest, EnvStateMetadata } from '../../contracts/browserService.ts';
import { ThirdPartyIdpLoginError } from '../../errors/blockErrors.ts';
import { killSwitchEnabled } from '../../ground/featureFlags.ts';
import {
  applyExternalLoginNecessity,
  type ExternalLoginDecision,
  isExternalLoginAddress,
  MAX_INCIDENTAL_EXTERNAL_LOGIN_RECOVERIES,
  recoveryLandedOnExternalLogin,
  returnsToApp,
} from '../../scope/navigationBoundary.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { addressesInside, hasAccount, originUnderTest, resolveExternalLoginNecessity } from './boundary.ts';
import { canMovePage } from './lookingActions.ts';
import { returnInside } from './returnInside.ts';

const FIELDS_LIMIT_MS = 2_000;
const SIGN_IN_FIELDS = ['[type=password]', '[type=email]', '[autocomplete~=username]', '[name=loginfmt]']
  .map(field => `input${field}:visible`)
  .join(', ');

/**
 * Whether the app sent the agent to another company's sign-in page and the project has no account for it. The error
 * that follows ends the agent's turn, so a page must give three signs: its address, its fields, and that the app
 * waits for the outcome.
 */
export async function isBlockedBySignIn(session: BrowserSession): Promise<boolean> {
  const { config, page, route } = session;
  if (config.allowExternalNavigation || hasAccount(session)) return false;
  const appUrls = addressesInside(session);
  const url = page.url();
  if (appUrls.length === 0 || !isExternalLoginAddress({ url, appUrls })) return false;
  const appWaits =
    route.isArriving ||
    returnsToApp(
      new URL(url),
      appUrls.map(each => new URL(each)),
    );
  return appWaits && showsSignInFields(page);
}

/** Such pages often build their form after they have loaded. */
async function showsSignInFields(page: Page): Promise<boolean> {
  try {
    await page.locator(SIGN_IN_FIELDS).first().waitFor({ timeout: FIELDS_LIMIT_MS });
    return true;
  } catch {
    return false;
  }
}

/**
 * Leaves the sign-in page when the task does not need it, and throws when it does. An agent that explores is told so
 * once: it may have much else to test, and its findings would end with the turn.
 */
export async function leaveSignIn(
  session: BrowserSession,
  request: BrowserActionRequest,
): Promise<EnvStateMetadata> {
  const { route } = session;
  const signIn = new URL(session.page.url());
  const blocked = new ThirdPartyIdpLoginError({ idpHost: signIn.host, idpOrigin: signIn.origin });
  // Without a page before it, the app begins with the sign-in.
  if (route.isArriving) throw blocked;

  const decision = await decide(session, signIn.host, request);
  const isWarning =
    decision.reason === 'necessity_unjudged' &&
    !session.config.unattendedRun &&
    route.externalLoginRecoveries === 0;
  // Also before the error: the next turn of this session should find the app.
  const returnRoute = await returnInside(session, { leftByItself: !canMovePage(request) });
  if ((decision.action === 'terminal' && !isWarning) || !returnRoute) throw blocked;
  const landing = { landedUrl: session.page.url(), appOrigin: originUnderTest(session) };
  if (recoveryLandedOnExternalLogin(landing)) throw blocked;

  route.externalLoginRecoveries += 1;
  session.note(
    isWarning
      ? `This led to the sign-in page of ${signIn.host}, for which the project has no account, so the browser went back. Test what can be reached without it, and say in your report what needs the account. Going there again ends your turn.`
      : `This led to the sign-in page of ${signIn.host}, which the task does not need, so the browser went back. Go on with the task.`,
  );
  return {
    incidentalExternalLogin: {
      externalHost: signIn.host,
      route: returnRoute,
      necessity: decision.necessity,
    },
  };
}

async function decide(
  session: BrowserSession,
  externalHost: string,
  request: BrowserActionRequest,
): Promise<ExternalLoginDecision> {
  if (!killSwitchEnabled('INCIDENTAL_EXTERNAL_LOGIN_RECOVERY')) {
    return { action: 'terminal', reason: 'switched_off' };
  }
  if (session.route.externalLoginRecoveries >= MAX_INCIDENTAL_EXTERNAL_LOGIN_RECOVERIES) {
    return { action: 'terminal', reason: 'too_many_recoveries' };
  }
  const necessity = await resolveExternalLoginNecessity(session, externalHost, request);
  return applyExternalLoginNecessity({ action: 'recover', reason: 'no_credentials' }, necessity);
}
