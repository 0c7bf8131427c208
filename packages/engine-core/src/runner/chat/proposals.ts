// Changes to the plan, which the user approves before they count.
import {
  containsWhole,
  type FileAsset,
  isRecord,
  type PlanStep,
  type TestPlanRecord,
  type ToldStep,
  typedCredentialRole,
} from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { withNamedFiles } from '../../plans/planFileAssets.ts';
import { EMPTY_PROPOSAL_REJECTION_MESSAGE, effectiveProposalEdits } from '../../plans/proposalContent.ts';
import { faultInFiles, keepStoredFields } from '../../plans/revisedSteps.ts';
import { asMeant } from '../../plans/writtenSteps.ts';
import { answer, endTurnWith, textArgument } from '../../runtime/toolAnswer.ts';
import { ownNotes, type PlanChat, type PlanRun, type Runner } from '../planRun.ts';
import { book } from '../runRecord.ts';
import { readBeforeEnd } from '../steps/reports.ts';

type Args = ToolCall['args'];

/** What an edit makes of a saved step; all its fields come from the model. */
interface StepChange {
  before: PlanStep;
  newStep: Record<string, unknown>;
}

export async function handleProposeUpdate(
  runtime: Runner,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  const { run, chat } = runtime;
  const unread = run && readBeforeEnd(run, context);
  if (unread) return unread;
  const { messageHost } = runtime.turn;
  // The account of a single run must not find its way into the saved plan.
  const plan = run?.authoredPlan ?? runtime.turn.plan;
  const completed = normalizeCredentialRoleProposalArgs(plan, asMeant(call.args));
  const refusal = validateCredentialRoleProposal(plan, completed);
  if (refusal) return answer({ status: 'rejected', ...refusal });
  const { args, fault } = readFiles(plan, completed, runtime.attachedFiles);
  if (fault) {
    // It may have to ask the user for the file.
    if (chat) chat.mayAnswerInWords = true;
    return answer({ status: 'rejected', reason: 'wrong_file', message: fault });
  }
  if (!changesPlan(plan, args)) {
    if (chat) return refuseEmptyProposal(chat, call, context.iteration);
    if (run && !endOf(run).wasWarned) return keepRunning(run);
  }

  // The plan may have changed by the time that the user decides, and then places alone would name other steps.
  const stepTexts = plan.steps.map(({ text }) => text);
  const message = { text: '', actionName: 'propose_update', actionArgs: { ...args, stepTexts } };
  if (run) {
    const reason = textArgument(args.reason);
    await book(run, {
      status: 'blocked',
      terminationReason: 'supervisor_halted',
      summary: reason ? `Proposed test plan update: ${reason}` : 'Agent proposed a test plan update',
      message,
    });
  } else {
    await postModelMessage(messageHost, message);
  }
  return endTurnWith({ status: 'awaiting_approval' });
}

// ---- Proposals without an effect

/** The user would get a button that does nothing. */
const changesPlan = ({ steps }: TestPlanRecord, args: Args): boolean =>
  effectiveProposalEdits(args).some(
    ({ action, stepIndex }) => action === 'add' || steps[stepIndex - 1] !== undefined,
  );

const endOf = ownNotes(() => ({ wasWarned: false }));

/** It would end the run, with all that it has tested, for nothing. */
function keepRunning(run: PlanRun): ToolCallResult {
  endOf(run).wasWarned = true;
  return answer({
    status: 'rejected',
    reason: 'no_concrete_edit',
    message:
      'This proposal changes nothing in the plan, and it would end the run without a verdict, so the run goes on. If the plan is out of date, propose the change itself: `stepIndex`, `action` and `newStep`, or several of them in `updates`. Otherwise carry out the rest of the plan and finish with run_complete.',
  });
}

const MOST_EMPTY_PROPOSALS = 2;
const LONGEST_MESSAGE = 6000;

/** A model that knows of no change may say so. One that insists has said all it has to say in its reason. */
async function refuseEmptyProposal(
  chat: PlanChat,
  { args }: ToolCall,
  iteration: number,
): Promise<ToolCallResult> {
  const { runtime } = chat;
  chat.emptyProposals += 1;
  chat.mayAnswerInWords = true;
  const attempt = chat.emptyProposals;
  const details = { attempt, argKeys: Object.keys(args) };
  runtime.log('warn', 'RunnerRuntime', 'propose_update rejected — no concrete edit', details);
  runtime.baseDeps.sink.emit({
    kind: 'agent_lifecycle',
    ts: Date.now(),
    sessionId: runtime.sessionId,
    event: 'propose_update_rejected',
    iteration,
    details: `empty proposal (attempt ${attempt}) — text answer now allowed`,
  });
  if (attempt < MOST_EMPTY_PROPOSALS) {
    return answer({
      status: 'rejected',
      reason: 'no_concrete_edit',
      message: EMPTY_PROPOSAL_REJECTION_MESSAGE,
    });
  }
  const text =
    textArgument(args.reason) || 'I could not identify a concrete change to make to this test plan.';
  await postModelMessage(chat.messageHost, { text: text.slice(0, LONGEST_MESSAGE) });
  return endTurnWith({ status: 'rejected', reason: 'no_concrete_edit_final' });
}

