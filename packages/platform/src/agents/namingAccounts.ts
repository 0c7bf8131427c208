import { type JudgedAccount, judgedAccountsIn, keepTypedAccounts } from '@zorvanta/engine-core';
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
  // Nobody waits for a model to save a note, and its passwords are known as soon as agents type them.
  const judged = isNote ? undefined : await judge(projectId, text);
  const typed = { text, isNote, app: defaultUrl ?? undefined, judged };
  return (await keepTypedAccounts(agentRepositories.secretsService, projectId, typed)).text;
}

/** Nothing where no model tells, and the rules over wordings have to do. */
async function judge(projectId: string, text: string): Promise<readonly JudgedAccount[] | undefined> {
  const { model } = await selectSessionModels(projectId);
  const onFailure = (error: unknown) => console.warn('[accounts] The words were not judged:', error);
  return judgedAccountsIn({ model, onFailure }, { text, stored: await listCredentials(projectId) });
}
