// An agent that only waits either found a page that hangs or needs the user's word on whether to wait longer.

import { z } from 'zod';
import { formatWaitDuration } from '../accounts/emailWaitResumePolicy.ts';
import { actionsOf } from '../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import { recordIssue } from '../issues/reportIssue.ts';
import { askForAnswer, quoteForModel } from '../llm/askForAnswer.ts';
import { answer, textArgument } from '../runtime/toolAnswer.ts';
import { VERIFICATION_WAIT_TOOLS, WAIT_TOOLS } from '../tools/browserTools.ts';
import { endTurnWithQuestion, finalizeAskUser } from './askUser.ts';
import { atUrl, captureLoopBlockScreenshot } from './loopBlock.ts';
import {
  classifyWaitStreakKind,
  deriveWaitingForFromIntent,
  isForPage,
  NAVIGATE_TRIGGER_TOOLS,
  waitEscalateMs,
} from './pausedTaskResumePolicy.ts';
import type { Explorer } from './types.ts';

/** They only look, so the agent is still waiting. */
export const PASSIVE_WAIT_TOOLS: ReadonlySet<string> = new Set([
  ...actionsOf('look'),
  'log_observation',
  'check_email',
  'view_image',
  'read_file',
  'recall_history',
  'refresh_context',
]);

const UNSTATED_WAIT_MS = 15_000;

