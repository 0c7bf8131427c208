// Everything that the model calls comes by here: a few gates, then the tool's handler.
import { credentialNameKey, type FileAsset, isRecord, resolveCredentialRole } from '@zorvanta/shared-types';
import { MEANT } from '../contracts/explorer.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { maybeRejectBlockedNegativeState } from '../issues/issueRejection.ts';
import { handleReportIssue } from '../issues/reportIssue.ts';
import type { ToolChoice, ToolSet } from '../llm/modelClient.ts';
import { handleReadFile, handleReadSourceDocument, handleViewImage } from '../runtime/fileTools.ts';
import { refsFromAttachments } from '../runtime/sourceDocumentReader.ts';
import { answer, answerFailures } from '../runtime/toolAnswer.ts';
import { isCredentialAction } from '../tools/browserTools.ts';
import { isMobileAction } from '../tools/mobileTools.ts';
import { handleAskUser, handleBlocked } from './askUser.ts';
import { handleLogObservation, handleRecallHistory, handleRefreshContext } from './contextTools.ts';
import { handleSelectCredentialRole, UNAVAILABLE_ROLE_CODES } from './credentialRoles.ts';
import { buildMissingEmailVerificationRejection, handleReport } from './report.ts';
import { formatLoopAttempt, formatMove, formatWait } from './result.ts';
import type { Explorer } from './types.ts';
import { isDeed, isMove } from './untestedPlan.ts';
import { lookFurther } from './unusedControls.ts';
import { maybeEscalateWaitStreak, PASSIVE_WAIT_TOOLS } from './waitStreak.ts';

/**
 * A handler may answer at once or with a promise; dispatch awaits both alike.
 */
type Handler = (
  runtime: Explorer,
  call: ToolCall,
  context: ToolCallContext,
) => ToolCallResult | Promise<ToolCallResult>;

/** Every tool that is no action on the app under test. */
const HANDLERS: ReadonlyMap<string, Handler> = new Map<string, Handler>([
  ['select_credential_role', handleSelectCredentialRole],
  [
    'assistant_v2_report',
    (runtime, call, context) =>
      buildMissingEmailVerificationRejection(runtime, call, context) ?? handleReport(runtime, call, context),
  ],
  ['report_issue', handleReportIssue],
  [
    'read_source_document',
    (runtime, call) => handleReadSourceDocument(runtime, call, refsFromAttachments(runtime.knownAttachments)),
  ],
  ['recall_history', handleRecallHistory],
  ['refresh_context', handleRefreshContext],
  ['log_observation', handleLogObservation],
  ['read_file', handleReadFile],
  ['view_image', handleViewImage],
  ['check_email', (runtime, call, context) => runtime.emailState.handleCheckEmail(call, context)],
  [
    'exploration_blocked',
    async (runtime, call, context) =>
      (await maybeRejectBlockedNegativeState(runtime, call, context)) ??
      handleBlocked(runtime, call, context),
  ],
  ['ask_user', handleAskUser],
]);

/**
 * The first step that gives a result wins: the role gate, then the check for a streak of waits,
 * then the handler. A call refused by the role gate is therefore not seen by the wait check. A
 * name without a handler goes to `act` as an action on the app. All of it runs inside
 * answerFailures, so gates and handlers are covered by the same treatment of errors.
 */
export function dispatch(
  runtime: Explorer,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  return answerFailures(runtime, call, async () => {
    const result =
      refuseDriftFromUnavailableRole(runtime, call) ??
      (await maybeEscalateWaitStreak(runtime, call, context)) ??
      (await (HANDLERS.get(call.name) ?? act)(runtime, call, context));
    if (result.finding) runtime.screenCheckpoints.markObservationCheckpoint();
    return result;
  });
}

// ---- Credential roles

