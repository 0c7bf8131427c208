// What a message wants.
import { keepWait } from '../chat/unfinishedWork.ts';
import { goAhead } from './goAhead.ts';
import { asksToGoOn, lastRequest } from './goOn.ts';
import { askModel, newTask } from './newTask.ts';
import { buildMenuSelectionTask, resolveMenuSelection } from './numberedMenu.ts';
import { layoutOfOffer } from './offeredTests.ts';
import { findOpenQuestion, isOwnWord } from './openQuestion.ts';
import { retest } from './retest.ts';
import { isStopReply } from './stopReply.ts';
import { readReply } from './waitReply.ts';
import type { Incoming, Wish } from './wish.ts';

type Listener = (message: Incoming) => Wish | undefined | Promise<Wish | undefined>;

/** The first that understands the message ends the search, so what waits for a reply comes before anything new. */
const LISTENERS: readonly Listener[] = [retest, waitReply, numberedMenu, ownQuestion, goAhead, newTask];

/** Nothing for a mere "stop": it has stopped the turn before, and wants no answer. */
export async function understand(message: Incoming): Promise<Wish | undefined> {
  const { turn, text, attachments } = message;
  turn.goal = (asksToGoOn(text) && lastRequest(turn)) || text;
  turn.layout = layoutOfOffer(turn.goal);
  turn.lane = 'coordinator';
  // Replies and repetitions are about one thing.
  turn.scope = 'specific';
  turn.attachments = attachments;
  for (const listen of LISTENERS) {
    const wish = await listen(message);
    if (wish) return wish;
  }
  return undefined;
}

// ---- Replies

async function waitReply({ runtime, turn, text, isRepeated }: Incoming): Promise<Wish | undefined> {
  const { wait } = runtime.chat;
  // The obstacle that is gone may have stopped another agent.
  if (!wait || (isRepeated && text !== wait.task)) return undefined;
  // It says no more than that the task can go on.
  const reply = isRepeated ? '' : text;
  const isKnown = turn.childStates.has(wait.childId);
  const meaning = isKnown ? await readReply(runtime, wait, reply) : 'other';
  if (meaning === 'other') await keepWait(runtime, undefined);
  // To a question the model has an answer, and the wait goes on.
  if (meaning === 'other' || meaning === 'question') return { kind: 'task', notes: [] };
  return { kind: 'wait_reply', wait, reply, meaning };
}

/** "1 and 3" */
function numberedMenu({ turn, text }: Incoming): Wish | undefined {
  const offer = turn.messages.findLast(isOwnWord);
  const selection = resolveMenuSelection(offer?.text, text);
  if (!selection) return undefined;
  turn.goal = selection.selectedOptions.join('; ');
  return { kind: 'task', notes: [buildMenuSelectionTask(selection)] };
}

/** The lead agent itself has asked something, perhaps for a file: with the reply the same task goes on. */
async function ownQuestion(message: Incoming): Promise<Wish | undefined> {
  const { turn, text, isRepeated, otherAddresses } = message;
  const isReply = !isRepeated && !isStopReply(text) && findOpenQuestion(turn.messages) !== undefined;
  if (!isReply) return undefined;
  // "Which environment?" is answered with an address, and so is "Which link shall I enter?"
  if (otherAddresses?.length) await askModel(message);
  return { kind: 'task', notes: [] };
}
