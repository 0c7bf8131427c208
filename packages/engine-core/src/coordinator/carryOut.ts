// A message on its way, step after step, and each step leaves a record to the next. `hearing` says what the message wants
// (a `Wish`), `scoping` what is to be tested for that (an `ApprovedScope`, or a single task), `sending` what each agent has
// brought (its `ChildState`), and `findings` makes the card of it.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ResumableWaitPause } from '../contracts/coordinator.ts';
import { prepareVerdict, startAnswerTurn, tellWhatIsKnown } from './answers/answer.ts';
import { NO_INTERNALS } from './answers/capability.ts';
import { cardsOf } from './chat/cards.ts';
import { noteRouting } from './chat/routing.ts';
import { isOfApprovedScope } from './chat/unfinishedWork.ts';
import type { UserRequest } from './chatState.ts';
import { recallOtherChats } from './conversation/grounding.ts';
import { runModelLoop } from './conversation/modelLoop.ts';
import { emitCoordinatorMessage } from './conversation/notices.ts';
import { addInstruction, awaitsReply } from './conversation/openConversation.ts';
import {
  concludeTurn,
  emitFindingsIfMissing,
  letModelPresent,
  postLoopDrain,
  tellIfNobodyTested,
} from './findings/afterLoop.ts';
import { emitFocusedFindings } from './findings/focusedFindings.ts';
import { noteTask } from './findings/journal.ts';
import { tellRetestResult } from './findings/retestResult.ts';
import { findForeignAccounts } from './hearing/foreignAccounts.ts';
import { tellGenericTargetSkipped } from './hearing/genericTarget.ts';
import { asksToGoOn } from './hearing/goOn.ts';
import { askAboutCircles } from './hearing/guardrails.ts';
import { seenAsOfOffer } from './hearing/offeredTests.ts';
import { issueToRetest } from './hearing/retest.ts';
import { isStopReply } from './hearing/stopReply.ts';
import { tellModel } from './hearing/tellModel.ts';
import { understand } from './hearing/understand.ts';
import type { Incoming, Wish, WishOf } from './hearing/wish.ts';
import type { LeadAgent } from './lead.ts';
import { giveUpWait, resumeWait } from './resuming/resumeWait.ts';
import { approveScope, selectFromScope } from './scoping/approvedScope.ts';
import { describeDirectTask } from './scoping/directTask.ts';
import { letModelScope } from './scoping/discoveredScope.ts';
import { NEEDS_CREDENTIALS } from './scoping/leftOut.ts';
import { decideSignIn } from './scoping/signIn.ts';
import {
  metOnlyWalls,
  sendToApprovedAreas,
  sendToOtherAreas,
  sendToRemainingAreas,
} from './sending/approvedPlans.ts';
import { childrenEnded } from './sending/background.ts';
import { mapBehindLogin, planFor } from './sending/behindLogin.ts';
import { hasTested } from './sending/child/testedAreas.ts';
import { askNextQuestion } from './sending/childQuestion.ts';
import { type DiscoveryRequest, lookAround } from './sending/discovery.ts';
import { tellRunCounts } from './sending/runCounts.ts';
import { spawn } from './sending/spawn.ts';
import { saveWantedPlans } from './tools/saveWantedPlans.ts';
import { seeToWhatIsAsked } from './tools/secondChance.ts';
import type { CoordinatorTurn } from './turn.ts';

/**
 * Runs one message from reading to closing. Everything before the `try` prepares, `carryOut` does
 * the work, and the steps after it close the turn. When `understand` returns nothing, the function
 * ends there: the turn index stays as it was and no closing step runs. An error from `carryOut` or
 * `sumUpAfterAnswer`, such as an abort, skips the closing steps too, so `isConcluded` is not set
 * here.
 */
export async function workOnMessage(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  session: ChatSession,
  request: UserRequest,
): Promise<void> {
  let described: DirectTask | undefined;
  const message: Incoming = { ...request, runtime, turn, session };
  // Has to be set before `understand` gets the message. `??=` keeps the first description, so a
  // second call starts no second one. Where the callback never ran or `describeAhead` declined,
  // `described` stays undefined and `startDirectTaskTurn` makes its own.
  message.whileRead = () => {
    described ??= describeAhead(message);
  };
  const wish = await understand(message);
  if (!wish) return;
  runtime.chat.turnIndex += 1;
  if (wish.kind !== 'answer') await findForeignAccounts(message);
  await tellModel(message, wish);
  await noteTask(runtime, session);
  try {
    await carryOut(message, wish, described);
    await sumUpAfterAnswer(message);
  } finally {
    // In a `finally`, so the counts are told even when the work throws or is stopped. The error
    // then goes on to the caller.
    await tellRunCounts(runtime);
  }
  await postLoopDrain(runtime, session);
  await tellWhatIsKnown(runtime, session);
  await saveWantedPlans(runtime, session);
  // Who writes on while the proposals are still being written wants something new.
  runtime.chat.isRequestOpen = false;
  // Set before `concludeTurn` is awaited, so code that looks at the turn meanwhile already finds
  // it concluded.
  turn.isConcluded = true;
  await concludeTurn(runtime, session);
}