/** The next tool that the model must call, if the roles it selected or drafted leave it no choice. */
export function toolChoiceForTurn({ turn }: Explorer, tools: ToolSet): ToolChoice {
  // Pending roles come first because the draft that named them is still blocked, and
  // select_credential_role accepts no other role until they are done. A tool is forced only if it
  // is in this turn's set.
  if (turn._pendingCredentialRoleSelections.size > 0 && 'select_credential_role' in tools) {
    return { type: 'tool', toolName: 'select_credential_role' };
  }
  // An unavailable role alone is not enough. With "support" busy but "Admin" configured there is
  // still work to do, and the model chooses freely.
  const isStranded = turn.selectedUnavailableCredentialRoles().length > 0 && !turn.roleToGoOnAs();
  if (isStranded && 'assistant_v2_report' in tools) {
    return { type: 'tool', toolName: 'assistant_v2_report' };
  }
  return 'auto';
}

/** Once a role cannot be had, all that is left is to say so: another account would test something else. */
function refuseDriftFromUnavailableRole(runtime: Explorer, { name }: ToolCall): ToolCallResult | null {
  const { turn } = runtime;
  const roles = turn.selectedUnavailableCredentialRoles();
  // With another role to go on as, ordinary actions stay open. Signing in is then guarded by
  // refuseCredentialFill alone.
  if (roles.length === 0 || turn.roleToGoOnAs()) return null;
  // The report is the way out of this state, and another selection may end it; refusing either
  // would leave the model stuck.
  if (name === 'assistant_v2_report' || name === 'select_credential_role') return null;
  // That call has a better answer, which names the role it was for.
  if (isCredentialAction(name) && turn._lastCredentialRoleSelection?.status !== 'configured') {
    return null;
  }
  runtime.log('warn', 'ExplorerRuntime', 'Blocked tool drift after unavailable credential-role selection', {
    toolName: name,
    roles,
  });
  return answer({
    status: 'credential_role_report_required',
    roles,
    instruction:
      'Call assistant_v2_report with status: "blocked" and include a draftTestCase whose login step preserves each role as credentialRole. Do not call another tool or substitute another role.',
  });
}

/**
 * Refuses a fill in two cases: the latest selection cannot be had, or the credential's name is a
 * role that was not selected yet. Null lets the fill go ahead, which is also the outcome for names
 * that are no role.
 */
function refuseCredentialFill(
  { turn }: Explorer,
  { name, args }: ToolCall,
  { session }: ToolCallContext,
): ToolCallResult | null {
  if (!isCredentialAction(name)) return null;
  const last = turn._lastCredentialRoleSelection;
  // Only the latest selection is looked at. After "Admin" and then a busy "support", a fill for
  // "Admin" is refused too, until "Admin" is selected again. That keeps the agent from slipping
  // back into the old account for what was meant for the new role.
  if (last && last.status !== 'configured') {
    const other = turn.roleToGoOnAs();
    return answer({
      status: 'credential_role_unavailable',
      role: last.role,
      code: UNAVAILABLE_ROLE_CODES[last.status],
      instruction: other
        ? `Select "${other}" again, if that is whom you want to sign in as.`
        : 'Do not attempt authentication with another role. Preserve the requested role in the draft plan and report that it was not executed.',
    });
  }
  const { credentialRoleCatalog } = session.config;
  // A session without a catalogue has no roles to match, so its stored credentials can be typed
  // without a selection.
  const role = resolveCredentialRole(args.credentialName, credentialRoleCatalog?.roles ?? []).canonical;
  // Looks up the key of the catalogue's spelling, the same one under which a selection is
  // remembered: " admin " becomes "Admin" first and then its key.
  if (!role || turn._credentialRoleSelections.has(credentialNameKey(role))) return null;
  return answer({
    status: 'credential_role_selection_required',
    role,
    instruction:
      'Call select_credential_role with this exact role before retrying the credential fill. Do not infer role availability from the credential name.',
  });
}

// ---- Actions on the app

