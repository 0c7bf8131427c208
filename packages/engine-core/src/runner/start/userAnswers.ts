// Each run talks in a chat of its own. What the user has answered in the one before, because a run had to ask, would stay
// behind there, and the next run would ask the same again.
import { type AttachmentMeta, type ChatMessage, newId } from '@zorvanta/shared-types';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import { namingKeptAccount, secretsInAnswer } from '../../accounts/typedAccounts.ts';
import { buildAnswersSection } from '../../prompts/runner/answers.ts';
import { textOf } from '../../reading/words.ts';
import { addMessage } from '../../runtime/postMessage.ts';
import type { PlanRun, UserAnswer } from '../planRun.ts';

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

function answersIn(messages: readonly ChatMessage[]): UserAnswer[] {
  return messages.flatMap(({ role, actionName, actionArgs, text = '', timestamp, attachments }, place) => {
    if (role !== 'user' || (!text.trim() && !attachments?.length)) return [];
    const question =
      actionName === TAKEN_ALONG
        ? textOf(actionArgs?.question)
        : openQuestionIn(messages.slice(0, place + 1));
    return question ? [{ question, text, timestamp, attachments }] : [];
  });
}

/** For a run that begins. The words stay in sight, and the run after this one finds them here. */
export async function takeAnswersAlong(run: PlanRun, isStillFirst: () => boolean): Promise<void> {
  const found = await findAnswers(run);
  if (!found) return;
  const { runtime, session, messageHost } = run;
  const accounts = await listTestAccounts(runtime.baseDeps, session.projectId);
  run.answers = found.answers.map(answer => ({ ...answer, text: namingKeptAccount(answer.text, accounts) }));
  for (const { question, text } of run.answers) {
    for (const secret of secretsInAnswer(question, text)) runtime.secrets.noteSecret(secret);
  }
  if (found.sessionId === session.id || !isStillFirst()) return;
  const ofSession = { sessionId: session.id };
  for (const [place, { question, text, timestamp, attachments }] of run.answers.entries()) {
    if (question !== run.answers[place - 1]?.question) {
      const asked = { ...ofSession, id: newId('msg'), role: 'model', timestamp: timestamp - 1 } as const;
      await addMessage(messageHost, { ...asked, text: question });
    }
    const answered = { ...ofSession, id: newId('msg'), role: 'user', timestamp, text, attachments } as const;
    await addMessage(messageHost, { ...answered, actionName: TAKEN_ALONG, actionArgs: { question } });
  }
}

async function findAnswers({ runtime, plan, record }: PlanRun) {
  const { chatRepo, testPlanV2RunRepo } = runtime.baseDeps;
  const runs = (await testPlanV2RunRepo.list?.(plan.id)) ?? [];
  const earlier = runs.filter(({ id }) => id !== record.id).slice(0, MOST_RUNS);
  for (const sessionId of new Set(earlier.map(run => run.sessionId))) {
    const answers = answersIn(await chatRepo.listMessages(sessionId, { withOutlines: false }));
    if (answers.length > 0) return { sessionId, answers: answers.slice(-MOST_ANSWERS) };
  }
  return undefined;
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