/** Follows every call. A result takes the place of the call, which is then not carried out. */
export async function maybeEscalateWaitStreak(
  runtime: Explorer,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult | null> {
  const { turn } = runtime;
  if (WAIT_TOOLS.has(call.name)) return followWait(runtime, call, context);
  if (PASSIVE_WAIT_TOOLS.has(call.name)) return null;

  if (call.name === 'ask_user' && turn._waitStreakStartedAt !== null) {
    // The user cannot answer for a page that hangs.
    const elapsedMs = Date.now() - turn._waitStreakStartedAt;
    if (elapsedMs >= waitEscalateMs() && classifyCurrentWaitStreak(runtime, elapsedMs) === 'page_hang') {
      return escalatePageHangIssue(runtime, context, elapsedMs);
    }
  }
  turn._waitStreakTriggerTool = call.name;
  endStreak(runtime);
  turn._waitStreakHangIssueFiled = false;
  return null;
}

async function followWait(
  runtime: Explorer,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult | null> {
  const { turn } = runtime;
  turn._waitStreakIntent = textArgument(call.args.intent) || turn._waitStreakIntent;
  const elapsedMs = elapsedBeforeEscalation(runtime, call);
  if (elapsedMs === undefined) return null;
  if (isAnswered(runtime, call)) {
    endStreak(runtime);
    return answer({ status: 'not_there', instruction: NOT_THERE });
  }
  if (isAtRest(runtime) || (await isToldToWait(runtime))) {
    turn._waitStreakStartedAt = null;
    turn._waitStreakEscalationCycles += isForPage(turn._waitStreakTriggerTool) ? 0 : 1;
    return answer({ status: 'at_rest', instruction: describeRest(elapsedMs) });
  }
  return escalateWaitStreak(runtime, context, elapsedMs);
}

/**
 * The task itself may be to do nothing for a while, which only the agent can tell. Where it has set something off it is
 * asked once, and the next time the user is.
 */
function isAtRest({ turn, actionPaths }: Explorer): boolean {
  const isSettled = actionPaths.lastNavigationSettled();
  // People come to most pages by a click, and only addresses that are opened tell whether the page has loaded.
  return isForPage(turn._waitStreakTriggerTool)
    ? isSettled === true
    : isSettled !== false && turn._waitStreakEscalationCycles === 0;
}

const ANSWER = z.object({
  reason: z.string().describe('What the agent waits for. One sentence'),
  verdict: z.enum(['told to wait', 'waits for a result']),
});

/** "Is somebody still signed in after ten minutes?" Nobody has to be asked about that, and no page hangs. */
async function isToldToWait(runtime: Explorer): Promise<boolean> {
  const { turn, model } = runtime;
  if (runtime.actionPaths.lastNavigationSettled() === false) return false;
  if (turn.isToldToWait !== undefined) return turn.isToldToWait;
  try {
    const written = await askForAnswer({
      model,
      prompt: `An agent that tests an application has waited for some time, and the page has not changed. Does its task tell it to leave the application alone for a while, to see what comes of that? Or does it wait for a result that should have come by now?

Its task: ${quoteForModel(runtime._currentTaskDescription ?? '', MOST_CHARS)}
It says of its wait: ${quoteForModel(turn._waitStreakIntent)}`,
      schema: ANSWER,
      timeoutMs: 8000,
      abortSignal: runtime.runAbortSignal,
      meter: runtime.sessionAuxMeter(),
    });
    turn.isToldToWait = ANSWER.partial().safeParse(written).data?.verdict === 'told to wait';
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'ExplorerRuntime', 'Whether the task is to wait could not be found out', details);
  }
  return turn.isToldToWait ?? false;
}
const MOST_CHARS = 2000;

const describeRest = (elapsedMs: number): string =>
  `This wait was not begun. You have waited ${formatWaitDuration(elapsedMs)} so far, and the page is loaded. If your task is to wait longer, go on waiting. If a result has to come that is still on its way, ask the user with \`ask_user\` and \`waiting_for\`. If the page shows that it loads for ever, report that. Otherwise go on with your task.`;

const NOT_THERE =
  'The page is loaded, and in all this time it has not shown what you look for. That is the answer: it is not there. Take a screenshot, read what the page does show, and go on from that.';

/** Whether the agent looks for a text that a loaded page does not have: then neither the page hangs nor does anybody have to wait. */
function isAnswered(runtime: Explorer, { name }: ToolCall): boolean {
  const since = runtime.turn._waitStreakStartedAt ?? Date.now();
  const hasLooked = runtime.loopEvidence
    .recentActionsSnapshot()
    .some(({ toolName, timestamp }) => VERIFICATION_WAIT_TOOLS.has(toolName) && timestamp >= since);
  return (
    runtime.actionPaths.lastNavigationSettled() === true && (VERIFICATION_WAIT_TOOLS.has(name) || hasLooked)
  );
}

/** How long the agent has been waiting, once this call would make it too long. Begins the streak where there is none. */
function elapsedBeforeEscalation(runtime: Explorer, call: ToolCall): number | undefined {
  const { turn } = runtime;
  const limitMs = waitEscalateMs();
  const requestedMs = requestedWaitMs(call);
  const startedAt = turn._waitStreakStartedAt;
  if (startedAt !== null && !hasSeenAwaited(runtime, startedAt)) {
    const elapsedMs = Date.now() - startedAt;
    return elapsedMs + requestedMs >= limitMs ? elapsedMs : undefined;
  }
  turn._waitStreakStartedAt = Date.now();
  turn._waitStreakProgressBaseline = runtime.loopGuards.currentLoopProgressState()?.screenChanges;
  const trigger = turn._waitStreakTriggerTool;
  const waitsForApp =
    trigger !== null &&
    !NAVIGATE_TRIGGER_TOOLS.has(trigger) &&
    runtime.actionPaths.lastNavigationSettled() !== false;
  return waitsForApp && requestedMs >= limitMs ? limitMs : undefined;
}

/** What an earlier wait looked for has appeared, so the next one is for something else. */
function hasSeenAwaited(runtime: Explorer, since: number): boolean {
  return runtime.loopEvidence
    .recentActionsSnapshot()
    .some(
      ({ toolName, status, error, timestamp }) =>
        VERIFICATION_WAIT_TOOLS.has(toolName) && timestamp > since && status !== 'error' && !error,
    );
}

function requestedWaitMs({ name, args }: ToolCall): number {
  const seconds = name === 'wait' ? args.seconds : args.timeoutSeconds;
  return typeof seconds === 'number' && seconds > 0 ? seconds * 1000 : UNSTATED_WAIT_MS;
}

function endStreak({ turn }: Explorer): void {
  turn._waitStreakStartedAt = null;
  turn._waitStreakEscalationCycles = 0;
  turn._waitStreakProgressBaseline = undefined;
}

// ---- Hanging page or patient agent

/** Judged by what the page did, never by what the agent says it waits for. */
export function classifyCurrentWaitStreak(runtime: Explorer, elapsedMs: number) {
  const { turn } = runtime;
  const baseline = turn._waitStreakProgressBaseline;
  const current = runtime.loopGuards.currentLoopProgressState()?.screenChanges;
  const screenProgressed = baseline !== undefined && current !== undefined && current > baseline;
  const triggerTool = turn._waitStreakTriggerTool ?? turn.earlierTriggerTool;
  const pageSettled = runtime.actionPaths.lastNavigationSettled();
  const escalationCycles = turn._waitStreakEscalationCycles;
  const kind = classifyWaitStreakKind({ screenProgressed, triggerTool, pageSettled, escalationCycles });
  runtime.log('info', 'ExplorerRuntime', 'wait_streak_classified', {
    kind,
    screenProgressed,
    triggerTool: triggerTool ?? '(none)',
    pageSettled,
    elapsedMs,
    escalationCycles,
  });
  return kind;
}

export async function escalateWaitStreak(
  runtime: Explorer,
  context: ToolCallContext,
  elapsedMs: number,
): Promise<ToolCallResult> {
  if (classifyCurrentWaitStreak(runtime, elapsedMs) === 'page_hang') {
    return escalatePageHangIssue(runtime, context, elapsedMs);
  }
  runtime.turn._waitStreakEscalationCycles += 1;
  return escalateWaitPause(runtime, context, elapsedMs);
}

// ---- The page hangs

export async function escalatePageHangIssue(
  runtime: Explorer,
  { session }: ToolCallContext,
  elapsedMs: number,
): Promise<ToolCallResult> {
  const { turn } = runtime;
  const pageSettled = runtime.actionPaths.lastNavigationSettled();
  endStreak(runtime);

  const screen = await captureLoopBlockScreenshot(runtime, session);
  const isAgentsOwnDoing = runtime.loopEvidence.recentLoopDrivenByNonCommittedWrites();
  if (!turn._waitStreakHangIssueFiled && !isAgentsOwnDoing) {
    const duration = formatWaitDuration(elapsedMs);
    await recordIssue(
      runtime,
      {
        title: `Page did not finish loading after ~${duration}`,
        description: `The page${atUrl(screen)} did not finish loading after about ${duration}: ${loadNote(pageSettled)}. People see an empty screen here, or one that loads for ever.`,
        severity: 'high',
        category: 'logical',
        confidence: 0.6,
        reproSteps: [],
      },
      { session, evidenceActions: runtime.loopEvidence.recentActionsSnapshot(), ...screen },
    );
    turn._waitStreakHangIssueFiled = true;
  }
  runtime.log('info', 'ExplorerRuntime', 'wait_escalation: filed page-hang issue', {
    elapsedMs,
    pageSettled,
    url: screen.screenshotUrl || '(unknown)',
    suppressedAsNonCommitWriteLoop: isAgentsOwnDoing,
  });
  return answer({
    status: 'issue_recorded',
    instruction:
      'The current page appears stuck / never finished loading — this has been recorded as an issue. Do NOT keep waiting on it. Move on: navigate to a different page or workflow, or finish the run if there is nothing else to test.',
  });
}

function loadNote(pageSettled: boolean | null): string {
  if (pageSettled === null) return 'nothing new came';
  return pageSettled ? 'its document was there, but nothing new came' : 'not even its document was complete';
}

// ---- The user decides

/** Ends the turn with the question whether to wait longer. */
export async function escalateWaitPause(
  runtime: Explorer,
  { session }: ToolCallContext,
  elapsedMsOverride?: number,
): Promise<ToolCallResult> {
  const { turn } = runtime;
  const startedAt = turn._waitStreakStartedAt ?? Date.now();
  const elapsedMs = elapsedMsOverride ?? Date.now() - startedAt;
  const waitingFor = deriveWaitingForFromIntent(turn._waitStreakIntent);
  turn._waitStreakStartedAt = null;

  const question = finalizeAskUser(
    runtime,
    `Still waiting for ${waitingFor} after ${formatWaitDuration(elapsedMs)}. What would you like to do?`,
    undefined,
    session,
    waitingFor,
  );
  const details = { waitingFor, elapsedMs };
  runtime.log('info', 'ExplorerRuntime', 'wait_escalation: auto-paused on async wait', details);
  return endTurnWithQuestion(runtime, question);
}
