// A model writes the same sign-in as one step or as five. Saved plans have one step for each identity.
import {
  credentialNameKey,
  findQuotedCredentials,
  findUnquotedEmails,
  joinStepTexts,
  normalizeCredentialRole,
} from './credentialRoles.ts';
import type { PlanStep } from './records/plans.ts';
import type { AuthMode } from './records/turnIntent.ts';

export function normalizeAuthSetup(
  steps: PlanStep[],
  { authModeHint }: { authModeHint?: AuthMode } = {},
): { steps: PlanStep[]; authMode?: AuthMode } {
  // Every single step of the sign-in is what such a plan tests.
  if (authModeHint === 'under_test') return { steps, authMode: 'under_test' };
  if (!steps.some(step => step.authRole)) return { steps };
  return { steps: canonicalizeSetupBlock(steps), authMode: 'precondition' };
}

/** Sign-in steps that follow each other directly become one. */
export function canonicalizeSetupBlock(steps: readonly PlanStep[]): PlanStep[] {
  const result: PlanStep[] = [];
  let loginRun: PlanStep[] = [];
  for (const step of steps) {
    if (step.authRole === 'login') {
      loginRun.push(step);
    } else {
      result.push(...canonicalizeLoginRun(loginRun), step);
      loginRun = [];
    }
  }
  return [...result, ...canonicalizeLoginRun(loginRun)];
}

export function canonicalizeLoginRun(loginSteps: PlanStep[]): PlanStep[] {
  if (loginSteps.length <= 1 || signsInSeveralIdentities(loginSteps) || loginSteps.some(saysMore)) {
    return loginSteps;
  }

  const typedRole = loginSteps.map(roleOf).find(role => role !== null);
  const credential = typedRole ?? detectCredential(loginSteps);
  const method = detectAuthMethod(loginSteps);
  const text = method ? `Sign in with ${method}` : 'Log in';
  return [
    {
      text: credential ? `${text} as '${credential}'` : text,
      type: 'setup',
      authRole: 'login',
      ...(typedRole && { credentialRole: typedRole }),
    },
  ];
}

/** A sentence about the sign-in would lose it: the page with the right form, a workspace to choose, a check. */
function saysMore({ text, criteria, verbatimInput, fileAssets }: PlanStep): boolean {
  if (criteria?.length || verbatimInput || fileAssets?.length || SPECIAL_PAGE.test(text)) return true;
  const named = Array.from(text.matchAll(QUOTED), ([, , name = '']) => name);
  const account = detectCredential([{ text }]);
  return named.some(name => name !== account && !OF_SIGN_IN_FORM.test(name));
}

/** The application leads to its usual sign-in page by itself. */
const SPECIAL_PAGE = /https?:\/\/[^\s/'"`]+\/(?!(?:(?:log|sign)-?in\/?)?(?:[\s'"`.,;)]|$))/i;
const QUOTED = /(?<![\p{L}\p{N}])(['"`])([^'"`]{1,200})\1(?![\p{L}\p{N}])/gu;
const OF_SIGN_IN_FORM =
  /sign[ -]?(?:in|on)|log[ -]?(?:in|on)|authenticate|password|e-?mail|user|continue|next|submit|enter|google|microsoft|okta|sso|@/i;

export function signsInSeveralIdentities(loginSteps: readonly PlanStep[]): boolean {
  const identities = loginSteps.map(step => roleOf(step) ?? detectCredential([step]) ?? '');
  return new Set(identities.map(credentialNameKey).filter(Boolean)).size > 1;
}

function roleOf(step: PlanStep): string | null {
  return normalizeCredentialRole(step.credentialRole);
}

export type AuthMethod = 'Email/Password' | 'Microsoft' | 'Google' | 'SSO';

/** The first that fits counts: a page with an e-mail form often offers the others as well. */
const AUTH_METHODS: readonly [method: AuthMethod, named: RegExp][] = [
  ['Email/Password', /email\s*(?:\/\s*)?password|sign in with email|email address/i],
  ['Microsoft', /microsoft|azure ad|\bentra\b/i],
  ['Google', /google/i],
  ['SSO', /\bsso\b|saml|okta|single sign/i],
  ['Email/Password', /email.{0,80}?password|password.{0,80}?email/is],
];

export function detectAuthMethod(loginSteps: readonly Pick<PlanStep, 'text'>[]): AuthMethod | undefined {
  const text = joinStepTexts(loginSteps);
  return AUTH_METHODS.find(([, named]) => named.test(text))?.[0];
}

/** The account that the steps name first: in quotes, or else as a bare e-mail address. */
export function detectCredential(loginSteps: readonly Pick<PlanStep, 'text'>[]): string | undefined {
  const text = joinStepTexts(loginSteps);
  const [earliest] = findQuotedCredentials(text).sort((a, b) => a.index - b.index);
  return earliest?.name ?? findUnquotedEmails(text)[0];
}
