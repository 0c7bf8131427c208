// A new chat may go on with what another one has begun: "same as yesterday" says neither what to test nor what was
// forbidden then.
import type { ChatSession, JournalEntry, SessionConfig } from '@zorvanta/shared-types';
import type { TestedPlace } from '../../contracts/coordinator.ts';
import { quoteForModel } from '../../llm/askForAnswer.ts';
import { buildPersistedRecallContext, dateLabel } from '../../memory/recallContext.ts';
import { ends } from '../../reading/words.ts';
import { tell } from '../chat/said.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import { keepEarlierTexts, readUnfinishedWork } from '../chat/unfinishedWork.ts';
import { askAside } from '../conversation/askAside.ts';
import { entryBehindAction, tasksOfOtherChats } from '../conversation/grounding.ts';
import type { LeadAgent } from '../lead.ts';
import { ask } from './askedFor.ts';
import type { PlaceMeant } from './placesMeant.ts';
import { areOfOneProduct, changeTarget, isSameSite } from './targetAddress.ts';
import type { Incoming } from './wish.ts';

/** What the model has to know of it. */
export async function taskOfOtherChat(message: Incoming, { testsAt }: PlaceMeant): Promise<string[]> {
  const { runtime, session, otherAddresses = [] } = message;
  const meant = await tasksMeant(message, await tasksOfOtherChats(runtime, session, MOST_TASKS));
  const [latest] = meant;
  if (!latest) return [NO_EARLIER_TASK];
  const before = meant.toReversed().map(({ goal, timestamp }) => ({ text: goal, at: timestamp }));
  await ask(message, before);
  await takeOverFrom(runtime, meant);
  // The link of a ticket says nothing of where.
  const isPlaceNamed = otherAddresses.some(url => isSameSite(url, testsAt));
  if (!isPlaceNamed) await goWhereItWas(runtime, session, latest);
  const files = runtime.chat.attachments.map(({ originalName }) => originalName).join(', ');
  const theirs = files && `[Your agents have these files, which may belong to it: ${files}]`;
  return [buildPersistedRecallContext(meant, null) ?? '', AS_EARLIER, theirs];
}

/** A busy morning has more of them than the one that is to be like yesterday leaves room for. */
const MOST_TASKS = 60;
/** What a chat has come to in the end stands behind all that it began with. */
const MOST_CHARS_AT_END = 150;

/** "What we tested last week" is not always the latest, and "the checkout again" may mean none. Without an answer it is the latest. */
async function tasksMeant(
  { runtime, text }: Incoming,
  tasks: readonly JournalEntry[],
): Promise<readonly JournalEntry[]> {
  if (tasks.length === 0) return [];
  const list = tasks.map(
    (task, place) =>
      `${place + 1}. (${dateLabel(task)}) ${quoteForModel(ends(task.goal, MOST_CHARS_AT_END))}`,
  );
  const prompt = `${WHICH}\n\nToday: ${dateLabel({ timestamp: Date.now() })}\n${list.join('\n')}\n\nMessage: ${quoteForModel(text)}`;
  const answer = await askAside(runtime, 'Finding the earlier task', { prompt, timeoutMs: 20_000 });
  // Some repeat the date.
  const numbers = answer
    .replace(/\d+(?:[./-]\d+)+/g, '')
    .match(/\d+/g)
    ?.map(Number);
  return numbers ? tasks.filter((_, place) => numbers.includes(place + 1)) : tasks.slice(0, 1);
}

const WHICH =
  'A user begins a new chat about an app that was tested before. Which of these earlier tasks does the message mean? The latest stands first, and is meant if nothing tells otherwise. Answer with its number alone, with several numbers if it means several tasks, or with 0 if it means another one.';
const NO_EARLIER_TASK =
  '[It is not known which earlier test is meant. If the message does not say by itself what to test, ask the user with ask_user, and send out nobody before.]';