/** A browser's tool would open a browser beside the phone. What no browser knows either, the browser itself says. */
function refuseForeignTool(
  runtime: Explorer,
  { name }: ToolCall,
  context: ToolCallContext,
): ToolCallResult | null {
  // Tools with a handler of their own do not come this far, so on a phone the report or the
  // history needs no exception here.
  if (!context.isMobile || isMobileAction(name)) return null;
  const tools = Object.keys(runtime.getToolSet(context)).join(', ');
  return answer({ status: 'error', error: `There is no tool ${name} on a phone. These are: ${tools}` });
}

/** Whoever reads later what was done knows no refs, and may not take for a fact what the agent wanted to hit. */
function withTargetName(
  { secrets }: Explorer,
  { args }: ToolCall,
  { response }: ToolCallResult,
): ToolCall['args'] {
  const { clickTarget, typedIntoField } = response;
  // With `||` an empty accessible name falls through to the target's visible text. If no click
  // target came back, the field typed into gives the name.
  const name = isRecord(clickTarget) ? clickTarget.accessibleName || clickTarget.text : typedIntoField;
  // MEANT opens the bracket that is closed here, which gives "(meant: Name the recipe)". The
  // intent is free text by the model and may repeat a password, so it is masked first.
  const meant = args.intent ? `${MEANT}${secrets.hideIn(args.intent)})` : undefined;
  // The label of the call comes first, then what the browser says it hit, and the intent only when
  // both are lacking. The arguments are copied, so the call itself stays as the model sent it.
  return { ...args, label: args.label || name || meant };
}

/** "Do nothing for a minute" takes several waits, and none of them is as long as that. */
function noteMove({ moves, turn }: Explorer, call: ToolCall): void {
  const waited = turn.secondsWaited;
  // A wait that names no seconds counts as 2. Any other move sets the sum back to 0.
  turn.secondsWaited = call.name === 'wait' ? waited + Number(call.args.seconds ?? 2) : 0;
  // Takes out the shorter entry that this wait extends: after two waits of 30, "wait 30 seconds"
  // goes and "wait 60 seconds" is added. Without this both would be listed as separate moves.
  if (turn.secondsWaited > 0 && waited > 0) moves.delete(formatWait(waited));
  moves.add(turn.secondsWaited > 0 ? formatWait(turn.secondsWaited) : formatMove(call));
}

/**
 * Both refusals come before the action is executed, so a refused call touches neither the app nor
 * the notes. The notes are written afterwards, because they depend on how the action ended and on
 * what it hit.
 */
async function act(runtime: Explorer, call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
  const refusal = refuseForeignTool(runtime, call, context) ?? refuseCredentialFill(runtime, call, context);
  if (refusal) return refusal;
  const result = await runtime.actionPaths.executeAction(call, context);
  if (isDeed(call, result))
    runtime.deeds.add(formatLoopAttempt(call.name, withTargetName(runtime, call, result)));
  // Tools that only look, such as a screenshot, leave the sum of seconds alone, so waits on both
  // sides of one add up. Anything else that is no move ends the streak.
  if (isMove(call, result)) noteMove(runtime, call);
  else if (!PASSIVE_WAIT_TOOLS.has(call.name)) runtime.turn.secondsWaited = 0;
  const { storedAssets, tabCount } = result.response;
  // Stays true once a second tab was seen, even if it is closed later. An answer without a count
  // becomes NaN, which is not above 1 and changes nothing.
  runtime.turn.hasTwoTabs ||= Number(tabCount) > 1;
  // The files of one upload are kept together as one batch, and an upload that stored nothing
  // leaves none.
  if (call.name === 'upload_file' && Array.isArray(storedAssets) && storedAssets.length > 0) {
    runtime.turn.uploadAssetBatches.push(storedAssets as FileAsset[]);
  }
  // A failed action goes back as it is, without a further look at the page.
  if (result.response.error) return result;
  // The action's own response is spread last, so a field of the same name from lookFurther cannot
  // replace it.
  return { ...result, response: { ...(await lookFurther(runtime, context, result)), ...result.response } };
}
