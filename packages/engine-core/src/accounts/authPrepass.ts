// Whether a run of a saved plan may skip the steps that sign in, because the browser brought the sign-in along.
// Nothing here calls `mergeSkippedStepResults`: the Runner knows of each step whether it is skipped.
import {
  detectCredential,
  joinStepTexts,
  type PlanStep,
  referencedNameKeysLongestFirst,
  type SessionConfig,
  signsInSeveralIdentities,
  type TestPlanRecord,
  type TestPlanV2StepResult,
  typedCredentialRole,
} from '@zorvanta/shared-types';
import type { CredentialSummary } from '../contracts/services.ts';
import { hasPostLoginAction, isOnlySignIn } from './authRecipe.ts';

export type AuthPrepassDecision =
  | { mode: 'run_all' }
  /** If the page shows a signed-in user, these steps are skipped. Counted from 0. */
  | { mode: 'probe'; setupStepIndexes: number[] };

export type AuthPlan = Pick<TestPlanRecord, 'steps' | 'authMode'>;

export const SKIPPED_SIGN_IN_NOTE =
  'Auth precondition already satisfied — session authenticated; setup step skipped.';

/** `signedIn` is the account that the browser brings along, as far as that is known. */
export function decideAuthPrepass(
  plan: AuthPlan,
  { forceLoggedOut, persistBrowserProfile }: Pick<SessionConfig, 'forceLoggedOut' | 'persistBrowserProfile'>,
  signedIn?: CredentialSummary,
): AuthPrepassDecision {
  const setup = leadingSetupOf(plan);
  const canProbe = setup.some(({ authRole, authCheck }) => authRole === 'probe' && authCheck);
  if (forceLoggedOut || plan.authMode === 'under_test' || !persistBrowserProfile || !canProbe) {
    return { mode: 'run_all' };
  }
  // Seen anew at each run: users change their plans, and older versions marked the sign-in of others.
  const signInEnd = setup.findLastIndex(({ authRole }) => authRole);
  if (!hasPostLoginAction(plan.steps, signInEnd)) return { mode: 'run_all' };
  const logins = loginStepsIn(setup);
  // By now they may sign in somebody else, or choose a workspace as well.
  if (logins.length === 0 || !logins.every(step => isOnlySignIn(step, signedIn))) return { mode: 'run_all' };
  // The page tells that somebody is signed in, not which of them.
  if (signsInSeveralIdentities(logins)) return { mode: 'run_all' };
  return { mode: 'probe', setupStepIndexes: setup.flatMap((step, index) => (step.authRole ? [index] : [])) };
}

/**
 * The account that the plan signs in with before it begins to test, as the plan calls it. "Sign in as User" names one only where
 * one of the project's `accounts` is called so.
 */
export function accountOfSetup(plan: AuthPlan, accounts: readonly CredentialSummary[]): string | undefined {
  const steps = loginStepsIn(leadingSetupOf(plan));
  const names = accounts.flatMap(({ name, login = '' }) => [name, login]);
  const [inWords] = referencedNameKeysLongestFirst(joinStepTexts(steps), names);
  return steps.map(typedCredentialRole).find(role => role !== null) ?? detectCredential(steps) ?? inWords;
}

function leadingSetupOf({ steps }: AuthPlan): PlanStep[] {
  const end = steps.findIndex(({ type }) => type !== 'setup');
  return end < 0 ? steps : steps.slice(0, end);
}

const loginStepsIn = (steps: readonly PlanStep[]): PlanStep[] =>
  steps.filter(({ authRole }) => authRole === 'login');

/** Says of each skipped step that it was, whatever the agent reported of it. Skipped steps count from 0. */
export function mergeSkippedStepResults(
  skippedStepIndexes: readonly number[],
  reported: TestPlanV2StepResult[],
  steps: readonly PlanStep[],
): TestPlanV2StepResult[] {
  if (skippedStepIndexes.length === 0) return reported;
  const skipped = skippedStepIndexes.map(
    (index): TestPlanV2StepResult => ({
      stepIndex: index + 1,
      status: 'skipped',
      note: SKIPPED_SIGN_IN_NOTE,
      step: steps[index],
    }),
  );
  const others = reported.filter(({ stepIndex }) => !skippedStepIndexes.includes(stepIndex - 1));
  return [...skipped, ...others].sort((a, b) => a.stepIndex - b.stepIndex);
}
