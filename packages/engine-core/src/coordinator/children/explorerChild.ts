// What Explorers have in common, whether the turn waits for them or not.
import type { ChatSession } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import type { ExplorerRuntime } from '../../explorer/explorerRuntime.ts';
import { nextChildId } from '../conversation/childNumbers.ts';
import { keepChildResult } from '../conversation/unfinishedWork.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { withEarlierSteps } from '../results/stitchPlan.ts';
import type { ChildState, CoordinatorTurn } from '../turn.ts';
import { type ChildEnd, explorerEnd, failedEnd } from './childEnd.ts';
import { announceStart, type EnteredChild, forwardEvents, senderOf } from './childEvents.ts';
import { buildChildPrompt, type ChildBrowser } from './childPrompt.ts';
import { runAgent } from './childRun.ts';
import { newExplorer } from './childSession.ts';
import type { ExplorerOrder } from './spawnGates.ts';

/** The child is part of the turn and stands in the chat, but does not work yet. */
export async function enterExplorer(
  runtime: CoordinatorRuntime,
  turn: CoordinatorTurn,
  order: ExplorerOrder,
): Promise<EnteredChild> {
  const { session, label, prompt, intent: area, background, iteration } = order;
  const child: ChildState = {
    id: await nextChildId(runtime),
    label,
    type: 'explorer',
    status: background ? 'pending' : 'running',
    background,
    startTime: Date.now(),
    intent: { area, taskText: prompt, label },
  };
  if (turn.childStates.size === 0) reportFirstSpawn(runtime, turn, label);
  turn.childStates.set(child.id, child);
  const entered = { child, sender: senderOf(child, iteration) };
  const { authMode } = area;
  await Promise.all([
    addChildIntent(runtime, turn, session, child),
    announceStart(runtime, entered, {
      prompt,
      ...(authMode && { authMode }),
      ...(authMode === 'under_test' && { tests_logged_out: true }),
    }),
  ]);
  return entered;
}

/** How long the user waited until somebody began to work on the app. */
function reportFirstSpawn(
  runtime: CoordinatorRuntime,
  { startedAt, lane }: CoordinatorTurn,
  label: string,
): void {
  const details = { label, lane, firstChildSpawnMs: Date.now() - startedAt };
  runtime.log('info', 'TurnLatencyEngine', 'first_child_spawn_boundary', details);
}

async function addChildIntent(
  runtime: CoordinatorRuntime,
  turn: CoordinatorTurn,
  session: ChatSession,
  { intent }: ChildState,
): Promise<void> {
  if (!turn.intent || !intent) return;
  turn.intent = { ...turn.intent, childIntents: [...turn.intent.childIntents, intent] };
  try {
    await runtime.baseDeps.chatRepo.updateSessionFields(session.id, { turnIntent: turn.intent });
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', "The turn's intent could not be stored", details);
  }
}

/** Works until its end, which is not entered into the turn yet. `agent` is missing when it could not even begin. */
export async function explore(
  runtime: CoordinatorRuntime,
  turn: CoordinatorTurn,
  order: ExplorerOrder,
  { child, sender }: EnteredChild,
  browser: ChildBrowser,
  timeLimitMs?: number,
): Promise<{ end: ChildEnd; agent?: ExplorerRuntime }> {
  const { sessionId, found } = browser;
  let agent: ExplorerRuntime | undefined;
  const listening: (() => void)[] = [];
  let end: ChildEnd;
  try {
    const prompt = await buildChildPrompt(runtime, order, browser);
    const { explorer, session } = newExplorer(runtime, order, sessionId, found);
    agent = explorer;
    listening.push(forwardEvents(runtime, explorer, sender), keepProgress(runtime, child, explorer));
    const began = Date.now();
    const work = () => explorer.sendMessage(session, prompt, [...runtime.chat.attachments]);
    const how = await runAgent(runtime, turn, explorer, work, timeLimitMs);
    end = explorerEnd(explorer, how, began);
    if (end.result) end.result = withEarlierSteps(order.resumes?.result, end.result);
  } catch (error) {
    const details = { childId: child.id, error: messageOf(error) };
    runtime.log('error', 'CoordinatorRuntime', 'Child agent failed', details);
    end = failedEnd(error);
  } finally {
    for (const stop of listening) stop();
  }
  // The model may try it once more.
  if (end.error !== undefined && order.key) turn.spawnKeys.delete(order.key);
  return { agent, end };
}

const PROGRESS_KEPT_MS = 30_000;

/**
 * An application that is killed says nothing of its agents' ends. What they have done until then is kept as if they had
 * been stopped: each issue at once, and the rest every now and then.
 */
function keepProgress(runtime: CoordinatorRuntime, child: ChildState, explorer: ExplorerRuntime): () => void {
  let keptAt = Date.now();
  return explorer.on('message:added', ({ message }) => {
    const endTime = Date.now();
    if (message.actionName !== 'report_issue' && endTime - keptAt < PROGRESS_KEPT_MS) return;
    keptAt = endTime;
    void keepChildResult(runtime, {
      ...child,
      ...explorerEnd(explorer, 'stopped', child.startTime),
      endTime,
    });
  });
}
