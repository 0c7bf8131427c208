// Accounts that the user typed into the chat and nobody could store. Agents use them all the same, as they use stored
// ones: by name. Only this agent remembers them, and no conversation holds their passwords.
import { standInFor } from '../../accounts/typedAccounts.ts';
import type { AgentDependencies } from '../../contracts/coordinator.ts';
import type { ISecretsService } from '../../contracts/services.ts';

/** What a word of a message is called until somebody has told what it is. No agent is offered it as an account. */
export const UNREAD_WORD = 'hidden word';
export const isUnread = (name = ''): boolean => name.startsWith(UNREAD_WORD);

/** A copy in which something else stands for the names of these words. */
export function replaceUnread(
  text: string,
  held: ReadonlyMap<string, string>,
  replacing: (word: string) => string,
): string {
  if (!text.includes(UNREAD_WORD)) return text;
  const replace = (rest: string, [name, word]: [string, string]) =>
    isUnread(name) ? rest.replaceAll(standInFor(name), () => replacing(word)) : rest;
  return [...held].reduce(replace, text);
}

type Services = Pick<AgentDependencies, 'secretsService' | 'computerUseService'>;

/** The same services, for which `held` (passwords by name) are accounts of the project like any other. */
export function withHeldAccounts(
  { secretsService: secrets, computerUseService: browser }: Services,
  held: ReadonlyMap<string, string>,
): Services {
  if (!secrets) return {};
  const all = () => [...held].map(([name, secret]) => ({ name, secret }));
  const added: ISecretsService = {
    listProjectCredentials: async projectId => [
      ...((await secrets.listProjectCredentials?.(projectId)) ?? []),
      ...all().flatMap(({ name }) => (isUnread(name) ? [] : { name })),
    ],
    ...(secrets.getProjectCredentialsWithSecrets && {
      getProjectCredentialsWithSecrets: async projectId => [
        ...(await secrets.getProjectCredentialsWithSecrets!(projectId)),
        ...all(),
      ],
    }),
    ...(secrets.getProjectCredentialSecret && {
      getProjectCredentialSecret: async (projectId, name) =>
        held.get(name) ?? secrets.getProjectCredentialSecret!(projectId, name),
    }),
  };
  const secretsService = Object.assign(Object.create(secrets), added);
  // Where agents get all secrets, their browsers have this one, too.
  if (!browser || secrets.getProjectCredentialsWithSecrets) return { secretsService };
  const invoke: typeof browser.invoke = async (request, signal) => {
    const isHeld =
      request.action === 'type_project_credential_at' && held.has(String(request.args.credentialName));
    if (isHeld) await browser.seedCredentials?.(request.sessionId, all());
    return browser.invoke(request, signal);
  };
  return { secretsService, computerUseService: Object.assign(Object.create(browser), { invoke }) };
}
