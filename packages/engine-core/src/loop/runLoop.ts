// The loop that all agents share: ask the model, run the tools it calls, and again, until somebody has the last word.
import { type LoopDetectorConfig, newId } from '@zorvanta/shared-types';
import type { ILoopDetector } from '../contracts/guards.ts';
import type { RunLoopOptions, RunLoopResult } from '../contracts/loop.ts';
import { processMemory } from '../env.ts';
import { loopUrlNoveltyRearmEnabled } from '../featureFlags.ts';
import type { ModelAnswer } from '../llm/modelClient.ts';
import { addMessage, postModelMessage } from '../runtime/postMessage.ts';
import { modelToGeminiMessages } from '../trace/messageAdapter.ts';
import { endedByBackstop } from './backstopCheck.ts';
import { LoopDetector } from './loopDetector.ts';
import { captureScreen, type LoopHost, LoopRun, pictureParts } from './loopRun.ts';
import { askModel } from './modelTurn.ts';
import { runToolCalls } from './toolPhase.ts';

export type { LoopHost } from './loopRun.ts';

/** Throws "cancelled" when somebody stops the run. The conversation can go on after every kind of end. */
export async function runLoop(host: LoopHost, options: RunLoopOptions): Promise<RunLoopResult> {
  const run = beginLoop(host, options);
  const { session, maxIterations } = options;
  try {
    let isOver = false;
    while (!isOver && run.iteration < maxIterations) {
      run.iteration += 1;
      isOver = await iterate(run);
    }
    // An answer given while children were still at work is not the last word, so the user hears of the limit.
    if (!isOver && host.isRunning) {
      host.recordEndMechanism('max_iterations');
      await host.onLoopExhausted(session, maxIterations);
    }
    return run.result;
  } finally {
    host.loopGuards._activeLoopDetector = null;
  }
}

function beginLoop(host: LoopHost, options: RunLoopOptions): LoopRun {
  host.runState._endMechanism = undefined;
  host._currentTaskDescription = options.taskDescription;
  host.actionPaths._lastNavPageSettled = null;
  host.actionPaths._lastCanvasDominant = false;
  host.loopGuards.resetForLoop();
  host.loopEvidence.reset();

  const run: LoopRun = new LoopRun(
    host,
    options,
    createDetector(host, options, signal => {
      run.reportLifecycle('progress_milestone', { source: 'LoopDetector', signal });
      host.loopGuards.sameGoalAbort.recordMilestone();
      host.loopGuards.supervisorVerdictFreshness.recordProgress();
    }),
  );
  host.loopGuards._activeLoopDetector = run.detector;
  return run;
}

function createDetector(
  host: LoopHost,
  { session }: RunLoopOptions,
  onProgress: (signal: string) => void,
): ILoopDetector {
  const config: LoopDetectorConfig = {
    trackNovelScreenContent: true,
    ...session.config.loopDetector,
    rearmUrlNovelty: loopUrlNoveltyRearmEnabled() && session.kind === 'assistant_v2',
  };
  const detector = new LoopDetector(onProgress, config, data =>
    host.baseDeps.sink.emit({
      kind: 'log',
      ts: Date.now(),
      sessionId: host.sessionId,
      level: 'info',
      source: 'LoopDetector',
      msg: 'structural_force_block_diagnostics',
      data,
    }),
  );
  if (host.isExplorationMode()) detector.setMode('exploration');
  return detector;
}

/** True when the loop is over. */
async function iterate(run: LoopRun): Promise<boolean> {
  const { host, options, iteration } = run;
  const { conversationTrace } = host;
  throwIfStopped(host);
  if (await endedByBackstop(run)) return true;
  throwIfStopped(host);
  logMemory(run);
  await run.waitFor(host.onIterationStart(conversationTrace, options.session, iteration));
  pruneSnapshots(run);

  const answer = await askModel(run);
  throwIfStopped(host);
  if (answer.toolCalls.length === 0) return heardNoCalls(run, answer);

  run.emptyAnswers = 0;
  if (answer.text) await showReasoning(run, answer.text);
  conversationTrace.push(...modelToGeminiMessages(answer.responseMessages));
  const isOver = await runToolCalls(run, answer.toolCalls);
  await storeConversation(run);
  pruneSnapshots(run);
  host.onIterationEnd(conversationTrace);
  // A summary takes a model call of many seconds, which nobody who stopped the run should wait for.
  if (host.isRunning) {
    const { tokenCount } = host;
    await host.maybeSummarizeContext(options.session, { source: 'BaseRuntime', iteration, tokenCount });
  }
  return isOver;
}

