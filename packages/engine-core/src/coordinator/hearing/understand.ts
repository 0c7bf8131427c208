// What a message wants.

import { askedJustNow, lastWordsIn } from '../chat/said.ts';
import { giveServerSignIn } from '../chat/serverSignIn.ts';
import { keepWait } from '../chat/unfinishedWork.ts';
import { ask, askedBefore, askedInVain, isStillToDo, setGoal } from './askedFor.ts';
import { acceptCertificate, refusedHost } from './certificate.ts';
import type { Classification } from './classifier.ts';
import { goAhead } from './goAhead.ts';
import { asksToGoOn } from './goOn.ts';
import { askModel, newTask, notesFor, takeUpRequest } from './newTask.ts';
import { buildMenuSelectionTask, extractNumberedMenu, resolveMenuSelection } from './numberedMenu.ts';
import { layoutOfOffer } from './offeredTests.ts';
import { findOpenQuestion } from './openQuestion.ts';
import { issueToRetest, retest } from './retest.ts';
import { isStopReply } from './stopReply.ts';
import { taskBehind } from './takeUpMessage.ts';
import { keepConfig, readAddresses } from './targetAddress.ts';
import { readReply } from './waitReply.ts';
import type { Incoming, Wish } from './wish.ts';

type Listener = (message: Incoming) => Wish | undefined | Promise<Wish | undefined>;

/** The first that understands the message ends the search, so what waits for a reply comes before anything new. */
const LISTENERS: readonly Listener[] = [
  retest,
  haltReply,
  waitReply,
  numberedMenu,
  ownQuestion,
  goAhead,
  newTask,
];

/** Nothing for a mere "stop": it has stopped the turn before, and wants no answer. */
export async function understand(message: Incoming): Promise<Wish | undefined> {
  const { runtime, turn, text, attachments, otherAddresses = [] } = message;
  setGoal(message, asksToGoOn(text) ? askedBefore(runtime) : []);
  turn.layout = layoutOfOffer(turn.asked.at(-1)!.text);
  turn.lane = 'coordinator';
  // Replies and repetitions are about one thing.
  turn.scope = 'specific';
  turn.attachments = attachments;
  // Until somebody has understood the message, or the reply to "Where?".
  turn.isPlaceUnclear = otherAddresses.length > 0 || turn.wasPlaceOpen;
  for (const listen of LISTENERS) {
    const wish = await listen(message);
    if (!wish) continue;
    // A page that is still open goes on with the scripts from before the fix.
    if (turn.isAfterFix || turn.retested) runtime.chat.sharedBrowserApp = undefined;
    if (!turn.isPlaceUnclear) await giveServerSignIn(runtime, message.session);
    return wish;
  }
  return undefined;
}

// ---- Replies

/** Where it only lifts what stood in the way, the task is taken up as if nothing had. */
async function haltReply(message: Incoming): Promise<Wish | undefined> {
  const { runtime, turn, session, halted } = message;
  const goesOn = asksToGoOn(message.text);
  const isReply = goesOn || (!isStopReply(message.text) && findOpenQuestion(turn.messages) !== undefined);
  if (!halted || message.isRepeated || !isReply) return undefined;
  const { initialUrl: former } = session.config;
  if (goesOn) await acceptCertificate(runtime, session, refusedHost(halted));
  const read = goesOn ? CONTINUED : await askModel(message, true);
  const { initialUrl } = session.config;
  const moved = initialUrl === former ? undefined : initialUrl;
  const text = read.isGoAhead && !turn.isPlaceUnclear && taskBehind(halted, moved);
  // Whoever carries it out reads the task in the message, too.
  if (text) return understand(Object.assign(message, { text, isRepeated: true, otherAddresses: [] }));
  if (read.intent !== 'qa_task') {
    // Whoever asks what that means may still say "continue".
    session.pauseState = halted;
    await keepConfig(runtime, session);
  }
  return sameTask(message, read);
}
const CONTINUED: Classification = { intent: 'qa_task', isGoAhead: true };
/** No model answers that from the conversation alone, whatever else is open. */
const VERDICT: Wish = { kind: 'answer', mode: 'trace', asksForVerdict: true };

