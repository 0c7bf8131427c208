// What an action brings back to the agent's loop.
import type { EnvState } from '../contracts/browserService.ts';
import type {
  ActionExecution,
  GroundingSideChannel,
  LoopDetectorUpdate,
  SupervisorActionEntry,
  ToolCall,
  ToolCallContext,
  ToolCallResult,
} from '../contracts/loop.ts';

export function browserResult(
  call: ToolCall,
  context: ToolCallContext,
  execution: ActionExecution,
): ToolCallResult {
  const { result, drainResult, awaitedText } = execution;
  const { metadata, canvasDominant } = result;
  return {
    ...commonResult(context, execution),
    supervisorEntry: { ...supervisorEntry(call, result), drainMs: drainResult?.waitedMs },
    loopDetectorUpdate: {
      ...loopDetectorUpdate(context, execution),
      canvasDominant: canvasDominant === true,
      drainTimedOut: drainResult?.timedOut ?? false,
    },
    ...(metadata?.noObservedEffect && { noObservedEffect: true }),
    ...(result.changes && { changes: result.changes }),
    ...(awaitedText && { awaitedText }),
    ...groundingOf(result),
  };
}

export function mobileResult(
  call: ToolCall,
  context: ToolCallContext,
  execution: ActionExecution,
): ToolCallResult {
  return {
    ...commonResult(context, execution),
    supervisorEntry: supervisorEntry(call, execution.result),
    loopDetectorUpdate: loopDetectorUpdate(context, execution),
  };
}

function commonResult(
  { snapshotOnly }: ToolCallContext,
  { response, message, result: { screenshot } }: ActionExecution,
): ToolCallResult {
  if (!screenshot) return { response, message };
  const parts = [{ inlineData: { mimeType: 'image/png', data: screenshot } }];
  return { response, message, screenshotBase64: screenshot, ...(!snapshotOnly && { parts }) };
}

function supervisorEntry({ name, args }: ToolCall, { metadata }: EnvState): SupervisorActionEntry {
  const { intent, screen, label, ref, x, y } = args;
  const point = x === undefined || x === null ? undefined : `(${x},${y})`;
  return {
    action: name,
    intent: typeof intent === 'string' ? intent.trim() : undefined,
    screen: typeof screen === 'string' ? screen : undefined,
    target: label ? String(label) : ref ? `ref=${ref}` : point,
    activeTab: metadata?.activeTab,
  };
}

function loopDetectorUpdate(
  { skipScreenshotSet, callIndex }: ToolCallContext,
  { result, response }: ActionExecution,
): LoopDetectorUpdate {
  const hasPicture = result.screenshot !== '' && !skipScreenshotSet.has(callIndex);
  return {
    url: result.url,
    screenContent: response.pageSnapshot,
    screenshotSize: hasPicture ? result.screenshot.length : undefined,
  };
}

function groundingOf(result: EnvState): GroundingSideChannel {
  const { captureMode, aiSnapshot, snapshotKind, unread, documentId, canvasDominant, metadata = {} } = result;
  const { effectObserved, elementFingerprint, verbatimGuardMismatch } = metadata;
  return {
    ...(captureMode && { captureMode }),
    ...(aiSnapshot && { groundingSnapshot: aiSnapshot, groundingCanvasDominant: canvasDominant === true }),
    ...(snapshotKind && { groundingSnapshotKind: snapshotKind }),
    ...(unread && { groundingUnread: unread }),
    ...(documentId && { documentId }),
    ...(effectObserved !== undefined && { effectObserved }),
    ...(elementFingerprint && { writeElementFingerprint: elementFingerprint }),
    ...(verbatimGuardMismatch && { writeGuardMismatch: true }),
  };
}
