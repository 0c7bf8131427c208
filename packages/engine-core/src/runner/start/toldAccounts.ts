// Accounts that the user tells about a plan, in a message or a file. Models read their names alone.
import type { ChatMessage, TypedPassword } from '@zorvanta/shared-types';
import { judgedAccountsIn, type Written } from '../../accounts/judgedWords.ts';
import { withNamesInFiles } from '../../accounts/namesInFiles.ts';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import {
  codesIn,
  type JudgedAccount,
  keepTypedAccounts,
  standInFor,
  withoutToldPasswords,
} from '../../accounts/typedAccounts.ts';
import type { RunnerDeps } from '../../contracts/runner.ts';
import type { PlanTurn, Runner } from '../planRun.ts';

/** By password. */
const namesOf = new WeakMap<Runner, Map<string, string>>();
function namesIn(runtime: Runner): Map<string, string> {
  const names = namesOf.get(runtime) ?? new Map<string, string>();
  namesOf.set(runtime, names);
  return names;
}

/** No model has told yet which of its words are passwords. */
export const isUnread = ({ text = '', passwords = [] }: ChatMessage): boolean =>
  passwords.some(({ length, account }) => account === '' && length === text.length);

/**
 * They are kept with the project's other ones, and the model reads their names, also where a step is to type them. "With kettle"
 * says by itself neither what it is nor whose, so `earlier` messages are read first.
 */
export async function keepAccounts(
  turn: PlanTurn,
  posted: ChatMessage,
  { question = '', earlier }: { question?: string; earlier?: Promise<unknown> },
): Promise<string> {
  const { text: written = '' } = posted;
  const { runtime, session } = turn;
  const { secretsService, computerUseService, chatRepo } = runtime.baseDeps;
  const names = namesIn(runtime);
  // Later runs read the chat, and the records of this one.
  const note = (passwords: TypedPassword[]) => chatRepo.addMessage({ ...posted, passwords }).catch(() => {});
  // The model may be away, or the user start a run at once: until it has been read, all of it is a password.
  await note([{ start: 0, length: written.length, account: '' }]);
  await earlier;
  const before = await wordsBefore(turn, posted);
  const judged = await judgeText(turn, written, { ...before, ...(question && { agent: question }) });
  const typed = { text: written, judged, names, isAnswer: question !== '' };
  const { text, held, passwords } = await keepTypedAccounts(secretsService, session.projectId, typed);
  if (held.length > 0) {
    runtime.log('warn', 'RunnerRuntime', 'chat_accounts_not_kept', { names: held.map(({ name }) => name) });
    // For this turn, the browser has them all the same.
    await computerUseService.seedCredentials?.(session.id, held).catch(() => {});
  }
  for (const code of codesIn(question, text)) runtime.secrets.noteSecret(code);
  runtime.tellDiagnostics({ sessionId: session.id, message: { ...posted, text } });
  await note(passwords);
  return text;
}

/** The same services for files, which keep the accounts in them, too. The lead agent's do so by themselves. */
export function withNamedAccounts(turn: PlanTurn): Pick<RunnerDeps, 'attachmentStorageService'> {
  const { runtime, session } = turn;
  const { secretsService, attachmentStorageService, spawnedByCoordinator } = runtime.baseDeps;
  if (spawnedByCoordinator) return { attachmentStorageService };
  const names = namesIn(runtime);
  return withNamesInFiles({ attachmentStorageService }, async text => {
    // A list of people to register would fill the project with accounts that nobody has.
    const judged = (await judgeText(turn, text)).filter(({ isToSet }) => !isToSet);
    const typed = { text, names, judged, isFile: true };
    return (await keepTypedAccounts(secretsService, session.projectId, typed)).text;
  });
}

async function judgeText(
  { runtime, session: { projectId }, signal }: PlanTurn,
  text: string,
  before: Written['before'] = {},
): Promise<readonly JudgedAccount[]> {
  const asker = { model: runtime.model, meter: runtime.sessionAuxMeter(), abortSignal: signal };
  const judged = await judgedAccountsIn(asker, {
    text,
    before,
    earlier: Object.values(before),
    stored: await listTestAccounts(runtime.baseDeps, projectId),
  });
  for (const { secret, isWrong } of judged) if (!isWrong) runtime.secrets.noteSecret(secret);
  return judged;
}

/** "Sorry, kettle" says nothing by itself. */
async function wordsBefore(
  { runtime }: PlanTurn,
  { id, sessionId }: ChatMessage,
): Promise<Written['before']> {
  const reading = runtime.baseDeps.chatRepo.listMessages(sessionId, { withOutlines: false, newest: REACH });
  const messages = await reading.catch(() => []);
  // By now, the user may have written on.
  const place = messages.findIndex(message => message.id === id);
  const earlier = messages.slice(0, place).filter(({ text }) => text);
  const [user, agent] = ['user', 'model'].map(role => earlier.findLast(message => message.role === role));
  return {
    ...(user && { user: withoutToldPasswords(user, standInFor) }),
    ...(agent && { agent: agent.text }),
  };
}
/** Between two messages stand the steps of agents. */
const REACH = 100;
