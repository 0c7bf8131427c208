// One question to the model within the agent loop, and the account of what it cost.
import type { TraceEntry } from '@zorvanta/shared-types';
import type { PlanStepAttribution } from '../contracts/runtime.ts';
import { messageOf } from '../errors/errorText.ts';
import { isContextLimitErrorMessage } from '../errors/modelErrors.ts';
import { perActionBilledStepsEnabled } from '../ground/featureFlags.ts';
import { postModelMessage } from '../ground/postMessage.ts';
import { generate, type ModelAnswer, type ToolSet } from '../llm/modelClient.ts';
import { successorIn } from '../llm/successors.ts';
import { billedUnitsPatch, extractCachedInputTokens } from '../llm/usage.ts';
import { quickHash } from '../reading/quickHash.ts';
import { llmSourceMeta } from '../runtime/metering.ts';
import { withCanvasStrategy } from '../supervision/canvasStrategy.ts';
import { briefly, MOST_BREVITY } from '../trace/brevity.ts';
import { geminiToModelMessages } from '../trace/messageAdapter.ts';
import type { LoopHost } from './loopHost.ts';
import type { LoopRun } from './loopRun.ts';
import { askWithPictures } from './refusedPictures.ts';

const MAX_RETRIES = 7;

/** Some models read less than the length at which a conversation is summarised by itself. */
export async function askModel(run: LoopRun): Promise<ModelAnswer> {
  for (let hasSummary = false; ; ) {
    try {
      return await askOnce(run);
    } catch (error) {
      if (!isContextLimitErrorMessage(messageOf(error))) throw error;
      if (run.brevity > 0 && !hasSummary) {
        hasSummary = true;
        const { runtime, options, iteration } = run;
        const summary = { source: 'BaseRuntime', iteration, isRefused: true };
        if (await runtime.summaryState.maybeSummarizeContext(options.session, summary)) continue;
      }
      if (run.brevity === MOST_BREVITY) throw error;
      run.brevity++;
    }
  }
}

/** Sends the conversation with the tools of this moment, and takes down what the answer cost. */
async function askOnce(run: LoopRun): Promise<ModelAnswer> {
  const { runtime, iteration } = run;
  const tools = toolsOf(run);
  const input = withCanvasStrategy(
    runtime,
    briefly(conversationOf(runtime), run.brevity),
    runtime.actionPaths.lastCanvasDominant,
    iteration,
  );
  runtime.log('info', 'BaseRuntime', 'llm_call_preflight', {
    iteration,
    entries: input.length,
    estimatedChars: estimateChars(input),
  });

  const started = performance.now();
  const answer = await askWithPictures(runtime, input, entries => ask(runtime, entries, tools));
  const durationMs = Math.round(performance.now() - started);

  if (iteration === 1) {
    runtime.turnFacts.recordStartupMilestone('first_llm_completed', {
      iteration,
      toolCallCount: answer.toolCalls.length,
      textLength: answer.text.length,
    });
  }
  await tellOfSuccessor(runtime, answer);
  await meter(run, answer, durationMs);
  return answer;
}

const toldOf = new Set<string>();

/** Once in each chat, whichever of its agents finds it out: a verdict is worth as much as the model behind it. */
async function tellOfSuccessor(runtime: LoopHost, answer: ModelAnswer): Promise<void> {
  const successor = successorIn(answer);
  const notice = `${runtime.sessionId.split(':', 1)} ${successor}`;
  if (!successor || toldOf.has(notice)) return;
  toldOf.add(notice);
  const text = `The chosen model ${runtime.model.modelId} is no longer offered, so ${successor} answers in its place. You can choose another one in the project settings, under "AI Model".`;
  await postModelMessage(runtime, { text });
}

export function toolsOf({ runtime, options, snapshotOnly }: LoopRun): ToolSet {
  const { isMobile, devicePlatform } = options;
  return runtime.getToolSet({ isMobile, snapshotOnly, devicePlatform });
}

