// Which account a step signs in with.
import {
  resolveCredentialRole,
  resolveReferencedCredential,
  typedCredentialRole,
} from '@zorvanta/shared-types';
import {
  authFailureNudgeInstruction,
  computeCredentialBindingOverride,
  computeCredentialLoginBindingOverride,
  shouldDeflectAuthFailureReport,
} from '../../accounts/credentialBinding.ts';
import { WRITTEN_ARGUMENT, writtenText } from '../../accounts/testingEmailPolicy.ts';
import type { ToolCall, ToolCallResult } from '../../contracts/loop.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { textOf } from '../../reading/words.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import { isCredentialAction } from '../../tools/browserTools.ts';
import { ownNotes, type PlanRun } from '../planRun.ts';

/** Credentials with the steps in which they were typed, the latest one last. */
const triedIn = ownNotes<{ name: string; step?: number }[]>(() => []);
/**
 * Kept for the run as a whole, so moving to another step does not start the count again.
 */
const deflectionsIn = ownNotes(() => ({ count: 0 }));

/**
 * Passwords are chosen by credential name and logins are typed as text, so each has its own way of
 * being corrected. When nothing needs correcting, the very same call comes back.
 */
export function useStepAccount(run: PlanRun, call: ToolCall): ToolCall {
  if (killSwitchDisabled('CREDENTIAL_BINDING')) return call;
  return isCredentialAction(call.name) ? bindPassword(run, call) : bindLogin(run, call);
}

const roleOf = ({ currentStep }: PlanRun): string | null =>
  currentStep ? typedCredentialRole(currentStep.step) : null;

/**
 * Notes the name that will really be used, before the action runs, so an attempt that fails
 * afterwards still counts as tried. If the model asks for "guest" and the binding says "admin",
 * then "admin" is noted and sent.
 */
function bindPassword(run: PlanRun, call: ToolCall): ToolCall {
  const { runtime, currentStep, accounts } = run;
  const requestedName = textOf(call.args.credentialName);
  const bound = computeCredentialBindingOverride({
    stepText: currentStep?.step.text,
    credentialRole: roleOf(run),
    accounts,
    requestedName,
  });
  const credentialName = bound?.boundName ?? requestedName;
  // A blank name is no attempt. Before the first step the index is undefined.
  if (credentialName.trim()) triedIn(run).push({ name: credentialName, step: currentStep?.index });
  if (!bound) return call;
  runtime.log('info', 'RunnerRuntime', 'credential_binding_override', {
    stepIndex: currentStep?.index,
    requestedCredential: requestedName || '(none)',
    boundCredential: credentialName,
  });
  return { ...call, args: { ...call.args, credentialName } };
}

function bindLogin(run: PlanRun, call: ToolCall): ToolCall {
  const { name, args } = call;
  const requestedText = writtenText(name, args);
  // A call that writes no text has no login to replace.
  if (typeof requestedText !== 'string') return call;
  const bound = computeCredentialLoginBindingOverride({
    credentialRole: roleOf(run),
    credentials: run.accounts,
    requestedText,
    inputRole: args.inputRole,
  });
  if (!bound) return call;
  // Names the two credentials only; the typed text stays out of the log.
  run.runtime.log('info', 'RunnerRuntime', 'credential_login_binding_override', {
    stepIndex: run.currentStep?.index,
    requestedCredential: bound.requestedName,
    boundCredential: bound.boundName,
  });
  return withWrittenText(call, bound.boundText);
}

/** The same write with another text. */
export const withWrittenText = (call: ToolCall, text: string): ToolCall => ({
  ...call,
  args: { ...call.args, [WRITTEN_ARGUMENT.get(call.name)!]: text },
});

/** A failed sign-in is no defect while the account that the step names is untried. */
export function refuseUntriedAccount(run: PlanRun): ToolCallResult | undefined {
  // The same switch turns off the binding above, so an account is not demanded while nothing helps
  // to choose it.
  if (killSwitchDisabled('CREDENTIAL_BINDING')) return undefined;
  const { runtime, currentStep, accounts } = run;
  const deflections = deflectionsIn(run);
  const names = accounts.map(({ name }) => name);
  const { canonical } = resolveCredentialRole(roleOf(run), names);
  const tried = triedIn(run);
  const latest = tried.at(-1);
  // The role of the step goes before a credential that its text mentions. An account counts as
  // known to work once it was typed in another step too: with A in step 1 and again in step 3 it
  // does, with A twice in step 3 it does not. With nothing tried yet, the latest name is undefined
  // and the list is empty.
  const untried = shouldDeflectAuthFailureReport({
    evidenceActions: runtime.loopEvidence.recentActionsSnapshot(),
    stepReferencedCredential: canonical ?? resolveReferencedCredential(currentStep?.step.text, names),
    lastFilledCredentialName: latest?.name,
    triedCredentialNames: tried.map(({ name }) => name),
    accounts,
    isKnownToWork: tried.some(({ name, step }) => name === latest?.name && step !== latest.step),
    deflectionsIssued: deflections.count,
  });
  if (!untried) return undefined;
  // Raised only when a report is really turned back. The first time, the decision above sees 0 and
  // the log below says 1.
  deflections.count += 1;
  const { credentialName } = untried;
  runtime.log('info', 'RunnerRuntime', 'credential_auth_failure_nudge', {
    stepIndex: currentStep?.index,
    stepReferencedCredential: credentialName,
    deflectionsIssued: deflections.count,
  });
  return answer({
    status: 'report_deflected',
    reason: 'step_credential_untried',
    instruction: authFailureNudgeInstruction(credentialName),
  });
}
