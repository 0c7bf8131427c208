// Accounts that the project does not keep: nobody could store them, or they stand in a long list of which a test may need
// one. Agents use them all the same, as they use stored ones: by name. Only this agent remembers them, and no conversation
// holds their passwords.
import { meansAccount } from '../../accounts/projectCredentials.ts';
import type { AgentDependencies } from '../../contracts/coordinator.ts';
import type { ISecretsService } from '../../contracts/services.ts';
import { textOf } from '../../reading/words.ts';
import type { HeldAccount } from '../chatState.ts';

type Services = Pick<AgentDependencies, 'secretsService' | 'computerUseService' | 'mobileMcpService'>;

/** All agents read the names in their prompts. Whoever reads the list itself finds the others there. */
const MOST_NAMED = 20;

/** The same services, for which `held` (passwords by name) are accounts of the project like any other. */
export function withHeldAccounts(
  { secretsService: secrets, computerUseService: browser, mobileMcpService: phones }: Services,
  held: Map<string, HeldAccount>,
): Services {
  if (!secrets) return {};
  /** The user may have stored one of them since. */
  const all = async (projectId: string) => {
    if (held.size === 0) return [];
    const stored = (await secrets.listProjectCredentials?.(projectId).catch(() => [])) ?? [];
    for (const [name, { isOfFile }] of held)
      if (isOfFile && stored.some(account => meansAccount(name, account))) held.delete(name);
    return Array.from(held, ([name, { secret }]) => ({ name, secret }));
  };
  const named = async (projectId: string) => (await all(projectId)).slice(0, MOST_NAMED);
  const added: ISecretsService = {
    listProjectCredentials: async projectId => [
      ...((await secrets.listProjectCredentials?.(projectId)) ?? []),
      ...(await named(projectId)).map(({ name }) => ({ name })),
    ],
    ...(secrets.getProjectCredentialsWithSecrets && {
      getProjectCredentialsWithSecrets: async projectId => [
        ...(await secrets.getProjectCredentialsWithSecrets!(projectId)),
        ...(await named(projectId)),
      ],
    }),
    ...(secrets.getProjectCredentialSecret && {
      getProjectCredentialSecret: async (projectId, name) =>
        (await all(projectId)).find(each => each.name === name)?.secret ??
        secrets.getProjectCredentialSecret!(projectId, name),
    }),
  };
  /** Saved plans will need what an agent signs in with. */
  const keep = async (sessionId: string, { credentialName, projectId: id }: Record<string, unknown>) => {
    const [name, projectId] = [textOf(credentialName), textOf(id)];
    const { secret } = (await all(projectId)).find(each => each.name === name) ?? {};
    if (secret === undefined) return;
    try {
      await secrets.upsertProjectCredential?.(projectId, name, secret);
      held.delete(name);
    } catch {
      // The browser has it all the same.
    }
    const stored = await secrets.getProjectCredentialsWithSecrets?.(projectId);
    // Of what it was given, a browser hears no change.
    const others = held.has(name) ? [{ name, secret }] : [];
    if (stored || others.length > 0)
      await browser?.seedCredentials?.(sessionId, [...(stored ?? []), ...others]);
  };
  return {
    secretsService: Object.assign(Object.create(secrets), added),
    ...(browser && {
      computerUseService: Object.assign(Object.create(browser), {
        async invoke(request, signal) {
          if (request.action === 'type_project_credential_at') await keep(request.sessionId, request.args);
          return browser.invoke(request, signal);
        },
      } satisfies Partial<typeof browser>),
    }),
    ...(phones && {
      mobileMcpService: Object.assign(Object.create(phones), {
        async callTool(sessionId, name, args, signal) {
          if (name === 'mobile_type_credential') await keep(sessionId, args);
          return phones.callTool(sessionId, name, args, signal);
        },
      } satisfies Partial<typeof phones>),
    }),
  };
}