type DirectTask = ReturnType<typeof describeDirectTask>;

/** Most chats begin with one thing to test. Its agent goes out sooner when that is described while it is being understood. */
function describeAhead(message: Incoming): DirectTask | undefined {
  const { runtime, turn, session, text, otherAddresses = [] } = message;
  // Any one of these is enough to hold back: messages already in the turn, further addresses
  // beside the first, or a text that reads as a stop. Returning undefined costs only the head
  // start.
  if (turn.messages.length > 0 || otherAddresses.length > 0 || isStopReply(text)) return undefined;
  const described = describeDirectTask(runtime, session, text);
  // Perhaps nobody will ask for it.
  described.catch(() => {});
  // This is the original promise, not the one that `catch` made. A failure therefore still reaches
  // `startDirectTaskTurn` when it awaits the description, while for any other wish it passes
  // without an unhandled rejection.
  return described;
}

/**
 * Picks one path by the kind of wish. Only `direct_task` uses `described`; for the other kinds a
 * description made ahead is dropped. A kind without a case would pass through silently, with
 * nothing done.
 */
async function carryOut(message: Incoming, wish: Wish, described: DirectTask | undefined): Promise<void> {
  const { runtime, session, text } = message;
  switch (wish.kind) {
    case 'answer':
      return startAnswerTurn(runtime, session, text, wish);
    case 'refuse':
      return emitCoordinatorMessage(runtime, session, NO_INTERNALS);
    case 'generic_target':
      return tellGenericTargetSkipped(runtime, session, wish.host);
    case 'circles':
      return askAboutCircles(runtime, session);
    case 'direct_task':
      return startDirectTaskTurn(message, described);
    case 'broad_task':
      return startBroadFirstTurn(message, wish.unknownUrl);
    case 'approved_scope':
      return testApprovedScope(message, wish.approval);
    case 'rest_of_scope':
      return testRestOfScope(message);
    case 'wait_reply':
      return takeReply(message, wish);
    case 'follow_up':
      // The order matters: `testBehindLogin` sends out agents, so the text is checked first. When
      // it returns false it has sent nobody to test, and the model takes the message as it would
      // any task.
      if (seenAsOfOffer(text) && (await testBehindLogin(message))) return;
      return letModelWork(message);
    case 'task':
      return letModelWork(message);
    case 'retest':
      await letModelWork(message);
      // Waits for `letModelWork` to finish, since the result can be told only after the new test
      // has run.
      return tellRetestResult(runtime, session, wish.issueId);
  }
}

/** It works with all its tools. The areas of a scope that it presents are tested at once. */
async function letModelWork(message: Incoming): Promise<void> {
  const { runtime, session, text } = message;
  await prepareVerdict(runtime, session);
  await runModelLoop(runtime, session, text);
  await seeToWhatIsAsked(runtime, session);
  // Does nothing unless the loop before it left a pending scope and `scopeRun` at 'due'. It comes
  // before the two steps below because they judge by what has been tested, and these agents count
  // as well.
  await executeCapturedScope(runtime, session, { hasUserScope: true });
  await showWhatIsDone(message);
  await tellIfNobodyTested(runtime, session);
}

/** The end came between the last agent's and the card. "Continue" has nothing left to test then. */
async function showWhatIsDone({ runtime, session, text }: Incoming): Promise<void> {
  const children = [...runtime.turn.childStates.values()];
  // `every` is true for an empty list, so `some(hasTested)` is what keeps a chat without agents
  // from counting as done. With two earlier agents, one of which has tested, it is true; a single
  // agent that is not `isEarlier` makes it false.
  const isAllDone = children.some(hasTested) && children.every(({ isEarlier }) => isEarlier);
  if (asksToGoOn(text) && isAllDone && !awaitsReply(runtime)) await emitFindingsIfMissing(runtime, session);
}

// ---- One thing

