// What later runs of the project gain from this one's sign-in.
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { SIGN_OUT } from '../../accounts/accountWords.ts';
import { accountOfSetup } from '../../accounts/authPrepass.ts';
import {
  computeLoginBlockEnd,
  hasPostLoginAction,
  inferAuthCheckFromUrl,
  migratePlanWithCapturedAuth,
} from '../../accounts/authRecipe.ts';
import { areOfOne, captureProjectBrowserProfile } from '../../accounts/browserProfile.ts';
import { accountOf } from '../../accounts/projectCredentials.ts';
import { hasSucceeded } from '../../actions/typedValues.ts';
import { kindOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { messageOf } from '../../errors/errorText.ts';
import { textOf } from '../../reading/words.ts';
import { isCredentialAction } from '../../tools/browserTools.ts';
import { isPassive } from '../evidence/observations.ts';
import { ownNotes, type PlanRun } from '../planRun.ts';

interface SignIn {
  /** Positions of the steps that entered a stored credential or sent it, from 0. */
  steps: Set<number>;
  account: string;
  /** How far the agent has got with it. "past": it has used the app since. */
  stage?: 'entered' | 'sent' | 'past';
  /** The name of the field that took the password. */
  field?: string;
  /** The password that was sent by this field just before, with nothing else done in between. */
  refused?: string;
  /** Where it was entered. */
  formUrl?: string;
  /** The first page behind it. */
  landingUrl?: string;
  hasSignedOut: boolean;
  lastUrl?: string;
}

export const signInOf = ownNotes<SignIn>(() => ({ steps: new Set(), account: '', hasSignedOut: false }));

export function recordSignIn(
  run: PlanRun,
  { name, args }: ToolCall,
  _context: ToolCallContext,
  { response }: ToolCallResult,
): void {
  const signIn = signInOf(run);
  const url = response.url || signIn.lastUrl;
  const before = signIn.lastUrl ?? run.startPage?.url ?? url;
  signIn.lastUrl = url;
  if (!hasSucceeded(response)) return;
  if (isCredentialAction(name)) {
    noteStep(run);
    const field = textOf(response.typedIntoField);
    signIn.refused = signIn.stage === 'sent' && signIn.field === field ? signIn.account : undefined;
    signIn.field = field;
    signIn.account = textOf(args.credentialName);
    signIn.hasSignedOut = false;
    signIn.formUrl = before;
    // The same action may have sent the form.
    signIn.landingUrl = pathOf(url) === pathOf(before) ? undefined : url;
    signIn.stage = signIn.landingUrl || args.pressEnter || args.submit ? 'sent' : 'entered';
    return;
  }
  if (signIn.steps.size > 0) signIn.landingUrl ??= url;
  // A text in another field sends nothing yet.
  if (signIn.stage && !isPassive(name) && kindOf(name) !== 'write') {
    if (signIn.stage === 'entered') noteStep(run);
    signIn.stage = signIn.stage === 'entered' ? 'sent' : 'past';
  }
  const { clickTarget } = response;
  const used = [clickTarget?.accessibleName, clickTarget?.text, args.label, pathOf(textOf(args.url))];
  if (used.some(text => SIGN_OUT.test(textOf(text)))) signIn.hasSignedOut = true;
}

const noteStep = (run: PlanRun): void =>
  void (run.currentStep && signInOf(run).steps.add(run.currentStep.index - 1));

const pathOf = (url = ''): string | undefined => URL.parse(url)?.pathname;

/** Keeps the signed-in browser, and how the sign-in goes, for later runs. Never fails. */
export async function keepSignIn(run: PlanRun): Promise<void> {
  const { runtime, isConcluding, mayKeepProfile } = run;
  if (!mayKeepProfile || isConcluding || !endedSignedIn(run)) return;
  try {
    const { latestPassword, people } = runtime.typedValues;
    // Whoever has typed a password of its own may have registered, and be that customer by now.
    if (latestPassword !== 'own' && areOfOne([...people, run.beganAs], run.accounts)) await keepProfile(run);
    await teachPlan(run);
  } catch (error) {
    runtime.log('warn', 'RunnerRuntime', 'authPrepass:capture_error', { error: messageOf(error) });
  }
}

/** A signed-out browser would take the place of a good one. */
function endedSignedIn(run: PlanRun): boolean {
  const { status, stepResults = [] } = run.record;
  const { steps, hasSignedOut } = signInOf(run);
  if ((status !== 'passed' && status !== 'failed') || hasSignedOut) return false;
  if (run.beganSignedIn) return true;
  const signedIn = stepResults.filter(row => steps.has(row.stepIndex - 1) && row.status === 'passed');
  return steps.size > 0 && (status === 'passed' || signedIn.length === steps.size);
}

async function keepProfile(run: PlanRun): Promise<void> {
  const { runtime, session, plan, accounts, beganAs } = run;
  const { projectId } = session;
  const { account: typed } = signInOf(run);
  const signedIn = typed && (runtime.typedValues.unstoredLogin ?? typed);
  const account = signedIn || accountOfSetup(plan, accounts) || beganAs;
  const outcome = await captureProjectBrowserProfile(session.id, projectId, runtime.baseDeps, account);
  const isUnavailable = outcome.reason === 'unavailable';
  const event = `authPrepass:${isUnavailable ? 'capture_unavailable' : 'captured_profile'}`;
  runtime.log(isUnavailable ? 'warn' : 'info', 'RunnerRuntime', event, { projectId, ...outcome });
}

/** Marks the steps that sign in, so that the next run can leave them out. */
async function teachPlan(run: PlanRun): Promise<void> {
  const { runtime, authoredPlan, accounts, mayLearnSignIn } = run;
  const { steps, account, formUrl, landingUrl } = signInOf(run);
  const { testPlanV2Repo } = runtime.baseDeps;
  const blockEnd = computeLoginBlockEnd(steps);
  if (!mayLearnSignIn || !testPlanV2Repo || blockEnd === undefined) return;
  const authCheck = landingUrl && inferAuthCheckFromUrl(landingUrl, formUrl);
  if (!authCheck) return;
  const summary = accountOf(account, accounts);
  const signInOfPlan = ({ steps }: TestPlanRecord) => steps.slice(0, blockEnd + 1).map(({ text }) => text);
  let hasLearned = false;
  const { id: planId } = authoredPlan;
  // The user may have changed the plan while it ran, and it learns other things from the run as well.
  await testPlanV2Repo.change(planId, plan => {
    const isAsBefore = signInOfPlan(plan).join('\n') === signInOfPlan(authoredPlan).join('\n');
    if (!isAsBefore || !hasPostLoginAction(plan.steps, blockEnd)) return plan;
    const taught = migratePlanWithCapturedAuth(plan, blockEnd, authCheck, summary);
    hasLearned = taught !== plan;
    return taught;
  });
  if (!hasLearned) return;
  runtime.log('info', 'RunnerRuntime', 'authRecipe:migrated_plan', { planId, blockEnd, authCheck });
}
