import { keepTypedAccounts } from '@zorvanta/engine-core';
import { agentRepositories } from './agentRepositories.ts';

/**
 * For what a user writes to agents and models past a chat: accounts that the text spells out are kept with the project's
 * other ones, and whoever reads it finds their names.
 */
export async function namingAccounts(projectId: string, text: string, isNote = false): Promise<string> {
  return (await keepTypedAccounts(agentRepositories.secretsService, projectId, { text, isNote })).text;
}
