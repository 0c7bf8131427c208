import {
  type JudgedAccount,
  judgedAccountsIn,
  keepTypedAccounts,
  withoutPasswords,
} from '@zorvanta/engine-core';
import { HIDDEN } from '../chats/titles/nameChat.ts';
import { selectSessionModels } from '../llm/sessionModel.ts';
import { findProject } from '../projects/chatSessionConfig.ts';
import { listCredentials } from '../projects/credentials.ts';
import { agentRepositories } from './agentRepositories.ts';

/**
 * For what a user writes to agents and models past a chat: accounts that the text spells out are kept with the project's
 * other ones, and whoever reads it finds their names.
 */
export async function namingAccounts(projectId: string, text: string, isNote = false): Promise<string> {
  const { defaultUrl } = (await findProject(projectId)) ?? {};
  // A note is saved also while no model answers. Then its passwords are known as soon as agents type them.
  const abortSignal = isNote ? AbortSignal.timeout(LONGEST_SAVING_MS) : undefined;
  const judged = await judge(projectId, text, abortSignal);
  const typed = { text, isNote, app: defaultUrl ?? undefined, judged };
  return (await keepTypedAccounts(agentRepositories.secretsService, projectId, typed)).text;
}

/** For people who get to read what a user writes, and sign in nowhere. Nothing is kept. */
export async function hidingPasswords(projectId: string, text: string): Promise<string> {
  const judged = await judge(projectId, text, AbortSignal.timeout(LONGEST_SAVING_MS));
  return withoutPasswords(text, judged, () => HIDDEN);
}

const LONGEST_SAVING_MS = 20_000;

async function judge(
  projectId: string,
  text: string,
  abortSignal: AbortSignal | undefined,
): Promise<readonly JudgedAccount[]> {
  const { model } = await selectSessionModels(projectId);
  return judgedAccountsIn(
    { model, abortSignal, mayFail: true },
    { text, stored: await listCredentials(projectId) },
  );
}
