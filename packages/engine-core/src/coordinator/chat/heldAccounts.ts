// Accounts that the user typed into the chat and nobody could store. Agents use them all the same, as they use stored
// ones: by name. Only this agent remembers them, and no conversation holds their passwords.
import type { AgentDependencies } from '../../contracts/coordinator.ts';
import type { ISecretsService } from '../../contracts/services.ts';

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
      ...all().map(({ name }) => ({ name })),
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