const AS_EARLIER =
  '[The message means this earlier goal. Send your agents with it word for word, with all that it forbids, and with what the message changes.]';

/** A new chat proposes to look again at what another one has found. It names no place, and nothing that was forbidden there. */
export async function goWhereProposed({ runtime, session, smartActionEntryId }: Incoming): Promise<void> {
  if (runtime.chat.unfinished?.asked?.length) return;
  const entry = await entryBehindAction(runtime, session, smartActionEntryId);
  if (!entry) return;
  await takeOverFrom(runtime, [entry]);
  await goWhereItWas(runtime, session, entry);
}

const MOST_EARLIER_TURNS = 50;

/**
 * "It is the live shop: never order anything" may have been said long before the task that is meant, and in yet another chat
 * that this one went on with. "Go through the list" needs its file.
 */
async function takeOverFrom(runtime: LeadAgent, tasks: readonly JournalEntry[]): Promise<void> {
  const { chat, baseDeps } = runtime;
  const latest = new Map(tasks.toReversed().map(task => [task.sessionId, task]));
  const chats = [...latest.values()].map(async task => {
    const { projectId, sessionId } = task;
    const [session, turns = []] = await Promise.all([
      baseDeps.chatRepo.getSession(sessionId).catch(() => null),
      baseDeps.journalRepo?.listForSession?.(projectId, sessionId, MOST_EARLIER_TURNS).catch(() => []),
    ]);
    const work = readUnfinishedWork(session?.unfinishedWork);
    const { earlierTexts = [], earlierAttachments = [], attachments = [], asked = [] } = work;
    const replies = asked.filter(({ repliesTo }) => repliesTo).map(tell);
    const goals = [task, ...turns].toReversed().map(({ goal }) => withoutTypedSecrets(runtime, goal));
    return {
      texts: [...earlierTexts.map(({ text }) => text), ...goals, ...replies],
      earlierAttachments,
      attachments,
    };
  });
  const all = await Promise.all(chats);
  const files = all.flatMap(({ earlierAttachments, attachments }) => [...earlierAttachments, ...attachments]);
  const { attachments = [] } = all.at(-1) ?? {};
  if (chat.attachments.length === 0) chat.attachments = attachments;
  chat.earlierAttachments.unshift(...files.filter(file => !chat.attachments.includes(file)));
  const texts = [...new Set(all.flatMap(chat => chat.texts))];
  // What was added to a task stands behind it once more.
  const isRepeated = (text: string) => texts.some(other => other !== text && other.includes(text));
  await keepEarlierTexts(
    runtime,
    texts.filter(text => !isRepeated(text)),
  );
}

/** On staging, perhaps, and nobody says that again. Its chat may have gone on to another app since. */
async function goWhereItWas(
  runtime: LeadAgent,
  session: ChatSession,
  { sessionId, timestamp }: JournalEntry,
): Promise<void> {
  const other = await runtime.baseDeps.chatRepo.getSession(sessionId).catch(() => null);
  const now: Pick<SessionConfig, 'initialUrl' | 'replacedUrl'> = other?.config ?? {};
  const { moves = [], testedPlaces = [] } = readUnfinishedWork(other?.unfinishedWork);
  const then = moves.find(({ at }) => at > timestamp) ?? now;
  const { initialUrl, replacedUrl } = hasNewPort(testedPlaces, then.initialUrl, now.initialUrl) ? now : then;
  if (replacedUrl && !isSameSite(initialUrl, session.config.initialUrl))
    await changeTarget(runtime, session, initialUrl, { isCorrection: false });
}

/** "It runs on port 3001 now": nothing is at the old one, or another app. */
function hasNewPort(places: readonly TestedPlace[], then = '', now = ''): boolean {
  const isSameMachine = URL.parse(then)?.hostname === URL.parse(now)?.hostname;
  return isSameMachine && areOfOneProduct(places, then, now) !== false;
}