async function waitReply(message: Incoming): Promise<Wish | undefined> {
  const { runtime, turn, session, text, isRepeated } = message;
  const { wait } = runtime.chat;
  // The obstacle that is gone may have stopped another agent.
  if (!wait || (isRepeated && text !== wait.task)) return undefined;
  // It says no more than that the task can go on.
  const reply = isRepeated ? '' : text;
  const isKnown = turn.childStates.has(wait.childId);
  const read = isKnown ? await readReply(message, wait, reply) : 'other';
  // An app on a phone has no address.
  const meaning = read === 'elsewhere' && session.config.platform === 'mobile' ? 'answer' : read;
  if (meaning === 'verdict') return VERDICT;
  if (meaning === 'other' || meaning === 'elsewhere') {
    await keepWait(runtime, undefined);
    return meaning === 'other' ? newTask(message) : sameTask(message, await askModel(message));
  }
  // A re-test is no part of the other work.
  if (meaning === 'stop' || issueToRetest(wait.task)) setGoal(message, askedBefore(runtime));
  else await ask(message, askedBefore(runtime));
  // To a question the model has an answer, and the wait goes on.
  if (meaning === 'question') return { kind: 'task', notes: [] };
  return { kind: 'wait_reply', wait, reply, meaning };
}

/** "1 and 3" */
async function numberedMenu(message: Incoming): Promise<Wish | undefined> {
  const { runtime, turn, session, text } = message;
  const offer = lastWordsIn(turn.messages).findLast(message => extractNumberedMenu(message.text));
  const selection = resolveMenuSelection(offer?.text, text);
  if (!selection) return undefined;
  const picked = { ...message, text: selection.selectedOptions.join('; '), repliesTo: offer?.text };
  // "1. Staging, 2. The live shop"
  if (turn.wasPlaceOpen) {
    await askModel({ ...picked, otherAddresses: readAddresses(runtime, session, picked.text).others });
  }
  if (findOpenQuestion(turn.messages)) {
    // "Which payment?" is about the task that it was asked for, and leaves the rest of that as it is.
    if (askedInVain(runtime)) turn.asksForTest = 'further';
    await ask(picked, askedBefore(runtime));
    return { kind: 'task', notes: [`[Of what you have asked, the user picks: ${picked.text}]`] };
  }
  await ask(picked, isStillToDo(runtime) ? askedBefore(runtime) : []);
  turn.asksForTest = 'anew';
  return { kind: 'task', notes: [buildMenuSelectionTask(selection)] };
}

/** The lead agent itself has asked something, perhaps for a file: with the reply the same task goes on. */
async function ownQuestion(message: Incoming): Promise<Wish | undefined> {
  const { runtime, turn, text, isRepeated } = message;
  const isStop = isStopReply(text, askedJustNow(turn.messages));
  if (isRepeated || isStop || !findOpenQuestion(turn.messages)) return undefined;
  turn.asksForChange = runtime.chat.isChangeOpen;
  const read = await askModel(message);
  // "Shall I go on, or stop?"
  return read.intent === 'control' && isStopReply(text) ? undefined : sameTask(message, read);
}

/** Perhaps elsewhere than before, and with new wishes: "The cart, on the phone, and save it as a plan". */
async function sameTask(message: Incoming, read: Classification): Promise<Wish> {
  const { runtime, turn, halted } = message;
  if (read.intent === 'conversation' && read.asksForVerdict) return VERDICT;
  // A bare "SAVE10" may pass for a remark. Whoever asks what has stopped the agents gets an answer first.
  const isReply = read.intent === 'qa_task' || (read.intent === 'conversation' && !halted);
  if (isReply && askedInVain(runtime)) turn.asksForTest = 'further';
  await takeUpRequest(message, read, askedBefore(runtime));
  return { kind: 'task', notes: notesFor(message, read) };
}
