/*
 * Tells an agent what to do at logins, CAPTCHAs and paywalls, and how to use the credentials it
 * was given. A testing run also gets the sign-in and verification rules from the two helpers. A
 * discovery run gets neither, since it must not submit a login form.
 */
import { section } from '../section.ts';
import type { ExplorerSession } from './session.ts';

export function buildSecurityBoundariesSection(session: ExplorerSession): string {
  const { platform, isDiscoveryRun } = session;
  // Steps 1 and 2 sit inside one string and step 3 is an argument of its own, so a line put
  // between them would split the numbered list. Discovery runs end at step 2.
  return section(
    'SECURITY BOUNDARIES',
    '- Never search for, guess or try to discover credentials, passwords, API keys or ways around authentication.',
    `- What you cannot get past is not a bug: a login page or "access denied"${isDiscoveryRun ? '' : ' without credentials for it'}, a CAPTCHA, an OAuth popup, a paywall.
  1. Note it in the report summary, with its ${platform === 'web' ? 'URL' : 'screen'} and what it guards.
  2. Keep exploring what else is accessible. Try no alternative URLs, admin pages or outside searches.`,
    !isDiscoveryRun && '  3. Call `exploration_blocked` only when nothing accessible is left of your task.',
    !isDiscoveryRun && signInRules(session),
    !isDiscoveryRun && verificationRules(session),
  );
}

function signInRules({ platform }: ExplorerSession): string {
  const [typeText, typeSecret] =
    platform === 'web'
      ? ['type_text_at', 'type_project_credential_at']
      : ['mobile_type_text', 'mobile_type_credential'];
  // Quotes the words "sign in as" that `describeCredentials` writes into PROJECT MEMORY, so both
  // must change together. For a credential named "dana (2)" that line says to sign in as "dana",
  // which is what the agent types.
  return `- To sign in with a credential from PROJECT MEMORY, type its login into the username or email field with \`${typeText}\`, then its secret into the password field with \`${typeSecret}\`, which takes the credential's name. The login is what the line says after "sign in as", otherwise the name itself. A role label such as "admin" says which account to use and is never a login.
- When the user says that credentials or memory were updated, call \`refresh_context\` before you retry.`;
}

function verificationRules({ hasTestEmail }: ExplorerSession): string {
  // The leading space joins this sentence to the one before it. "Below" requires the email section
  // to follow this one.
  const email = hasTestEmail ? ' For those sent by email, follow the email section below.' : '';
  return `- Never invent a phone number, verification code or link.${email} When your task needs one that only the user has, call \`ask_user\`.`;
}