/** The system prompt is the first entry, but goes to the model apart from the conversation. */
function conversationOf({ conversationTrace, systemPromptText }: LoopHost): TraceEntry[] {
  return systemPromptText ? conversationTrace.slice(1) : conversationTrace;
}

function ask(runtime: LoopHost, input: TraceEntry[], tools: ToolSet): Promise<ModelAnswer> {
  return generate({
    model: runtime.model,
    system: runtime.systemPromptText ?? undefined,
    messages: geminiToModelMessages(input),
    tools,
    toolChoice: runtime.toolChoiceForTurn(tools),
    temperature: 0.2,
    topP: 0.95,
    topK: 40,
    maxOutputTokens: 8192,
    maxRetries: runtime.isRunning ? MAX_RETRIES : 0,
    abortSignal: runtime.runAbortSignal,
  });
}

/** Pictures do not count: they cost the same whatever their length. */
function estimateChars(entries: TraceEntry[]): number {
  let chars = 0;
  for (const part of entries.flatMap(entry => entry.parts)) {
    if ('text' in part) chars += part.text.length;
    if ('functionCall' in part) chars += countChars(part.functionCall);
    if ('functionResponse' in part) chars += countChars(part.functionResponse.response);
  }
  return chars;
}

/** Writing a whole conversation down as JSON, only to count, takes milliseconds of every step. */
function countChars(value: unknown): number {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return 1;
  let chars = 0;
  for (const name in value) chars += name.length + countChars((value as Record<string, unknown>)[name]);
  return chars;
}

// ---- What the call cost

/** Empty outside a plan. */
function planStepOf(runtime: LoopHost): PlanStepAttribution {
  const planStepType = runtime.currentPlanStepType();
  return planStepType ? { planStepIndex: runtime.currentPlanStepIndex(), planStepType } : {};
}

async function meter(run: LoopRun, answer: ModelAnswer, durationMs: number): Promise<void> {
  const { runtime } = run;
  const { session } = run.options;
  const { inputTokens = 0, outputTokens = 0 } = answer.usage;
  const tokenCount = inputTokens + outputTokens;
  run.cumulativeTokens += tokenCount;
  if (tokenCount <= 0) return;

  runtime.tokenCount = tokenCount;
  // On the record too: a runtime that stores its whole session would write the old count back.
  session.lastTokenCount = tokenCount;
  runtime.emit('context:updated', { sessionId: runtime.sessionId, tokenCount });
  try {
    await runtime.baseDeps.chatRepo.updateSessionFields(session.id, { lastTokenCount: tokenCount });
  } catch (error) {
    // A count is not worth the turn.
    runtime.log('warn', 'BaseRuntime', 'The token count could not be stored', { error: messageOf(error) });
  }
  const { keySource = 'managed', llmProvider } = llmSourceMeta(runtime);
  const toolNames = answer.toolCalls.map(call => call.toolName);
  runtime.baseDeps.sink.emit({
    kind: 'llm_usage',
    ts: Date.now(),
    sessionId: runtime.sessionId,
    runId: runtime.runState.getCurrentRunId(),
    callKind: 'agent_step',
    ...planStepOf(runtime),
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
    messageCount: runtime.conversationTrace.length,
    systemPromptHash: runtime.systemPromptText ? quickHash(runtime.systemPromptText) : undefined,
    lastToolResults: run.previousResults,
    ...describeAnswer(runtime, answer),
  });
}

/** Models repeat the passwords that they are about to type, or have typed. */
function describeAnswer({ secrets }: LoopHost, { toolCalls, text }: ModelAnswer) {
  const chosenActions = toolCalls.map(({ toolName, input: { intent } }) => ({
    toolName,
    ...(typeof intent === 'string' && { intent }),
  }));
  const { textResponse, ...told } = toolCalls.reduce(
    (shown, { toolName: actionName, input: args }) => secrets.hideIn(shown, { actionName, args }, UNSEEN),
    secrets.hideIn({ chosenActions, textResponse: text }),
  );
  return { ...told, textResponse: textResponse.slice(0, 200) };
}

/** No page has told yet what kind of field is meant. */
const UNSEEN = { error: 'not carried out yet' };
