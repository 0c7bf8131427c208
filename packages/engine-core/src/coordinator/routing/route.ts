// Finds out what a message wants, and hands the turn to whoever does that.
import type { ChatMessage, ChatSession, TurnLane } from '@zorvanta/shared-types';
import type { ResumableWaitPause } from '../../contracts/coordinator.ts';
import { letModelPresent, postLoopDrain } from '../checkpoints/drain.ts';
import { childrenEnded } from '../children/background.ts';
import { stripPriorTurnActionDetailFromTrace } from '../conversation/earlierTurns.ts';
import { buildPriorTurnGroundingFromCheckpoint, describeCuration } from '../conversation/grounding.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { ensureCoordinatorTraceLoaded } from '../conversation/openConversation.ts';
import { latestScope } from '../conversation/pendingScope.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { classifyScopeApprovalReply } from '../fanOut/approval.ts';
import { hasScopeBrokenOff, isOfApprovedScope, testRemainingAreas } from '../fanOut/fanOut.ts';
import { describeIssueToRetest } from '../knowledge/issueTools.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { startAnswerTurn } from '../turns/answer.ts';
import { startBroadFirstTurn } from '../turns/broad.ts';
import { startDirectTaskTurn } from '../turns/direct.ts';
import { tryResumeWait } from '../waits/replies.ts';
import { isStopReply } from '../waits/stopReply.ts';
import { asksToGoOn } from './guardrails.ts';
import {
  goOn,
  hasPendingScope,
  type Incoming,
  letModelWork,
  startScope,
  tellModel,
  type UserRequest,
  type Work,
} from './modelWork.ts';
import { buildMenuSelectionTask, resolveMenuSelection } from './numberedMenu.ts';
import { findOpenQuestion } from './openQuestion.ts';
import { decideTurn, type TurnPreflightDecision } from './preflight.ts';

/** What is to be done, when the route takes the message. */
type Route = (message: Incoming) => Work | undefined | Promise<Work | undefined>;

/** The first that takes the message ends the search, so what waits for a reply comes before anything new. */
const ROUTES: readonly Route[] = [retest, openWait, numberedMenu, openQuestion, scopeApproval, classified];

export async function route(
  runtime: CoordinatorRuntime,
  turn: CoordinatorTurn,
  session: ChatSession,
  request: UserRequest,
): Promise<void> {
  const { text, attachments } = request;
  turn.goal = (asksToGoOn(text) && lastRequest(turn)) || text;
  turn.lane = 'coordinator';
  // Replies and repetitions are about one thing.
  turn.scope = 'specific';
  turn.attachments = attachments;

  const message = { ...request, runtime, turn, session };
  for (const take of ROUTES) {
    const work = await take(message);
    if (!work) continue;
    runtime.chat.turnIndex += 1;
    await work();
    await sumUpAfterAnswer(message);
    return postLoopDrain(runtime, session);
  }
  // Nobody takes a mere "stop": it has stopped the turn before, and wants no answer.
}

/** What "continue" is about: the journal keeps it, and the findings answer it. */
const lastRequest = ({ messages }: CoordinatorTurn): string | undefined =>
  messages.findLast(({ role, text = '' }) => role === 'user' && !asksToGoOn(text) && !isStopReply(text))
    ?.text;

// ---- Replies and repetitions, which need no model to be understood

/** The button at an issue asks whether it is still there. */
function retest(message: Incoming): Work | undefined {
  const { runtime, session, text } = message;
  if (!/^\[retest:\S+\]/.test(text)) return undefined;
  return async () => {
    const issue = await describeIssueToRetest(runtime, session, text);
    await letModelWork(message, describeCuration(runtime), issue);
  };
}

/** An agent's work stands still until the user replies. */
function openWait(message: Incoming): Work | undefined {
  const { runtime, session, text, isRepeated } = message;
  const { wait } = runtime.chat;
  // The obstacle that is gone may have stopped another agent.
  if (!wait || (isRepeated && text !== wait.task)) return undefined;
  return async () => {
    await tellModel(message);
    const outcome = await tryResumeWait(runtime, session, isRepeated ? '' : text);
    if (outcome === 'unhandled') await goOn(message);
    if (outcome === 'present') await presentAfterWait(message, wait);
  };
}

async function presentAfterWait(
  { runtime, session }: Incoming,
  { childId }: ResumableWaitPause,
): Promise<void> {
  if (isOfApprovedScope(runtime, childId)) await testRemainingAreas(runtime, session);
  await letModelPresent(runtime, session, 'Present findings after wait resume');
}

/** While an agent waits for the user others may still work, and the answer may come until they are done. */
async function sumUpAfterAnswer(message: Incoming): Promise<void> {
  const { turn } = message;
  while (turn.isPaused || turn.answeredWait) {
    await childrenEnded(turn);
    turn.signal.throwIfAborted();
    const { answeredWait } = turn;
    if (!answeredWait) return;
    turn.answeredWait = undefined;
    await presentAfterWait(message, answeredWait);
  }
}

