// One question to the model within the agent loop, and the account of what it cost.
import type { TraceEntry } from '@zorvanta/shared-types';
import { messageOf } from '../errors/errorText.ts';
import { isContextLimitErrorMessage } from '../errors/modelErrors.ts';
import { perActionBilledStepsEnabled } from '../featureFlags.ts';
import { generate, type ModelAnswer, type ToolSet } from '../llm/modelClient.ts';
import { billedUnitsPatch, extractCachedInputTokens } from '../llm/usage.ts';
import { geminiToModelMessages } from '../trace/messageAdapter.ts';
import type { LoopHost, LoopRun } from './loopRun.ts';

const MAX_RETRIES = 7;

/** Some models read less than the length at which a conversation is summarised by itself. */
export async function askModel(run: LoopRun): Promise<ModelAnswer> {
  try {
    return await askOnce(run);
  } catch (error) {
    const { host, options, iteration } = run;
    const isRefused = isContextLimitErrorMessage(messageOf(error));
    const summary = { source: 'BaseRuntime', iteration, isRefused };
    if (!isRefused || !(await host.maybeSummarizeContext(options.session, summary))) throw error;
    return askOnce(run);
  }
}

/** Sends the conversation with the tools of this moment, and takes down what the answer cost. */
async function askOnce(run: LoopRun): Promise<ModelAnswer> {
  const { host, options, iteration } = run;
  const { isMobile, snapshotOnly, devicePlatform } = options;
  const tools = host.getToolSet({ isMobile, snapshotOnly, devicePlatform });
  const input = host.withCanvasStrategy(conversationOf(host), host.lastCanvasDominant, iteration);
  host.log('info', 'BaseRuntime', 'llm_call_preflight', {
    iteration,
    entries: input.length,
    estimatedChars: estimateChars(input),
  });

  const started = performance.now();
  const answer = await askWithoutRefusedImages(host, input, tools);
  const durationMs = Math.round(performance.now() - started);

  if (iteration === 1) {
    host.recordStartupMilestone('first_llm_completed', {
      iteration,
      toolCallCount: answer.toolCalls.length,
      textLength: answer.text.length,
    });
  }
  await meter(run, answer, durationMs);
  return answer;
}

/** The system prompt is the first entry, but goes to the model apart from the conversation. */
function conversationOf({ conversationTrace, systemPromptText }: LoopHost): TraceEntry[] {
  return systemPromptText ? conversationTrace.slice(1) : conversationTrace;
}

async function askWithoutRefusedImages(
  host: LoopHost,
  input: TraceEntry[],
  tools: ToolSet,
): Promise<ModelAnswer> {
  try {
    return await ask(host, input, tools);
  } catch (error) {
    const refusal = refusedImage(error);
    if (refusal === undefined) throw error;
    host.log('warn', 'BaseRuntime', 'Gemini rejected image — retrying without screenshots', {
      error: refusal.slice(0, 200),
    });
    return ask(host, input.map(withoutImages), tools);
  }
}

function ask(host: LoopHost, input: TraceEntry[], tools: ToolSet): Promise<ModelAnswer> {
  return generate({
    model: host.model,
    system: host.systemPromptText ?? undefined,
    messages: geminiToModelMessages(input),
    tools,
    toolChoice: host.toolChoiceForTurn(tools),
    temperature: 0.2,
    topP: 0.95,
    topK: 40,
    maxOutputTokens: 8192,
    maxRetries: host.isRunning ? MAX_RETRIES : 0,
    abortSignal: host.runAbortSignal,
  });
}

/** How the providers word a picture that they cannot read. */
const IMAGE_REFUSALS = [
  'Unable to process input image',
  'INVALID_ARGUMENT',
  'Could not process image',
  'unsupported image',
];

/** The provider's words, or nothing for any other error. */
function refusedImage(error: unknown): string | undefined {
  const { message, data } = (error ?? {}) as { message?: string; data?: { error?: unknown } };
  const text = message || messageOf(data?.error);
  return IMAGE_REFUSALS.some(words => text.includes(words)) ? text : undefined;
}

const withoutImages = (entry: TraceEntry): TraceEntry => ({
  ...entry,
  parts: entry.parts.filter(part => !('inlineData' in part)),
});

/** Pictures do not count: they cost the same whatever their length. */
function estimateChars(entries: TraceEntry[]): number {
  let chars = 0;
  for (const part of entries.flatMap(entry => entry.parts)) {
    if ('text' in part) chars += part.text.length;
    if ('functionCall' in part) chars += JSON.stringify(part.functionCall).length;
    if ('functionResponse' in part) chars += JSON.stringify(part.functionResponse.response ?? {}).length;
  }
  return chars;
}

// ---- What the call cost

async function meter(run: LoopRun, answer: ModelAnswer, durationMs: number): Promise<void> {
  const { host } = run;
  const { session } = run.options;
  const { inputTokens = 0, outputTokens = 0 } = answer.usage;
  const tokenCount = inputTokens + outputTokens;
  run.cumulativeTokens += tokenCount;
  if (tokenCount <= 0) return;

  host.tokenCount = tokenCount;
  // On the record too: a runtime that stores its whole session would write the old count back.
  session.lastTokenCount = tokenCount;
  host.emit('context:updated', { sessionId: host.sessionId, tokenCount });
  await host.baseDeps.chatRepo.updateSessionFields(session.id, { lastTokenCount: tokenCount });
  const { keySource = 'managed', llmProvider } = host.llmSourceMeta();
  const toolNames = answer.toolCalls.map(call => call.toolName);
  host.baseDeps.sink.emit({
    kind: 'llm_usage',
    ts: Date.now(),
    sessionId: host.sessionId,
    runId: host.getCurrentRunId(),
    callKind: 'agent_step',
    ...host.planStepAttribution(),
    keySource,
    llmProvider,
    ...billedUnitsPatch(toolNames, perActionBilledStepsEnabled()),
    model: session.config.model || 'unknown',
    promptTokens: inputTokens,
    completionTokens: outputTokens,
    cachedInputTokens: extractCachedInputTokens(answer),
    totalTokens: tokenCount,
    tokenCount,
    durationMs,
    finishReason: answer.finishReason,
    messageCount: host.conversationTrace.length,
    systemPromptHash: host.systemPromptText ? host.quickHash(host.systemPromptText) : undefined,
    lastToolResults: run.previousResults,
    chosenActions: answer.toolCalls.map(({ toolName, input: { intent } }) => ({
      toolName,
      ...(typeof intent === 'string' && { intent }),
    })),
    textResponse: answer.text.slice(0, 200),
  });
}
