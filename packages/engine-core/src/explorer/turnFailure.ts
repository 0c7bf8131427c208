// What becomes of a turn that an error ended: the user, the lead agent and the diagnostics each learn their part.
import { recoverPageGuardError, recoverSlowSiteError, SlowSiteError } from '../errors/blockErrors.ts';
import { classifyBrowserError, classifyPreflightReason } from '../errors/browserErrors.ts';
import { classifyDeviceInitError } from '../errors/deviceErrors.ts';
import { messageOf, stoppedBy } from '../errors/errorText.ts';
import { friendlyLlmErrorText } from '../errors/llmErrorText.ts';
import {
  contextLimitSummaryMessage,
  isContextLimitErrorMessage,
  isProviderLocationUnsupportedErrorMessage,
} from '../errors/modelErrors.ts';
import { describePageBlock, type PageBlock } from '../errors/pageBlocks.ts';
import { extractPreflightReason, recoverPreflightError } from '../errors/preflightErrors.ts';
import { postModelMessage } from '../ground/postMessage.ts';
import { tellPageBlock } from '../runtime/tellPageBlock.ts';
import { trimDanglingToolCalls } from '../trace/upkeep.ts';
import { buildPostLoopFallbackResult, partialFindings } from './result.ts';
import type { Explorer } from './types.ts';

/** Never throws. */
export async function settleFailedTurn(runtime: Explorer, thrown: unknown): Promise<void> {
  // Whatever fails after a stop fails because of it. Error texts are no sign: pages abort requests all the time.
  if (runtime.isRunning) await settleFailure(runtime, thrown);
  await keepConversation(runtime);
}

/** The next turn goes on from here, and no model takes a conversation with an open call. */
async function keepConversation(runtime: Explorer): Promise<void> {
  const { conversationTrace, turn } = runtime;
  // An empty one was never loaded and would overwrite what is stored.
  if (!turn.session || conversationTrace.length === 0) return;
  trimDanglingToolCalls(runtime, conversationTrace);
  try {
    await runtime.persistConversationTrace(turn.session, conversationTrace);
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'ExplorerRuntime', 'The conversation could not be stored', details);
  }
}

async function settleFailure(runtime: Explorer, thrown: unknown): Promise<void> {
  const { turn, sessionId, baseDeps } = runtime;
  const error =
    recoverPageGuardError(thrown) ?? recoverPreflightError(thrown) ?? recoverSlowSiteError(thrown) ?? thrown;
  const message = messageOf(error);
  runtime.log('error', 'ExplorerRuntime', 'The turn failed', { error: message });
  if (turn.lastResult) {
    // The agent had finished, so its report stands.
    baseDeps.errorReporter?.captureException?.(error, { tags: { source: 'agent_runtime', sessionId } });
    return;
  }
  runtime.runState.markRunErrored();
  const preflightReason = extractPreflightReason(error);
  runtime.lastClassifiedError = preflightReason
    ? classifyPreflightReason(preflightReason)
    : classifyBrowserError(message);
  runtime.lastProviderRegionUnsupported = isProviderLocationUnsupportedErrorMessage(message);
  // Web addresses may have the same words in them.
  const isMobile = turn.session?.config.platform === 'mobile';
  runtime.lastDeviceInitError = isMobile ? classifyDeviceInitError(message) : undefined;

  const block = describePageBlock(error);
  if (block) return settleBlock(runtime, block, message);

  const isContextLimit = isContextLimitErrorMessage(message);
  const { isChildAgent } = baseDeps;
  const userMessage = isContextLimit
    ? contextLimitSummaryMessage({ isChildAgent, failure: message })
    : (runtime.lastDeviceInitError?.sanitized ?? explain(runtime, error));
  turn.lastResult = runtime.lastDeviceInitError
    ? // A phone that is locked or was unplugged says nothing of the app.
      buildPostLoopFallbackResult(runtime, { blocked: true, blockedReason: userMessage })
    : { status: 'error', summary: userMessage, ...partialFindings(runtime) };
  runtime.emit('session:error', { sessionId, error: userMessage });
  baseDeps.errorReporter?.captureException?.(error, { tags: { source: 'agent_runtime', sessionId } });
  if (preflightReason) logLine(runtime, `[preflight] rejected reason=${preflightReason}`);
  if (error instanceof SlowSiteError) {
    const { url, totalTimeoutMs, attemptCount } = error;
    logLine(runtime, `[slow-site] url=${url} totalTimeoutMs=${totalTimeoutMs} attempts=${attemptCount}`);
  }
  // The lead agent tells the user how far its child came.
  if (isContextLimit && isChildAgent) return;
  const speaksForItself = isContextLimit || preflightReason || error instanceof SlowSiteError;
  await postModelMessage(runtime, { text: speaksForItself ? userMessage : stoppedBy(userMessage) });
}

/** What a provider answers rarely tells the owner of the key what to do. */
function explain({ turn }: Explorer, error: unknown): string {
  const { statusCode } = (error ?? {}) as { statusCode?: number };
  const message = messageOf(error);
  return statusCode
    ? friendlyLlmErrorText(message, { modelId: turn.session?.config.model, statusCode })
    : message;
}

function logLine({ baseDeps, sessionId }: Explorer, message: string): void {
  baseDeps.sink.emit({ kind: 'log', ts: Date.now(), sessionId, level: 'info', message });
}

// ---- Pages that let no test in

async function settleBlock(runtime: Explorer, block: PageBlock, message: string): Promise<void> {
  const { turn } = runtime;
  turn.endedBlocked = true;
  turn.lastResult = {
    status: 'blocked',
    blockKind: block.blockKind,
    summary: message,
    ...partialFindings(runtime),
  };
  await tellPageBlock(runtime, block, message);
}
