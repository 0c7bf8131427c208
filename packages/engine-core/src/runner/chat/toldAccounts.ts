// Accounts that the user tells about a plan, in a message or a file. Models read their names alone.
import type { ChatMessage } from '@zorvanta/shared-types';
import { judgedAccountsIn } from '../../accounts/judgedWords.ts';
import { withNamesInFiles } from '../../accounts/namesInFiles.ts';
import { speaksOfAccount } from '../../accounts/plainText.ts';
import { possibleSecretsIn } from '../../accounts/possibleSecrets.ts';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import { type JudgedAccount, keepTypedAccounts, secretsInAnswer } from '../../accounts/typedAccounts.ts';
import type { RunnerDeps } from '../../contracts/runner.ts';
import type { PlanTurn, Runner } from '../planRun.ts';

/**
 * Until somebody has told what its words are, nobody else gets the message itself. A single word would be missed in all that
 * the run records later.
 */
export function noteSecretsIn({ secrets }: Runner, text: string, question = ''): void {
  const whole =
    /\S\s+\S/.test(text) && possibleSecretsIn(text, { isAboutAccount: speaksOfAccount(question) }).length > 0
      ? [text]
      : [];
  for (const secret of [...secretsInAnswer(question, text), ...whole]) secrets.noteSecret(secret);
}

/** By password. */
const namesOf = new WeakMap<Runner, Map<string, string>>();
function namesIn(runtime: Runner): Map<string, string> {
  const names = namesOf.get(runtime) ?? new Map<string, string>();
  namesOf.set(runtime, names);
  return names;
}

/** They are kept with the project's other ones, and the model reads their names, also where a step is to type them. */
export async function keepAccounts(turn: PlanTurn, posted: ChatMessage, question = ''): Promise<string> {
  const { text: written = '' } = posted;
  const { runtime, session } = turn;
  const { secretsService, computerUseService, chatRepo } = runtime.baseDeps;
  if (!secretsService.upsertProjectCredential) return written;
  const names = namesIn(runtime);
  const judged = await judgeMessage(turn, { text: written, question, names });
  const typed = { question, text: written, names, judged };
  const { text, held, passwords } = await keepTypedAccounts(secretsService, session.projectId, typed);
  if (held.length > 0) {
    runtime.log('warn', 'RunnerRuntime', 'chat_accounts_not_kept', { names: held.map(({ name }) => name) });
    // For this turn, the browser has them all the same.
    await computerUseService.seedCredentials?.(session.id, held).catch(() => {});
  }
  // Later runs read the chat, and the records of this one.
  if (passwords.length > 0) await chatRepo.addMessage({ ...posted, passwords }).catch(() => {});
  return text;
}

/** The same services for files, which keep the accounts in them, too. The lead agent's do so by themselves. */
export function withNamedAccounts(turn: PlanTurn): Pick<RunnerDeps, 'attachmentStorageService'> {
  const { runtime, session } = turn;
  const { secretsService, attachmentStorageService, spawnedByCoordinator } = runtime.baseDeps;
  if (spawnedByCoordinator) return { attachmentStorageService };
  const names = namesIn(runtime);
  return withNamesInFiles({ attachmentStorageService }, async text => {
    const told = (await judgeMessage(turn, { text, question: '', names })) ?? [];
    // A list of people to register would fill the project with accounts that nobody has.
    const judged = told.filter(({ isToSet }) => !isToSet);
    const typed = { text, names, judged, isFile: true };
    return (await keepTypedAccounts(secretsService, session.projectId, typed)).text;
  });
}

/** Nothing where there is nothing to tell. */
async function judgeMessage(
  { runtime, session: { projectId }, signal }: PlanTurn,
  { text, question, names }: { text: string; question: string; names: ReadonlyMap<string, string> },
): Promise<readonly JudgedAccount[] | undefined> {
  const asker = { model: runtime.model, meter: runtime.sessionAuxMeter(), abortSignal: signal };
  const judged = await judgedAccountsIn(asker, {
    text,
    question,
    before: { agent: question },
    goesOn: names.size > 0 || speaksOfAccount(question),
    earlier: [question],
    stored: await listTestAccounts(runtime.baseDeps, projectId),
  });
  for (const { secret } of judged ?? []) runtime.secrets.noteSecret(secret);
  return judged;
}