const editsIn = ({ updates, ...single }: Args): unknown[] =>
  Array.isArray(updates) && updates.length > 0 ? updates : [single];

// ---- The files of steps

/** The edits with the files that each new step has in the changed plan, and what is wrong with these. */
export function readFiles(
  { steps }: Pick<TestPlanRecord, 'steps'>,
  given: Args,
  attached: readonly FileAsset[],
): { args: Args; fault?: string } {
  const args = structuredClone(given);
  const edits = editsIn(args).filter(isRecord);
  const told = edits.flatMap(({ newStep, newSteps }) => [newStep, newSteps].flat().filter(isRecord));
  const replaced = edits.map(({ action, stepIndex }) => action !== 'add' && stepIndex);
  const left = steps.filter((_, place) => !replaced.includes(place + 1));
  const written = [...left, ...(told as unknown as ToldStep[]).map(withNamedFiles)];
  const changed = keepStoredFields(written, steps, attached);
  for (const [place, step] of told.entries()) {
    delete step.files;
    // An update keeps whatever it does not name.
    step.fileAssets = changed[left.length + place]!.fileAssets ?? [];
  }
  return { args, fault: faultInFiles(written, steps, changed, attached) };
}

// ---- The accounts of sign-in steps

const namesAccount = (step: Record<string, unknown>): boolean =>
  'authRole' in step || 'credentialRole' in step;

function changeOf({ steps }: Pick<TestPlanRecord, 'steps'>, edit: unknown): StepChange | undefined {
  if (!isRecord(edit) || edit.action !== 'update' || !isRecord(edit.newStep)) return undefined;
  const before = steps[Number(edit.stepIndex) - 1];
  return before && { before, newStep: edit.newStep };
}

/** A sign-in step that is only worded anew goes on signing in, with the same account. */
export function normalizeCredentialRoleProposalArgs(
  plan: Pick<TestPlanRecord, 'steps'> | null | undefined,
  args: Args,
): Args {
  if (!plan || !isRecord(args)) return args;
  const complete = (edit: unknown): unknown => {
    const { before, newStep = {} } = changeOf(plan, edit) ?? {};
    if (before?.authRole !== 'login' || namesAccount(newStep)) return edit;
    const { credentialRole = '' } = before;
    const names = (text: unknown) =>
      containsWhole(textArgument(text).toLowerCase(), credentialRole.toLowerCase());
    // 'Sign in as "Bob"', where "Ada" stood, means somebody else.
    const isSame = !names(before.text) || names(newStep.text ?? before.text);
    const kept = { authRole: 'login', ...(credentialRole && isSame && { credentialRole }) };
    return { ...(edit as Args), newStep: { ...newStep, ...kept } };
  };
  const { updates } = args;
  return Array.isArray(updates) && updates.length > 0
    ? { ...args, updates: updates.map(complete) }
    : (complete(args) as Args);
}

export function validateCredentialRoleProposal(
  plan: Pick<TestPlanRecord, 'steps'> | null | undefined,
  args: Args,
): { reason: string; message: string } | null {
  if (!plan || !isRecord(args)) return null;
  for (const edit of editsIn(args)) {
    const { before, newStep = {} } = changeOf(plan, edit) ?? {};
    if (!before || !namesAccount(newStep)) continue;
    if (before.authRole !== 'login') {
      if (newStep.authRole !== 'login' && !('credentialRole' in newStep)) continue;
      return {
        reason: 'credential_role_target_mismatch',
        message:
          'Credential-role updates must target an existing saved login step. Pick the login step you want to change and resubmit the proposal there.',
      };
    }
    // Older plans name no account, and whoever only words such a step anew knows of none.
    const isAsBefore =
      newStep.authRole === 'login' && !before.credentialRole && !('credentialRole' in newStep);
    if (isAsBefore || typedCredentialRole(newStep) !== null) continue;
    return {
      reason: 'credential_role_required',
      message:
        'When updating a saved login step, include both newStep.authRole:"login" and newStep.credentialRole so the account-role change is durable and typed.',
    };
  }
  return null;
}
