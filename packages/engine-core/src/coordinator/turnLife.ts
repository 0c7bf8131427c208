// A turn from its beginning to its end, which comes whatever happens in between.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { listTestAccounts } from '../accounts/testAccounts.ts';
import { pause } from '../ground/abort.ts';
import { emitSessionEnd, emitSessionStart } from '../runtime/sessionRecords.ts';
import { logLatency } from './chat/latency.ts';
import { restorePendingScope } from './chat/pendingScope.ts';
import { readChat } from './chat/readChat.ts';
import { takeUpUnfinishedWork } from './chat/unfinishedWork.ts';
import { closeConversation } from './conversation/openConversation.ts';
import type { LeadAgent } from './lead.ts';
import { childrenEnded } from './sending/background.ts';
import { childResultMessage } from './sending/child/childResult.ts';
import { CoordinatorTurn } from './turn.ts';
import { tellFailure } from './turnFailure.ts';

export interface TurnRequest {
  /** The user's message on its way into the chat. When it does not get there, its sender takes it back. */
  message?: Promise<ChatMessage>;
  /** True when the message got its answer while another turn was at work, and ends nothing. */
  isAnsweredAside?(message: ChatMessage): Promise<boolean>;
  /** True when the message needs no turn. */
  isAnswered?(session: ChatSession): Promise<boolean>;
  work(turn: CoordinatorTurn, session: ChatSession): Promise<void>;
}

/** From the last of its work, or from a stop. */
const MOST_ENDING_MS = 5000;

/** Resolves when the next turn may begin: with `false` when this one had no message after all. Never fails. */
export async function liveTurn(
  runtime: LeadAgent,
  session: ChatSession,
  request: TurnRequest,
): Promise<boolean> {
  const turn = new CoordinatorTurn();
  runtime.turn = turn;
  const settled = new AbortController();
  const isTooLate = new Promise<true>(resolve => {
    const end = () => resolve(true);
    const wait = () => pause(MOST_ENDING_MS, settled.signal).then(end, end);
    turn.signal.addEventListener('abort', wait, { once: true });
  });
  const hasMessage = await Promise.race([live(runtime, turn, session, request), isTooLate]);
  settled.abort();
  if (!turn.isOver) await leaveBehind(runtime, turn, session);
  return hasMessage;
}

async function live(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  given: ChatSession,
  request: TurnRequest,
): Promise<boolean> {
  const message = await request.message?.catch(() => null);
  if (message === null) {
    const isStopped = turn.signal.aborted;
    end(runtime, turn, given);
    return isStopped;
  }
  turn.messageAt = message?.timestamp;
  let session = given;
  let failure: { error: unknown } | undefined;
  try {
    session = await takeUpChat(runtime, turn, given);
    await workOn(runtime, turn, session, request);
  } catch (error) {
    // Whatever fails after a stop fails because of it.
    if (!turn.signal.aborted) failure = { error };
  }
  const hasFinished = !failure && !turn.signal.aborted && runtime.runState.getCurrentRunId() !== undefined;
  if (hasFinished) Object.assign(runtime.chat, { isInterrupted: false, isRequestOpen: false });
  turn.end();
  await childrenEnded(turn);
  if (turn.isOver) return true;
  if (failure) {
    if (!runtime.runState.getCurrentRunId()) runtime.beginRun();
    runtime.runState.markRunErrored();
    await tellFailure(runtime, session, failure.error);
  }
  await closeConversation(runtime, session, { hasFinished });
  end(runtime, turn, session);
  return true;
}

/** What the turn goes on with, and who works on it. */
async function takeUpChat(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  given: ChatSession,
): Promise<ChatSession> {
  // One of them tells what the latest message is about before anybody reads it.
  await selectModels(runtime);
  const session = await readChat(runtime, given);
  takeUpUnfinishedWork(runtime, turn, session);
  turn.earlierChildResults = [...turn.childStates.values(), ...turn.earlierRuns].map(child => ({
    childId: child.id,
    message: childResultMessage(child),
  }));
  restorePendingScope(runtime);
  return session;
}

async function workOn(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  session: ChatSession,
  request: TurnRequest,
): Promise<void> {
  const isAnswered = await request.isAnswered?.(session);
  if (isAnswered || turn.signal.aborted) return;
  runtime.beginRun();
  logLatency(runtime, 'turn_request_received');
  const announced = announceSession(runtime, session);
  try {
    await request.work(turn, await runtime.emailState.ensureTestingEmailPolicyAttached(session));
  } finally {
    await announced;
  }
}

/** The user may have chosen others since the last turn. */
async function selectModels({ baseDeps }: LeadAgent): Promise<void> {
  const models = await baseDeps.selectSessionModels?.();
  if (models) Object.assign(baseDeps, { coordinatorModel: undefined, llmProvider: undefined }, models);
}

/** For the diagnostics. Never fails. */
async function announceSession(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { baseDeps } = runtime;
  const { projectId } = session;
  const [memoryItems, credentials] = await Promise.all([
    baseDeps.memoryRepo.list(projectId),
    listTestAccounts(baseDeps, projectId),
  ]).catch(() => [[], []]);
  emitSessionStart(runtime, session, { memoryItems, credentials });
}

/** A turn whose work does not end, because somebody whom it waits for never answers. */
async function leaveBehind(runtime: LeadAgent, turn: CoordinatorTurn, session: ChatSession): Promise<void> {
  const pendingChildren = [...turn.childStates.values()].filter(({ endTime }) => endTime === undefined);
  runtime.log('warn', 'CoordinatorRuntime', 'stop_timeout: forcing end after 5s', {
    pendingChildren: pendingChildren.length,
  });
  // Its code fails where it stands, and has ended before anybody begins something new.
  runtime.patience.lose();
  await pause(0);
  runtime.patience.renew();
  end(runtime, turn, session);
}

function end(runtime: LeadAgent, turn: CoordinatorTurn, { projectId }: ChatSession): void {
  if (turn.isOver) return;
  turn.end();
  turn.isOver = true;
  if (!runtime.runState.getCurrentRunId()) return;
  const { sessionId, baseDeps } = runtime;
  runtime.endRun();
  emitSessionEnd(runtime);
  // Nobody waits for whoever collects the diagnostics.
  baseDeps.sink.flush().catch((error: unknown) => console.warn('[CoordinatorRuntime] Diagnostics:', error));
  if (projectId) runtime.emit('session:coverage-requested', { sessionId, projectId });
}
