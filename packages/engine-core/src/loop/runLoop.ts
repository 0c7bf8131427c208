// The loop that all agents share: ask the model, run the tools it calls, and again, until somebody has the last word.
import { newId } from '@zorvanta/shared-types';
import type { RunLoopOptions, RunLoopResult } from '../contracts/loop.ts';
import { processMemory } from '../ground/env.ts';
import { addMessage, postModelMessage } from '../ground/postMessage.ts';
import type { ModelAnswer } from '../llm/modelClient.ts';
import { modelToGeminiMessages } from '../trace/messageAdapter.ts';
import { stripOldPageSnapshots, stripOldScreenshots } from '../trace/upkeep.ts';
import { endedByBackstop } from './backstopCheck.ts';
import { obstacleTo } from './halfAnswers.ts';
import { LoopDetector } from './loopDetector.ts';
import type { LoopHost } from './loopHost.ts';
import { captureScreen, LoopRun, pictureParts } from './loopRun.ts';
import { askModel, toolsOf } from './modelTurn.ts';
import { runToolCalls } from './toolPhase.ts';

/** Throws "cancelled" when somebody stops the run. The conversation can go on after every kind of end. */
export async function runLoop(runtime: LoopHost, options: RunLoopOptions): Promise<RunLoopResult> {
  const run = beginLoop(runtime, options);
  const { session, maxIterations } = options;
  try {
    let isOver = false;
    // The count goes up before the work of a round. With maxIterations 2 the rounds are 1 and 2,
    // and afterwards iteration still names the last round begun.
    while (!isOver && run.iteration < maxIterations) {
      run.iteration += 1;
      isOver = await iterate(run);
    }
    // An answer given while children were still at work is not the last word, so the user hears of the limit.
    if (!isOver && !run.isStopped) {
      runtime.runState.recordEndMechanism('max_iterations');
      await runtime.onLoopExhausted(session, maxIterations);
    }
    return run.result;
  } finally {
    // Runs after "cancelled" and other errors too, so that the guards do not hold on to the
    // detector of a run that has ended.
    runtime.loopGuards._activeLoopDetector = null;
  }
}

/**
 * The runtime outlives a run, so whatever the last one left in its guards, evidence and paths is
 * cleared before the first iteration can read it.
 */
function beginLoop(runtime: LoopHost, options: RunLoopOptions): LoopRun {
  runtime.runState._endMechanism = undefined;
  runtime._currentTaskDescription = options.taskDescription;
  runtime.actionPaths._lastNavPageSettled = null;
  runtime.actionPaths._lastCanvasDominant = false;
  runtime.loopGuards.resetForLoop();
  runtime.loopEvidence.reset();

  // The callback uses run, which is declared only below. That works as long as the detector
  // signals nothing while it is being constructed; a signal that early would throw a
  // ReferenceError.
  const detector = new LoopDetector(signal => {
    run.reportLifecycle('progress_milestone', { source: 'LoopDetector', signal });
    runtime.loopGuards.sameGoalAbort.recordMilestone();
    runtime.loopGuards.supervisorVerdictFreshness.recordProgress();
  }, options.session.config.loopDetector);
  const run: LoopRun = new LoopRun(runtime, options, detector);
  runtime.loopGuards._activeLoopDetector = detector;
  return run;
}

/** True when the loop is over. */
async function iterate(run: LoopRun): Promise<boolean> {
  const { runtime, options, iteration } = run;
  const { conversationTrace } = runtime;
  throwIfStopped(run);
  if (await endedByBackstop(run)) return true;
  // A stop may have come while the backstop check was awaited, so it is looked for again before
  // the round does anything more.
  throwIfStopped(run);
  logMemory(run);
  await run.waitFor(runtime.onIterationStart(conversationTrace, options.session, iteration));
  // When the agent waits for the user, the model is not asked. The run ends as reported, and the
  // conversation is stored so that it can be taken up again.
  if (runtime.isWaitingForUser()) {
    run.reported = true;
    await storeConversation(run);
    return true;
  }
  // Pruning comes before the request, so that the model is not sent outlines that have become old
  // since the last round.
  pruneSnapshots(run);

  const answer = await askModel(run);
  // An answer that arrives after a stop is dropped here: it does not enter the conversation, and
  // none of its tools are run.
  throwIfStopped(run);
  if (answer.toolCalls.length === 0) return heardNoCalls(run, answer);

  // A tool call ends a row of empty answers, so silences before and after it are not added up.
  run.emptyAnswers = 0;
  if (answer.text) await showReasoning(run, answer.text);
  // The calls enter the conversation before the tools run, so that they stand ahead of anything
  // the tools add to it.
  conversationTrace.push(...modelToGeminiMessages(answer.responseMessages));
  const isOver = await runToolCalls(run, answer.toolCalls);
  // Even when the tools have ended the loop, the round is stored and pruned first; isOver is
  // handed back only at the end.
  await storeConversation(run);
  pruneSnapshots(run);
  runtime.onIterationEnd(conversationTrace);
  // A summary takes a model call of many seconds, which nobody who stopped the run should wait for.
  if (!run.isStopped) {
    const { tokenCount } = runtime;
    await runtime.summaryState.maybeSummarizeContext(options.session, {
      source: 'BaseRuntime',
      iteration,
      tokenCount,
    });
  }
  return isOver;
}

function throwIfStopped(run: LoopRun): void {
  if (run.isStopped) throw new Error('cancelled');
}

function logMemory({ runtime, iteration }: LoopRun): void {
  const memory = processMemory();
  if (memory) runtime.log('info', 'Runtime', 'iteration_memory', { iteration, ...memory });
}

