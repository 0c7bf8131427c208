// Each run talks in a chat of its own. What the user has answered in the one before, because a run had to ask, would stay
// behind there, and the next run would ask the same again.
import { type AttachmentMeta, type ChatMessage, newId, type TestPlanV2Run } from '@zorvanta/shared-types';
import { withoutStatedPasswords } from '../../accounts/statedPasswords.ts';
import { codesIn, standInFor, withoutToldPasswords } from '../../accounts/typedAccounts.ts';
import type { ChatRepo, TestPlanRunRepo } from '../../contracts/services.ts';
import { addMessage } from '../../ground/postMessage.ts';
import { buildAnswersSection } from '../../prompts/runner/answers.ts';
import { textOf } from '../../reading/words.ts';
import type { PlanRun, UserAnswer } from '../planRun.ts';
import { isUnread, keepAccounts } from './toldAccounts.ts';

const BLOCKED = 'exploration_blocked';
const BEGINNING = 'run_test_plan';
/** On a user's message that a run has taken along from an earlier chat. */
const TAKEN_ALONG = 'earlier_answer';

/** The newest run may have been stopped before it took anything along. */
const MOST_RUNS = 3;
/** Whoever has written more than this speaks of other things by now. */
const MOST_ANSWERS = 10;

/** What the last run in this chat has stopped to ask. */
export function openQuestionIn(messages: readonly ChatMessage[]): string {
  const latest = messages.findLast(({ actionName }) => actionName === BLOCKED || actionName === BEGINNING);
  if (latest?.actionName !== BLOCKED) return '';
  return textOf(latest.actionArgs?.question) || textOf(latest.text);
}

interface FoundAnswer extends UserAnswer {
  /** Nobody has told yet which of its words are passwords: the user may have started the next run at once. */
  unread?: ChatMessage;
}

function answersIn(messages: readonly ChatMessage[]): FoundAnswer[] {
  return messages.flatMap((message, place) => {
    const { role, actionName, actionArgs, timestamp, attachments } = message;
    const told = withoutToldPasswords(message, standInFor);
    // A page whose agents work elsewhere has no model to read the others.
    const text = message.passwords ? told : withoutStatedPasswords(told, standInFor(''));
    if (role !== 'user' || (!text.trim() && !attachments?.length)) return [];
    const question =
      actionName === TAKEN_ALONG
        ? textOf(actionArgs?.question)
        : openQuestionIn(messages.slice(0, place + 1));
    const unread = isUnread(message) ? message : undefined;
    return question ? [{ question, text, timestamp, attachments, unread }] : [];
  });
}

interface Records {
  chatRepo: Pick<ChatRepo, 'listMessages'>;
  testPlanV2RunRepo: Pick<TestPlanRunRepo, 'list'>;
}

interface EarlierAnswers {
  /** The chat in which they stand. */
  sessionId: string;
  answers: FoundAnswer[];
  /** What they hold that nobody else may read. */
  secrets: string[];
}

export async function findEarlierAnswers(
  { id, testPlanId }: Pick<TestPlanV2Run, 'id' | 'testPlanId'>,
  { chatRepo, testPlanV2RunRepo }: Records,
): Promise<EarlierAnswers | undefined> {
  const runs = (await testPlanV2RunRepo.list?.(testPlanId)) ?? [];
  const earlier = runs.filter(run => run.id !== id).slice(0, MOST_RUNS);
  for (const sessionId of new Set(earlier.map(run => run.sessionId))) {
    const found = answersIn(await chatRepo.listMessages(sessionId, { withOutlines: false }));
    if (found.length === 0) continue;
    const answers = found.slice(-MOST_ANSWERS);
    const secrets = answers.flatMap(({ question, text }) => codesIn(question, text));
    return { sessionId, answers, secrets };
  }
  return undefined;
}

/** For the chat of the run that takes them along. */
export function answersAsMessages(answers: readonly UserAnswer[], sessionId: string): ChatMessage[] {
  return answers.flatMap(({ question, text, timestamp, attachments }, place): ChatMessage[] => {
    const asked = {
      id: newId('msg'),
      sessionId,
      role: 'model',
      timestamp: timestamp - 1,
      text: question,
    } as const;
    const answered = { id: newId('msg'), sessionId, role: 'user', timestamp, text, attachments } as const;
    const isSameQuestion = question === answers[place - 1]?.question;
    return [
      ...(isSameQuestion ? [] : [asked]),
      { ...answered, actionName: TAKEN_ALONG, actionArgs: { question } },
    ];
  });
}

/** For a run that begins. The words stay in sight, and the run after this one finds them here. */
export async function takeAnswersAlong(run: PlanRun, isStillFirst: () => boolean): Promise<void> {
  const { runtime, session, record, messageHost } = run;
  const { baseDeps } = runtime;
  const found = await findEarlierAnswers(record, baseDeps);
  if (!found) return;
  run.answers = found.answers;
  for (const secret of found.secrets) runtime.secrets.noteSecret(secret);
  // One after the other: the last one counts.
  for (const answer of found.answers)
    if (answer.unread) answer.text = await keepAccounts(run, answer.unread, { question: answer.question });
  if (found.sessionId === session.id || !isStillFirst()) return;
  // Their passwords are named by now, and whatever else looks like one is none.
  for (const message of answersAsMessages(run.answers, session.id))
    await addMessage(messageHost, { ...message, passwords: [] });
}

/** As the model reads them. Files that are gone are left out. */
export async function printAnswers({ runtime, answers }: PlanRun): Promise<string> {
  if (answers.length === 0) return '';
  const storage = runtime.baseDeps.attachmentStorageService;
  const pathOf = ({ id }: Pick<AttachmentMeta, 'id'>) => storage?.getAbsolutePath(id).catch(() => undefined);
  const withFiles = answers.map(async ({ attachments = [], ...answer }) => {
    const paths = await Promise.all(attachments.map(pathOf));
    return { ...answer, files: paths.filter(path => path !== undefined) };
  });
  return buildAnswersSection(await Promise.all(withFiles));
}
