/*
 * Translates a chat message into one event for the diagnostic sink. A message without an action
 * name is reported as text; one with a name becomes a tool call, whose outcome is read from its
 * arguments. Those arguments are sanitized once, and both the reported arguments and the result
 * are built from that copy.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import type { MessageAddedEvent } from '../contracts/runtime.ts';
import type { DiagnosticSink, ToolCallSinkResult } from '../contracts/sink.ts';
import { sanitizeArgs, toChildIdScalar } from '../sinks/sinkEvents.ts';

/** Reports a chat message to the diagnostic sink: a step as the tool call that it stands for. */
export function forwardMessage(sink: DiagnosticSink, event: MessageAddedEvent): void {
  const { message, screenshotBase64, durationMs, tokenCount } = event;
  const { timestamp: ts, sessionId, actionName, url, stepIndex } = message;
  if (!actionName) {
    const { role, text = '' } = message;
    const childId = toChildIdScalar(message.childAgent);
    sink.emit({ kind: 'message', ts, sessionId, childId, role, text, url });
    return;
  }
  // Must come before resultOfStep: passing it the raw arguments would carry a script's secrets
  // into the result.
  const args = sanitizeArgs(message.actionArgs ?? {});
  sink.emit({
    kind: 'tool_call',
    ts,
    sessionId,
    childId: childIdOfStep(message),
    toolName: actionName,
    args,
    result: resultOfStep(actionName, args, url),
    messageId: message.id,
    screenshotBase64,
    url,
    stepIndex,
    durationMs,
    tokenCount,
  });
}

/**
 * A child named on the message itself comes first. Only spawn_agent is searched for one in its
 * arguments, so another tool's argument of that name is not mistaken for a child.
 */
function childIdOfStep({ childAgent, actionName, actionArgs }: ChatMessage): string | undefined {
  const spawned = actionName === 'spawn_agent' ? actionArgs?.childAgent : undefined;
  return toChildIdScalar(childAgent ?? spawned);
}

/** Steps carry their outcome among their arguments. Taken from the redacted ones: a script may return a secret. */
function resultOfStep(
  actionName: string,
  args: Record<string, unknown>,
  url: string | undefined,
): ToolCallSinkResult {
  const { status, error, errorClass, verbatimInputSource } = args as Partial<ToolCallSinkResult>;
  // Steps that carry no status count as successful, so a failure is visible only if the step
  // recorded it.
  const result = { status: status ?? 'success', error, errorClass, url, verbatimInputSource };
  if (actionName !== 'run_js') return result;
  const { runJsResultStatus, runJsResult, runJsResultNote } = args as Partial<ToolCallSinkResult>;
  return { ...result, runJsResultStatus, runJsResult, runJsResultNote };
}
