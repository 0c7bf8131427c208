// What Explorers have in common, whether the turn waits for them or not.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import type { ExplorerRuntime } from '../../explorer/explorerRuntime.ts';
import { nextChildId } from '../chat/childNumbers.ts';
import { filesFor } from '../chat/earlierFiles.ts';
import { keepIntent } from '../chat/keepIntent.ts';
import { keepChildResult } from '../chat/unfinishedWork.ts';
import type { LeadAgent } from '../lead.ts';
import { distinctName } from '../project/areaNames.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { type ChildEnd, explorerEnd, failedEnd } from './child/childEnd.ts';
import { announceStart, forwardEvents, senderOf } from './child/childEvents.ts';
import { buildChildPrompt } from './child/childPrompt.ts';
import { type RunEnd, runAgent } from './child/childRun.ts';
import { newExplorer } from './child/childSession.ts';
import { showFindings } from './child/findingCards.ts';
import { withEarlierSteps } from './child/stitchPlan.ts';
import { hasTested } from './child/testedAreas.ts';
import type { ChildBrowser, EnteredChild, ExplorerOrder } from './order.ts';
import { describeOtherAgents } from './otherAgents.ts';
import { describeUserWords } from './userWords.ts';

/** The child is part of the turn and stands in the chat, but does not work yet. */
export async function enterExplorer(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  order: ExplorerOrder,
): Promise<EnteredChild> {
  const { session, prompt, intent: area, background, iteration } = order;
  const id = await nextChildId(runtime);
  // Only where an earlier agent has failed another one tries the same again. All others work on something else.
  const others = [...turn.childStates.values()].filter(
    child => child !== order.resumes && (child.endTime === undefined || hasTested(child)),
  );
  const label = distinctName(order.label, others);
  const child: ChildState = {
    id,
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
function reportFirstSpawn(runtime: LeadAgent, { startedAt, lane }: CoordinatorTurn, label: string): void {
  const details = { label, lane, firstChildSpawnMs: Date.now() - startedAt };
  runtime.log('info', 'TurnLatencyEngine', 'first_child_spawn_boundary', details);
}

async function addChildIntent(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  session: ChatSession,
  { intent }: ChildState,
): Promise<void> {
  if (!turn.intent || !intent) return;
  const childIntents = [...turn.intent.childIntents, intent];
  await keepIntent(runtime, turn, session, { ...turn.intent, childIntents });
}

/** Works until its end, which is not entered into the turn yet. `agent` is missing when it could not even begin. */
export async function explore(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  order: ExplorerOrder,
  entered: EnteredChild,
  browser: ChildBrowser,
  timeLimitMs?: number,
): Promise<{ end: ChildEnd; agent?: ExplorerRuntime }> {
  const { child, sender } = entered;
  let agent: ExplorerRuntime | undefined;
  const listening: (() => void)[] = [];
  let end: ChildEnd;
  try {
    const task = await buildChildPrompt(runtime, order, browser);
    const others = order.intent.isDiscovery ? '' : await describeOtherAgents(runtime, turn, child);
    const prompt = [task, describeUserWords(turn, order.prompt), others].filter(Boolean).join('\n\n');
    const { explorer, session } = newExplorer(runtime, order, browser, task);
    agent = explorer;
    listening.push(
      forwardEvents(runtime, explorer, sender),
      showFindings(runtime, entered, explorer),
      keepProgress(runtime, order, child, explorer),
    );
    const began = Date.now();
    const work = () =>
      explorer.sendMessage(session, prompt, filesFor(runtime, `${order.prompt}\n${turn.goal}`));
    const how = await runAgent(runtime, turn, explorer, work, timeLimitMs);
    end = endOf(order, explorer, how, began);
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

/** With the work of the agent that it took over from. */
function endOf({ resumes }: ExplorerOrder, explorer: ExplorerRuntime, how: RunEnd, began: number): ChildEnd {
  const end = explorerEnd(explorer, how, began);
  return { ...end, ...(end.result && { result: withEarlierSteps(resumes?.result, end.result) }) };
}

const PROGRESS_KEPT_MS = 30_000;

/**
 * An application that is killed says nothing of its agents' ends. What they have done until then is kept as if they had
 * been stopped: each issue at once, and the rest every now and then.
 */
function keepProgress(
  runtime: LeadAgent,
  order: ExplorerOrder,
  child: ChildState,
  explorer: ExplorerRuntime,
): () => void {
  let keptAt = Date.now();
  return explorer.on('message:added', ({ message }) => {
    const endTime = Date.now();
    if (message.actionName !== 'report_issue' && endTime - keptAt < PROGRESS_KEPT_MS) return;
    keptAt = endTime;
    const end = endOf(order, explorer, 'stopped', child.startTime);
    void keepChildResult(runtime, { ...child, ...end, endTime });
  });
}
