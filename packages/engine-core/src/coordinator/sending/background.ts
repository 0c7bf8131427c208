// Children that work side by side, and the wait for what they bring back.
import type { TraceEntry } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { closeBrowser } from '../chat/unfinishedWork.ts';
import { resultsEntry } from '../conversation/openConversation.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { endChild, failedEnd, recordEnd } from './child/childEnd.ts';
import { childResultMessage, NOT_STARTED } from './child/childResult.ts';
import { waitsForUser } from './childQuestion.ts';
import { enterExplorer, explore } from './explorerChild.ts';
import { haltAfter, tryToAsk } from './halts.ts';
import type { EnteredChild, ExplorerOrder, SpawnOutcome } from './order.ts';
import { accountInNewBrowser } from './sharedBrowser.ts';
import { countRunningBackground, nextChildChange, takeSlot } from './slots.ts';

/** An Explorer beside others has this long for its area. */
const CHILD_TIMEOUT_MS = 600_000;

/** Resolves when the child has begun, which may take until another one has ended. */
export async function startInBackground(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  order: ExplorerOrder,
): Promise<SpawnOutcome> {
  const entered = await enterExplorer(runtime, turn, order);
  return startAside(runtime, turn, entered, () => work(runtime, turn, order, entered));
}

async function work(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  order: ExplorerOrder,
  entered: EnteredChild,
): Promise<void> {
  const { child } = entered;
  const sessionId = `${runtime.sessionId}:${child.id}`;
  const browser = { sessionId, account: await accountInNewBrowser(runtime, order) };
  const { agent, end } = await explore(runtime, turn, order, entered, browser, CHILD_TIMEOUT_MS);
  const halt = agent && haltAfter(runtime, turn, order.session, agent, end.result);
  endChild(runtime, turn, child, end, ended => childResultMessage(ended, halt?.reason));
  // Before anybody hears of the end and goes on regardless.
  const asked = !halt && !turn.signal.aborted && waitsForUser(runtime, turn, order.session, child);
  if (runtime.chat.wait?.childId === child.id) child.browserId = sessionId;
  else closeBrowser(runtime, sessionId);
  await recordEnd(runtime, turn, entered);
  if (halt) await tryToAsk(runtime, turn, halt.ask);
  await asked;
}

/** For any child that stands in its turn as "pending". `work` sees it through to its end. */
export async function startAside(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  entered: EnteredChild,
  work: () => Promise<void>,
): Promise<SpawnOutcome> {
  const { child } = entered;
  if (await takeSlot(runtime, turn, child)) {
    const life = work().catch(error => {
      const details = { childId: child.id, error: messageOf(error) };
      runtime.log('error', 'CoordinatorRuntime', 'Background child broke off', details);
      // Whoever waits for it would wait for ever.
      if (child.status === 'running') endChild(runtime, turn, child, failedEnd(error), childResultMessage);
    });
    void turn.childWork.track(life);
    return { kind: 'started', child };
  }
  const result = { status: 'interrupted' as const, summary: NOT_STARTED, issues: [] };
  const end = { status: 'interrupted' as const, error: NOT_STARTED };
  endChild(runtime, turn, child, child.type === 'explorer' ? { ...end, result } : end, childResultMessage);
  await recordEnd(runtime, turn, entered, { isStarted: false });
  return { kind: 'ended', child, halted: false };
}

// ---- Waiting for them

/** Resolves with the next result, at once when one lies there unread, and when the turn is over. */
export async function waitForChildResult({ turn }: LeadAgent): Promise<void> {
  const isComing = () => turn.pendingChildResults.length === 0 && countRunningBackground(turn) > 0;
  while (isComing() && !turn.signal.aborted) await nextChildChange(turn);
}

/** Before the model speaks again: waits for all background children and puts their results into the conversation. */
export async function takeInChildResults({ turn }: LeadAgent, trace: TraceEntry[]): Promise<void> {
  while (countRunningBackground(turn) > 0 && !turn.signal.aborted) await nextChildChange(turn);
  if (turn.signal.aborted) return;
  for (const { message } of turn.pendingChildResults.splice(0)) {
    trace.push(resultsEntry([message]));
  }
}

/** Every child of the turn, the waiting ones too, has come to an end that is stored. Takes no time once the turn is over. */
export const childrenEnded = ({ childWork }: CoordinatorTurn): Promise<void> => childWork.allEnded();
