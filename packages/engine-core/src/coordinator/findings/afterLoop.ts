// After the loop: waits for late children, sees to it that findings are shown, and writes the journal.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { isFunctionCallPart } from '../../trace/parts.ts';
import { tellGone } from '../chat/issuesInWords.ts';
import { runModelLoop } from '../conversation/modelLoop.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { addInstruction, awaitsReply } from '../conversation/openConversation.ts';
import { requestTested } from '../hearing/askedFor.ts';
import { extractNumberedMenu } from '../hearing/numberedMenu.ts';
import type { LeadAgent } from '../lead.ts';
import { childrenEnded } from '../sending/background.ts';
import { showBarrier } from '../sending/barrier.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { testersOf } from './areas.ts';
import { showFindingsUnasked } from './card.ts';
import { writeJournalEntry } from './journal.ts';
import { lookAgain } from './resolving.ts';
import { completeCard } from './suggestions.ts';

/** The model may send out further agents instead of presenting what the others found. */
const MOST_PASSES = 6;

/** At the end of every turn that worked: whatever was found stands in the chat then. */
export async function postLoopDrain(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { turn } = runtime;
  await childrenEnded(turn);
  for (let pass = 0; turn.pendingChildResults.length > 0 && pass < MOST_PASSES; pass += 1) {
    if (!areFindingsDue(runtime, session) || !(await askForFindings(runtime, session))) break;
    await childrenEnded(turn);
  }
  turn.signal.throwIfAborted();
  // Later turns know of them all the same.
  const late = turn.pendingChildResults.splice(0).map(({ message }) => message);
  if (late.length > 0) await addInstruction(runtime, session, '', late);
  if (areFindingsDue(runtime, session)) await emitFindingsIfMissing(runtime, session);
  // Runs of saved plans have no card that could say so.
  const gone = turn.findingsPresented ? [] : (await lookAgain(runtime, session)).gone;
  if (gone.length > 0) await emitCoordinatorMessage(runtime, session, tellGone(gone));
}

/** Last of all, since nobody waits for it. */
export async function concludeTurn(runtime: LeadAgent, session: ChatSession): Promise<void> {
  await completeCard(runtime, session);
  await writeJournalEntry(runtime, session);
}

async function askForFindings(runtime: LeadAgent, session: ChatSession): Promise<boolean> {
  runtime.turn.scopeRun = 'closed';
  const text = 'All background agents have completed. Present the findings checkpoint now.';
  await addInstruction(runtime, session, text);
  return letModelPresent(runtime, session, 'Present findings checkpoint', 'drain');
}

/** Lets the model sum up what was found. False when it does not answer: then the drain puts the card together. */
export async function letModelPresent(
  runtime: LeadAgent,
  session: ChatSession,
  taskDescription: string,
  work: 'presentFindings' | 'drain' = 'presentFindings',
): Promise<boolean> {
  try {
    await runModelLoop(runtime, session, taskDescription, work);
    return true;
  } catch (error) {
    runtime.turn.signal.throwIfAborted();
    runtime.log('error', 'CoordinatorRuntime', 'Findings loop failed', { error: messageOf(error) });
    return false;
  }
}

/** Agents have tested, and the user has not seen what came of it. */
function areFindingsDue(runtime: LeadAgent, { pauseState }: ChatSession): boolean {
  const { turn } = runtime;
  // An agent that waits for the user goes on after the reply.
  if (turn.findingsPresented || awaitsReply(runtime) || isAnsweredInWords(turn)) return false;
  // So does a test whose app is down, after "one moment" as well.
  return testersOf(turn).some(child => isNews(child) && !(child.isEarlier && pauseState));
}

/** A question is, and so is whether an issue is still there. */
const isAnsweredInWords = ({ lane, retested }: CoordinatorTurn): boolean =>
  lane === 'answer' || lane === 'refuse' || retested !== undefined;

/** Runs of saved plans are summed up in words. */
const isNews = ({ type, intent, isEarlier, result }: ChildState): boolean =>
  type === 'explorer' && !intent?.area.isDiscovery && (!isEarlier || !!result?.issues.length);

/** The model presented nothing although children came back: builds the card from all of them. */
export async function emitFindingsIfMissing(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { turn } = runtime;
  const { findingsPresented, childStates, untestedAreas } = turn;
  if (findingsPresented || childStates.size + untestedAreas.size === 0) return;
  if (await showBarrier(runtime, session)) return;
  const [only, ...others] = testersOf(turn);
  const title = (others.length === 0 && only?.label) || 'Findings';
  const claims = { areas: [], verdict: {}, suggestions: [] };
  await showFindingsUnasked(
    runtime,
    session,
    { title, claims },
    { request: requestTested(runtime) || title },
  );
}

/**
 * "Yes, it is fixed" reads like the result of a test, also when the model has sent out nobody. What it looked up or saved
 * is work of another kind, and a menu only asks.
 */
export async function tellIfNobodyTested(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { turn, conversationTrace } = runtime;
  const { text = '', actionName } = turn.lastWord ?? {};
  // A re-test says so by itself.
  if (turn.retested || !(turn.asksForTest || turn.asksForRuns) || turn.childStates.size > 0) return;
  if (!text || actionName || awaitsReply(runtime) || extractNumberedMenu(text)) return;
  const request = conversationTrace.findLastIndex(({ _userTurnAt }) => _userTurnAt !== undefined);
  const calls = conversationTrace.slice(request).flatMap(({ parts }) => parts.filter(isFunctionCallPart));
  // To look plans up runs none of them.
  if (!turn.asksForRuns && calls.some(({ functionCall }) => !ABOUT_TESTS.has(functionCall.name))) return;
  await emitCoordinatorMessage(runtime, session, 'No agent has tested anything for this answer.');
}
const ABOUT_TESTS: ReadonlySet<string> = new Set(['spawn_agent', 'present_checkpoint', 'resolve_issue']);