/** For one Explorer, in the user's own words and without the model's loop. */
async function startDirectTaskTurn(
  { runtime, turn, session, text }: Incoming,
  described: DirectTask | undefined,
): Promise<void> {
  const task = await (described ?? describeDirectTask(runtime, session, text));
  // `type` stands after the spread, so it is an explorer whatever the description holds.
  const outcome = await spawn(runtime, { session, args: { ...task, type: 'explorer' } });
  if (outcome.kind === 'refused') return emitCoordinatorMessage(runtime, session, outcome.reason);
  // Whoever stopped it knows, and a question to the user stands in the chat.
  if (turn.signal.aborted || turn.isPaused) return;
  await emitFocusedFindings(runtime, session, { title: task.label, text }, outcome.child);
}

// ---- The whole app

async function startBroadFirstTurn(message: Incoming, unknownUrl: string | undefined): Promise<void> {
  const { runtime, turn, session } = message;
  await noteRouting(runtime, session, { routingMode: 'mapper_then_coordinator' });
  if (unknownUrl) {
    const invalidUrlText = `The project URL \`${unknownUrl}\` doesn't look like a valid web address — I can't run discovery. Please update it in project settings (something like \`https://your-app.example.com\`) and send another message.`;
    // `turn.goal` goes along as the request. `discoverAndTest` later checks whether it is
    // undefined to tell if the user gave a scope.
    return discoverAndTest(runtime, session, { url: unknownUrl, request: turn.goal, invalidUrlText });
  }
  // The model asks for an address, or offers what is worth testing next.
  const earlier = await recallOtherChats(runtime, session);
  if (earlier) await addInstruction(runtime, session, '', [earlier]);
  await letModelWork(message);
}

/**
 * Looks around first, then behind the login, and lets the model make a scope of both. Without a
 * result from `lookAround` it ends quietly. Three open areas and two behind the login reach the
 * model as one list of five, the open ones first.
 */
export async function discoverAndTest(
  runtime: LeadAgent,
  session: ChatSession,
  request: DiscoveryRequest,
): Promise<void> {
  const found = await lookAround(runtime, session, request);
  if (!found) return;
  const { discoveredAreas: open = [] } = found;
  const behind = await mapBehindLogin(runtime, session, open);
  // Mapping may take a while. A stop during it ends the work here, before the model is asked for a
  // scope.
  runtime.turn.signal.throwIfAborted();
  await letModelScope(runtime, session, request, { ...found, discoveredAreas: [...open, ...behind] });
  await seeToWhatIsAsked(runtime, session);
  await executeCapturedScope(runtime, session, { hasUserScope: request.request !== undefined });
}

// ---- The areas of a scope

/** Of the one that the turn's own loop presented, the riskiest areas first. */
async function executeCapturedScope(
  runtime: LeadAgent,
  session: ChatSession,
  { hasUserScope }: { hasUserScope: boolean },
): Promise<void> {
  const { chat, turn } = runtime;
  if (turn.scopeRun !== 'due' || !chat.pendingScope) return;
  // Closed before the first `await`, so another call in the same turn returns at once, even when
  // this one is still running or has failed. A scope is thus not sent out twice.
  turn.scopeRun = 'closed';
  const { pendingScope } = chat;
  const { notice, ...scope } = await selectFromScope(runtime, session, pendingScope, hasUserScope);
  if (notice) await emitCoordinatorMessage(runtime, session, notice);
  // Plans with a `whyUntested` are already ruled out. Of five plans with two such reasons, three
  // are wanted; with five reasons nothing is sent, and the user has only the notice, if there was
  // one.
  const wanted = scope.plans.filter(({ whyUntested }) => !whyUntested);
  if (wanted.length === 0) return;
  const children = await sendToApprovedAreas(runtime, session, scope);
  // If the first agents met only walls, a second group goes to other areas. It is chosen with the
  // full `pendingScope`, since `scope` holds just the selection. Both groups are presented
  // together.
  if (await metOnlyWalls(turn, children)) {
    children.push(...(await sendToOtherAreas(runtime, session, scope, pendingScope)));
  }
  // A paused turn counts here even without children: a question is open then, and saying that no
  // area could be tested would be premature.
  if (children.length > 0 || turn.isPaused) {
    await letModelPresent(runtime, session, 'Present findings checkpoint for the high-priority auto-run');
    return;
  }
  // Takes the reason of the first wanted plan alone. If `untestedAreas` has no entry for that
  // area, the default keeps the word "undefined" out of the message.
  const [reason = ''] = wanted.map(({ plan }) => turn.untestedAreas.get(plan.area));
  await emitCoordinatorMessage(runtime, session, `I mapped your app but couldn't test any area. ${reason}`);
}