const isOwnWord = ({ role, childAgent }: ChatMessage): boolean => role === 'model' && !childAgent;

/** "1 and 3" */
function numberedMenu(message: Incoming): Work | undefined {
  const { turn, text } = message;
  const offer = turn.messages.findLast(isOwnWord);
  const selection = resolveMenuSelection(offer?.text, text);
  if (!selection) return undefined;
  turn.goal = selection.selectedOptions.join('; ');
  return () => letModelWork(message, buildMenuSelectionTask(selection));
}

/** The lead agent itself has asked something, perhaps for a file: with the reply the same task goes on. */
function openQuestion(message: Incoming): Work | undefined {
  const { turn, text, isRepeated } = message;
  if (isRepeated || isStopReply(text) || !findOpenQuestion(turn.messages)) return undefined;
  return () => letModelWork(message);
}

/** A scope waits for its approval, or the test of one for a "continue". */
function scopeApproval(message: Incoming): Work | undefined {
  const { runtime, turn, session, text, isRepeated } = message;
  const isYes = classifyScopeApprovalReply(text) === 'approval';
  if (!hasPendingScope(runtime)) {
    const goesOn = asksToGoOn(text) || (isRepeated && hasScopeBrokenOff(runtime, session));
    return goesOn ? startScope(message, 'approved') : undefined;
  }
  if (!isYes && !asksToGoOn(text)) return undefined;
  // The card's own button says "approved"; a mere "yes" may be for what was asked since.
  const isForScope = /^\W*approve/i.test(text) || !hasOtherQuestion(turn.messages);
  return isForScope ? startScope(message, isYes ? text : 'approved') : undefined;
}

/** Since the scope was shown, the user has turned to something else, and the agent wants a reply to that. */
function hasOtherQuestion(messages: readonly ChatMessage[]): boolean {
  const later = messages.slice(latestScope(messages).index + 1);
  const isOther = ({ role, text = '' }: ChatMessage) =>
    role === 'user' &&
    !isStopReply(text) &&
    !asksToGoOn(text) &&
    classifyScopeApprovalReply(text) !== 'approval';
  return later.some(isOther) && /[?？]|\breply "/i.test(later.findLast(isOwnWord)?.text ?? '');
}

// ---- Everything else

const NO_INTERNALS =
  'Sorry, I can’t share internal details — but I’d love to help with something else. Want to test something on your app?';

async function classified(message: Incoming): Promise<Work | undefined> {
  const { runtime, session, text } = message;
  const isFresh = !hasResults(message);
  // What agrees in plain words was taken before.
  const scopeWork = startScope(message, 'approved');
  const decision = await decideTurn(message, { isFresh, awaitsGoAhead: scopeWork !== undefined });
  const work: Record<TurnLane, Work | undefined> = {
    control: undefined,
    refuse: async () => {
      await tellModel(message);
      await emitCoordinatorMessage(runtime, session, NO_INTERNALS);
    },
    answer: async () => {
      await tellModel(message);
      await startAnswerTurn(runtime, session, text, decision.answerMode ?? 'trace');
    },
    explorer_direct: async () => {
      await tellModel(message);
      await startDirectTaskTurn(runtime, session, text);
    },
    coordinator: async () => {
      if (decision.isGoAhead && scopeWork) return scopeWork();
      if (!isFresh || decision.scope !== 'broad') return followUp(message, decision);
      await tellModel(message);
      await startBroadFirstTurn(runtime, session, text);
    },
  };
  return work[decision.lane];
}

/** Something came of an earlier message, or the user has added to one before anybody could finish with it. */
const hasResults = ({ runtime: { chat }, turn }: Incoming): boolean =>
  chat.isInterrupted ||
  isAddition(turn) ||
  turn.messages.some(({ actionName = '' }) => RESULTS.has(actionName));
const RESULTS = new Set(['present_checkpoint', 'task_result', 'ask_user']);

/** To a message that nobody has answered yet. */
function isAddition({ messages }: CoordinatorTurn): boolean {
  const { role, text = '' } = messages.at(-1) ?? {};
  return role === 'user' && !isStopReply(text);
}

async function followUp(message: Incoming, decision: TurnPreflightDecision): Promise<void> {
  const { runtime, turn, session, smartActionEntryId } = message;
  const goesBack = decision.taskMode === 'continuation' || decision.concernsRecords === true;
  await ensureCoordinatorTraceLoaded(runtime, session);
  // Whoever goes back to earlier work needs it word for word, and everybody else would do it again.
  if (!goesBack) await stripPriorTurnActionDetailFromTrace(runtime, session);
  await letModelWork(
    message,
    describeCuration(runtime, goesBack ? 'continuation' : isAddition(turn) ? 'addition' : 'fresh'),
    smartActionEntryId === undefined ? buildPriorTurnGroundingFromCheckpoint(runtime) : undefined,
  );
}