function throwIfStopped(host: LoopHost): void {
  if (!host.isRunning) throw new Error('cancelled');
}

function logMemory({ host, iteration }: LoopRun): void {
  const memory = processMemory();
  if (memory) host.log('info', 'Runtime', 'iteration_memory', { iteration, ...memory });
}

function pruneSnapshots({ host, options }: LoopRun): void {
  if (options.preserveAllPageSnapshots) return;
  host.stripOldPageSnapshots(host.conversationTrace, options.snapshotOnly);
}

/** The newest outlines are stored whole, so they are pruned only afterwards. */
async function storeConversation({ host, options }: LoopRun): Promise<void> {
  host.stripOldScreenshots(host.conversationTrace);
  await host.persistConversationTrace(options.session, host.conversationTrace);
}

// ---- What the model says to the user

const MAX_MESSAGE_CHARS = 6000;

/** What the agent thought beside its tool calls. */
function showReasoning({ host, iteration }: LoopRun, text: string): Promise<void> {
  return addMessage(host, {
    id: newId('msg'),
    sessionId: host.sessionId,
    role: 'system',
    text: text.slice(0, MAX_MESSAGE_CHARS),
    timestamp: Date.now(),
    actionName: 'assistant_v2_text',
    actionArgs: { iteration },
  });
}

/** An answer in words is the last one, unless children are still at work. True when the loop is over. */
async function heardNoCalls(run: LoopRun, { text, responseMessages }: ModelAnswer): Promise<boolean> {
  const { host } = run;
  if (!isReadable(text)) return heardNothing(run, text);
  run.emptyAnswers = 0;
  host.conversationTrace.push(...modelToGeminiMessages(responseMessages));
  await postModelMessage(host, { text: text.slice(0, MAX_MESSAGE_CHARS) });
  run.reported = true;
  await storeConversation(run);
  if (host.hasBackgroundWork()) {
    await run.waitFor(host.waitForBackgroundWork());
    return false;
  }
  host.log('info', 'BaseRuntime', 'Text-only response, no background work — exiting loop');
  return true;
}

/** Models under load sometimes answer with nothing but control characters. */
const isReadable = (text: string): boolean => text.replace(/\p{Cc}|<ctrl\d+>/gu, '').trim() !== '';

// ---- Answers without anything in them

const MAX_EMPTY_RESPONSES = 2;

async function heardNothing(run: LoopRun, garbage: string): Promise<boolean> {
  const { host, stepIndex } = run;
  if (garbage) {
    host.log('warn', 'BaseRuntime', 'Model returned garbage text, treating as empty response', {
      length: garbage.length,
    });
  }
  run.emptyAnswers += 1;
  if (host.hasBackgroundWork()) {
    await run.waitFor(host.waitForBackgroundWork());
    run.emptyAnswers = 0;
    return false;
  }
  run.reportLifecycle('empty_response', `attempt ${run.emptyAnswers}/${MAX_EMPTY_RESPONSES}`);
  if (stepIndex > 0 && run.emptyAnswers <= MAX_EMPTY_RESPONSES) {
    await nudge(run);
    return false;
  }

  host.log('warn', 'BaseRuntime', 'Model returned consecutive empty responses, giving up');
  const what =
    stepIndex > 0
      ? `Model returned empty responses after ${stepIndex} action(s).`
      : 'Model returned an empty response and could not start.';
  await postModelMessage(host, {
    text: `${what} This may be caused by rate limiting or a temporary API issue. You can retry by sending another message.`,
  });
  run.reported = true;
  await storeConversation(run);
  return true;
}

async function nudge(run: LoopRun): Promise<void> {
  const { screenshot } = await captureScreen(run, 'Browser nudge');
  const text =
    'You stopped without responding. Here is the current page state. Please continue with your task, or if you are done, call assistant_v2_report with a summary.';
  run.host.conversationTrace.push({ role: 'user', parts: [{ text }, ...pictureParts(run, screenshot)] });
}