async function testApprovedScope(message: Incoming, approval: string): Promise<void> {
  const { runtime, turn, session } = message;
  const scope = await approveScope(runtime, session, approval);
  // Without a scope to approve, the message is handled like an ordinary task. A scope with a
  // notice ends in that notice, and no agent is sent.
  if (!scope) return letModelWork(message);
  if (scope.notice) return emitCoordinatorMessage(runtime, session, scope.notice);
  const { unmapped, plans } = scope;
  // Only a scope that carries `unmapped` areas needs the look behind the login. What is found
  // there is added after the approved plans, so two approved and one found make three.
  const behind = unmapped ? await mapBehindLogin(runtime, session, unmapped) : [];
  turn.signal.throwIfAborted();
  const added = behind.map(area => ({ plan: planFor(area) }));
  await sendToApprovedAreas(runtime, session, { ...scope, plans: [...plans, ...added] });
  await letModelPresent(runtime, session, 'Present findings from auto-fan-out');
}

/** The card has said that it takes an account to see more of the app, and the user has given one. */
async function testBehindLogin({ runtime, turn, session }: Incoming): Promise<boolean> {
  const card = cardsOf(turn.messages, 'findings').at(-1);
  if (!card?.data.verdict.not_tested.some(({ reason }) => reason === NEEDS_CREDENTIALS)) return false;
  // The areas on the latest scope card are passed as already known. Without such a card the list
  // is empty and the mapping starts from nothing.
  const known = cardsOf(turn.messages, 'scope').at(-1)?.data.areas ?? [];
  const behind = await mapBehindLogin(runtime, session, known);
  turn.signal.throwIfAborted();
  // The last point at which false may be returned. Beyond it agents are sent out, and false would
  // make `carryOut` start the model's loop on the same message as well.
  if (behind.length === 0) return false;
  const signIn = await decideSignIn(runtime, session, {});
  const plans = behind.map(area => ({ plan: planFor(area) }));
  await sendToApprovedAreas(runtime, session, { plans, signIn });
  await letModelPresent(runtime, session, 'Present findings of what lies behind the login');
  return true;
}

async function testRestOfScope(message: Incoming): Promise<void> {
  const { runtime, session } = message;
  await sendToRemainingAreas(runtime, session);
  await letModelPresent(runtime, session, 'Present findings of the approved scope');
  await showWhatIsDone(message);
}

// ---- A task that stood still until the user replied

async function takeReply(message: Incoming, { wait, reply, meaning }: WishOf<'wait_reply'>): Promise<void> {
  const { runtime, turn, session } = message;
  if (meaning === 'stop') {
    await giveUpWait(runtime, session, wait);
    // Giving up the wait does not discard what other agents have done: if at least one has tested,
    // the user still gets a card.
    if ([...turn.childStates.values()].some(hasTested)) await emitFindingsIfMissing(runtime, session);
    return;
  }
  // Put on the turn before the agent resumes, so it is there while the agent works. It is read
  // from the turn again after presenting, and stays without effect when the task was no retest.
  turn.retested = issueToRetest(wait.task);
  const outcome = await resumeWait(runtime, session, wait, { meaning, reply });
  if (outcome !== 'present') return;
  await presentAfterWait(message, wait);
  if (turn.retested) await tellRetestResult(runtime, session, turn.retested);
}

async function presentAfterWait(
  { runtime, session }: Incoming,
  { childId }: ResumableWaitPause,
): Promise<void> {
  // One question at a time: if another one was asked, presenting waits. Otherwise the remaining
  // areas go out first, if the child belongs to the approved scope, so that their results are
  // presented too.
  if (await askNextQuestion(runtime, session)) return;
  if (isOfApprovedScope(runtime, childId)) await sendToRemainingAreas(runtime, session);
  await letModelPresent(runtime, session, 'Present findings after wait resume');
}

/** While an agent waits for the user others may still work, and the answer may come until they are done. */
async function sumUpAfterAnswer(message: Incoming): Promise<void> {
  const { turn } = message;
  // Goes round as long as a question is open or an answer has come. Suppose an agent is paused and
  // the user replies while others work: once they have ended, the answer is presented and the
  // condition checked again. If all have ended and no answer came, it returns and the question
  // stays open.
  while (turn.isPaused || turn.answeredWait) {
    await childrenEnded(turn);
    turn.signal.throwIfAborted();
    const { answeredWait } = turn;
    if (!answeredWait) return;
    // Cleared before presenting, not after. An answer that arrives in the meantime would otherwise
    // be wiped, and without clearing at all the loop would present the same one forever.
    turn.answeredWait = undefined;
    await presentAfterWait(message, answeredWait);
  }
}
