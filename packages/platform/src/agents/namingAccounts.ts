import { keepTypedAccounts } from '@zorvanta/engine-core';
import { findProject } from '../projects/chatSessionConfig.ts';
import { agentRepositories } from './agentRepositories.ts';

/**
 * For what a user writes to agents and models past a chat: accounts that the text spells out are kept with the project's
 * other ones, and whoever reads it finds their names.
 */
export async function namingAccounts(projectId: string, text: string, isNote = false): Promise<string> {
  const { defaultUrl } = (await findProject(projectId)) ?? {};
  const typed = { text, isNote, app: defaultUrl ?? undefined };
  return (await keepTypedAccounts(agentRepositories.secretsService, projectId, typed)).text;
}
