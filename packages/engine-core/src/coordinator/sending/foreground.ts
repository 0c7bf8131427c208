// The turn waits for the child. All of them share one browser, one after the other: pages and sign-in carry over.
import { childBrowserOf } from '../../contracts/coordinator.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { endChild, recordEnd } from './child/childEnd.ts';
import { waitsForUser } from './childQuestion.ts';
import { enterExplorer, explore } from './explorerChild.ts';
import { haltAfter, tryToAsk } from './halts.ts';
import type { ExplorerOrder, SpawnOutcome } from './order.ts';
import { orderAfterFacts } from './resumeFromFacts.ts';
import { keepSignIn, prepareBrowser } from './sharedBrowser.ts';

export async function runInForeground(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  order: ExplorerOrder,
): Promise<Extract<SpawnOutcome, { kind: 'ended' }>> {
  // It may have waited for its turn in the browser.
  turn.signal.throwIfAborted();
  const entered = await enterExplorer(runtime, turn, order);
  const { child } = entered;
  child.browserId = order.resumes?.browserId;
  const sessionId = child.browserId ?? childBrowserOf(runtime.sessionId);
  const browser = await prepareBrowser(runtime, turn, order, sessionId);

  const { agent, end } = await explore(runtime, turn, order, entered, browser);
  const halt = agent && haltAfter(runtime, turn, order.session, agent, end.result);
  endChild(runtime, turn, child, end);
  await Promise.all([
    recordEnd(runtime, turn, entered),
    agent && !turn.signal.aborted && keepSignIn(runtime, order, sessionId, agent),
  ]);

  if (turn.signal.aborted) return { kind: 'ended', child, halted: false };
  if (halt && (await tryToAsk(runtime, turn, halt.ask))) {
    return { kind: 'ended', child, halted: true, haltReason: halt.reason };
  }
  const halted = await waitsForUser(runtime, turn, order.session, child);
  const next = halted ? undefined : orderAfterFacts(runtime, order, child);
  return next ? runInForeground(runtime, turn, next) : { kind: 'ended', child, halted };
}
