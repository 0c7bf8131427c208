// Every kind of end leads here: nothing that a child found gets lost, and nobody waits for it any longer.

import type { ChildState, ChildStatus } from '../../../contracts/coordinator.ts';
import type { DraftTestCase, ExplorerResult } from '../../../contracts/explorer.ts';
import { messageOf } from '../../../errors/errorText.ts';
import type { ExplorerRuntime } from '../../../explorer/explorerRuntime.ts';
import { buildInterruptedDraftTestCase } from '../../../explorer/interruptedDraft.ts';
import { unlessAborted, within } from '../../../ground/abort.ts';
import { keepChildResult } from '../../chat/unfinishedWork.ts';
import type { LeadAgent } from '../../lead.ts';
import { SMOKE_PREFIX } from '../../project/areaNames.ts';
import type { CoordinatorTurn } from '../../turn.ts';
import type { EnteredChild } from '../order.ts';
import { announceEnd } from './childEvents.ts';
import type { RunEnd } from './childRun.ts';
import { putFindingsAway } from './findingCards.ts';
import { lostApp } from './lostApp.ts';
import { revealedFactsFromExplorerResult } from './revealedFacts.ts';

/** `error` is there when the child did not come to an end of its own, in words for the user. */
export type ChildEnd = Pick<ChildState, 'status' | 'result' | 'run' | 'error'>;

// ---- How an Explorer ended

export function explorerEnd(agent: ExplorerRuntime, how: RunEnd, startTime: number): ChildEnd {
  const result = agent.getResult();
  if (how === 'timed_out') {
    const error = `Timed out after ${Math.round((Date.now() - startTime) / 1000)}s`;
    return { status: 'timed_out', error, result: unfinished(agent, result, { summary: error }) };
  }
  if (how === 'stopped' && result.status === 'error') {
    const summary = 'Stopped before the work was done';
    return {
      status: 'interrupted',
      error: summary,
      result: unfinished(agent, result, { summary, status: 'interrupted' }),
    };
  }
  const loss = result.status === 'completed' && lostApp(agent);
  if (loss) {
    const error = `The app could not be reached any more: ${loss.raw}`;
    return { status: 'failed', error, result: { ...result, status: 'error', summary: error } };
  }
  const status = childTerminalStatusFromExplorerResult(result);
  if (result.userPause) return { status, result: unfinished(agent, result) };
  if (status === 'completed' || status === 'blocked') return { status, result };
  return { status, error: result.summary, result: unfinished(agent, result) };
}

function childTerminalStatusFromExplorerResult({ status }: Pick<ExplorerResult, 'status'>): ChildStatus {
  return status === 'error' ? 'failed' : status;
}

/** An agent that had to leave off has reported no plan, but what it did can be saved all the same. */
function unfinished(
  agent: ExplorerRuntime,
  result: ExplorerResult,
  more: Partial<ExplorerResult> = {},
): ExplorerResult {
  const draftTestCase =
    result.draftTestCase ??
    (agent.baseDeps.isDiscoveryRun ? undefined : buildInterruptedDraftTestCase(agent));
  return { ...result, ...(result.status === 'error' && more), ...(draftTestCase && { draftTestCase }) };
}

export const failedEnd = (thrown: unknown): ChildEnd => {
  const error = messageOf(thrown);
  return { status: 'failed', error, result: { status: 'error', summary: error, issues: [] } };
};

// ---- What becomes of it

/**
 * At once, without waiting for anything: whoever waits for the child goes on with what it brought, whatever the store does.
 * `messageFor` is what the model reads of a child in the background.
 */
export function endChild(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  child: ChildState,
  end: ChildEnd,
  messageFor?: (ended: ChildState) => string,
): void {
  Object.assign(child, end, { endTime: Date.now() });
  try {
    if (child.result) takeOver(runtime, child, child.result);
  } finally {
    if (messageFor) turn.pendingChildResults.push({ childId: child.id, message: messageFor(child) });
    turn.childWork.announceChange();
  }
}

/** A chat may go on for weeks, and what an app was like then counts little. */
const MOST_FACTS = 200;

function takeOver(runtime: LeadAgent, child: ChildState, result: ExplorerResult): void {
  const { chat } = runtime;
  const { draftTestCase } = result;
  const revealedFacts = revealedFactsFromExplorerResult(result);
  const { scope } = child.intent?.area ?? {};
  const origin = scope && { childLabel: child.label, scope };
  if (origin) chat.revealedFacts.push(...(revealedFacts ?? []).map(fact => ({ ...fact, ...origin })));
  chat.revealedFacts.splice(0, chat.revealedFacts.length - MOST_FACTS);
  for (const url of result.visitedUrls ?? []) chat.observedUrls.add(url);
  child.result = {
    ...result,
    ...(draftTestCase && { draftTestCase: titledDraft(child, draftTestCase) }),
    ...(revealedFacts && { revealedFacts }),
  };
  if (result.status === 'blocked' && result.blockKind === 'loop') countLoopBlock(runtime, child.id, result);
}

/** That of a discovery only tells that the pages open, and is named so. Agents that know the rule have done it. */
function titledDraft({ label, intent }: ChildState, draft: DraftTestCase): DraftTestCase {
  if (!intent?.area.isDiscovery) return draft;
  const title = draft.title || label;
  return { ...draft, title: title.startsWith(SMOKE_PREFIX) ? title : SMOKE_PREFIX + title };
}

/** Children that go in circles count towards the chat's own limit. */
function countLoopBlock(runtime: LeadAgent, childId: string, { summary }: ExplorerResult): void {
  runtime.chat.structuralLoopBlocks += 1;
  runtime.log('warn', 'CoordinatorRuntime', 'child session loop-block recorded', {
    childId,
    count: runtime.chat.structuralLoopBlocks,
    summary: summary.slice(0, 120),
  });
}

const STORE_PATIENCE_MS = 800;

/** Tells the chat of the end and keeps the result for later turns. Never throws. */
export async function recordEnd(
  runtime: LeadAgent,
  { signal }: CoordinatorTurn,
  entered: EnteredChild,
  options?: { isStarted?: boolean },
): Promise<void> {
  const { child } = entered;
  const stands = (issueId: string) => !child.result || child.result.issues.some(({ id }) => id === issueId);
  const stored = Promise.all([
    putFindingsAway(runtime, child, issueId => !stands(issueId)),
    keepChildResult(runtime, child),
    announceEnd(runtime, entered, options),
  ]);
  await unlessAborted(signal, () => stored).then(undefined, () => within(STORE_PATIENCE_MS, stored));
}
