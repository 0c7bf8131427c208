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

function canonicalizeLoginRun(loginSteps: PlanStep[]): PlanStep[] {
  const holdsMore = ({ criteria, verbatimInput, fileAssets }: PlanStep) =>
    criteria?.length || verbatimInput || fileAssets?.length;
  if (loginSteps.length <= 1 || signsInSeveralIdentities(loginSteps) || loginSteps.some(holdsMore)) {
    return loginSteps;
  }
  const credentialRole = loginSteps.map(roleOf).find(role => role !== null);
  // Any word of them may count: an account, a page with the right form, a workspace to choose.
  const sentences = new Set(loginSteps.map(({ text }) => text.trim().replace(/[.;,]$/, '')));
  return [
    {
      text: [...sentences].filter(Boolean).join('. '),
      type: 'setup',
      authRole: 'login',
      ...(credentialRole && { credentialRole }),
    },
  ];
}

export function signsInSeveralIdentities(loginSteps: readonly PlanStep[]): boolean {
  const identities = loginSteps.map(step => roleOf(step) ?? detectCredential([step]) ?? '');
  return new Set(identities.map(credentialNameKey).filter(Boolean)).size > 1;
}

function roleOf(step: PlanStep): string | null {
  return normalizeCredentialRole(step.credentialRole);
}

/** The account that the steps name first: in quotes, or else as a bare e-mail address. */
export function detectCredential(loginSteps: readonly Pick<PlanStep, 'text'>[]): string | undefined {
  const text = joinStepTexts(loginSteps);
  const [earliest] = findQuotedCredentials(text).sort((a, b) => a.index - b.index);
  return earliest?.name ?? findUnquotedEmails(text)[0];
}