function pruneSnapshots({ runtime, options, snapshotOnly }: LoopRun): void {
  if (options.preserveAllPageSnapshots) return;
  stripOldPageSnapshots(runtime, runtime.conversationTrace, snapshotOnly);
}

/** The newest outlines are stored whole, so they are pruned only afterwards. */
async function storeConversation({ runtime, options }: LoopRun): Promise<void> {
  // Works on the live conversation, not on a copy, so the next request lacks the old screenshots
  // as well.
  stripOldScreenshots(runtime.conversationTrace);
  await runtime.persistConversationTrace(options.session, runtime.conversationTrace);
}

// ---- What the model says to the user

const MAX_MESSAGE_CHARS = 6000;

/** What the agent thought beside its tool calls. */
function showReasoning({ runtime, iteration }: LoopRun, text: string): Promise<void> {
  // Only the message shown is cut to 6000 characters; the conversation gets the whole answer from
  // the caller.
  return addMessage(runtime, {
    id: newId('msg'),
    sessionId: runtime.sessionId,
    role: 'system',
    text: text.slice(0, MAX_MESSAGE_CHARS),
    timestamp: Date.now(),
    actionName: 'assistant_v2_text',
    actionArgs: { iteration },
  });
}

/** An answer in words is the last one, unless children are still at work. True when the loop is over. */
async function heardNoCalls(run: LoopRun, answer: ModelAnswer): Promise<boolean> {
  const { runtime } = run;
  const { text, responseMessages } = answer;
  const obstacle = obstacleTo(answer, toolsOf(run));
  // An obstacle is put to the model once. If an answer is cut off, emptyAnswers goes from 0 to 1
  // and the request is added; if the next one is cut off too, its words are accepted with the
  // reason below them, or, without readable words, it goes on to heardNothing.
  const wasAsked = run.emptyAnswers > 0;
  if (obstacle && !wasAsked) {
    run.emptyAnswers += 1;
    run.reportLifecycle('empty_response', obstacle.reason ?? obstacle.request);
    // Unreadable text is kept out of both the chat and the conversation; the request alone is
    // added then.
    if (isReadable(text)) {
      await showReasoning(run, text);
      runtime.conversationTrace.push(...modelToGeminiMessages(responseMessages));
    }
    runtime.conversationTrace.push({ role: 'user', parts: [{ text: obstacle.request }] });
    return false;
  }
  // Without an obstacle the reason is undefined, and the default of heardNothing takes its place.
  if (!isReadable(text)) return heardNothing(run, text, obstacle?.reason);
  run.emptyAnswers = 0;
  runtime.conversationTrace.push(...modelToGeminiMessages(responseMessages));
  // The words are cut before the reason is added, so a text of 7000 characters keeps its first
  // 6000 and still ends with the whole reason.
  const words = text.slice(0, MAX_MESSAGE_CHARS);
  await postModelMessage(runtime, { text: obstacle?.reason ? `${words}\n\n${obstacle.reason}` : words });
  run.reported = true;
  await storeConversation(run);
  // The answer is already posted and stored at this point. The loop waits for the children and
  // goes on, so that the model can answer again with their results.
  if (runtime.hasBackgroundWork()) {
    await run.waitFor(runtime.waitForBackgroundWork());
    return false;
  }
  runtime.log('info', 'BaseRuntime', 'Text-only response, no background work — exiting loop');
  return true;
}

/** Models under load sometimes answer with nothing but control characters. */
const isReadable = (text: string): boolean => text.replace(/\p{Cc}|<ctrl\d+>/gu, '').trim() !== '';

// ---- Answers without anything in them

const MAX_EMPTY_RESPONSES = 2;
const MAYBE_BUSY = 'This may be caused by rate limiting or a temporary API issue.';

/**
 * Silence after at least one step is nudged twice: the counts 1 and 2 pass the limit check, and 3
 * gives up. With stepIndex 0 the first silence is the end.
 */
async function heardNothing(run: LoopRun, garbage: string, reason = MAYBE_BUSY): Promise<boolean> {
  const { runtime, stepIndex } = run;
  if (garbage) {
    runtime.log('warn', 'BaseRuntime', 'Model returned garbage text, treating as empty response', {
      length: garbage.length,
    });
  }
  run.emptyAnswers += 1;
  // Silence while children work is not held against the model, so after the wait the count starts
  // again at 0.
  if (runtime.hasBackgroundWork()) {
    await run.waitFor(runtime.waitForBackgroundWork());
    run.emptyAnswers = 0;
    return false;
  }
  run.reportLifecycle('empty_response', `attempt ${run.emptyAnswers}/${MAX_EMPTY_RESPONSES}`);
  if (stepIndex > 0 && run.emptyAnswers <= MAX_EMPTY_RESPONSES) {
    await nudge(run);
    return false;
  }

  runtime.log('warn', 'BaseRuntime', 'Model returned consecutive empty responses, giving up');
  const what =
    stepIndex > 0
      ? `Model returned empty responses after ${stepIndex} action(s).`
      : 'Model returned an empty response and could not start.';
  await postModelMessage(runtime, {
    text: `${what} ${reason} You can retry by sending another message.`,
  });
  run.reported = true;
  await storeConversation(run);
  return true;
}

/**
 * Words and picture go into one user message. If the nudge does not show the app, no screen is
 * captured and screenshot stays undefined.
 */
async function nudge(run: LoopRun): Promise<void> {
  const { text, showsApp } = run.runtime.nudgeAfterSilence();
  const { screenshot } = showsApp ? await captureScreen(run, 'Browser nudge') : {};
  run.runtime.conversationTrace.push({ role: 'user', parts: [{ text }, ...pictureParts(run, screenshot)] });
}
