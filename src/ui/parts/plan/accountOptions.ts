// Whether a project has the accounts that the sign-in steps of its plans ask for.
import { type CredentialPool, getCredentialPool, listCredentials } from '@zorvanta/platform';
import {
  type CredentialRecord,
  credentialNameKey,
  findQuotedCredentials,
  findUnquotedEmails,
  normalizeCredentialRole,
  type PlanStep,
  resolveCredentialRole,
  typedCredentialRole,
} from '@zorvanta/shared-types';

/** "legacy_inferred": older plans name the account in their text only. */
export type AccountState = 'configured' | 'not_configured' | 'legacy_inferred';

export interface StepAccountDisplay {
  role: string;
  state: AccountState;
}

export interface AccountOptions {
  roles: string[];
  /** Nothing for a step that signs in nobody, or does not say whom. */
  resolveStep: (step: PlanStep) => StepAccountDisplay | undefined;
}

type NamedAccount = Pick<CredentialRecord, 'name' | 'login'>;

export async function loadAccountOptions(projectId: string): Promise<AccountOptions> {
  // A list that fails to load counts as empty, so this does not reject for it. One source can fail
  // and the other still supplies its accounts.
  const [credentials, pool] = await Promise.all([
    listCredentials(projectId).catch(() => []),
    getCredentialPool(projectId).catch(() => ({ items: [] })),
  ]);
  return buildAccountOptions({ credentials, pool });
}

export function buildAccountOptions(sources: {
  credentials: readonly NamedAccount[];
  pool: Pick<CredentialPool, 'items'>;
}): AccountOptions {
  const roles = new Map<string, string>();
  const byAnyName = new Map<string, string>();
  // Credentials come before the pool, and the first entry wins in both maps. When both hold the
  // same name, the credential's spelling is the one displayed.
  for (const { name, login } of [...sources.credentials, ...sources.pool.items]) {
    const role = normalizeCredentialRole(name);
    if (!role) continue;
    const key = credentialNameKey(role);
    if (!roles.has(key)) roles.set(key, role);
    // An account is found by its name or its login. A missing login gives an empty key, which is
    // skipped so that unrelated accounts do not meet under it.
    for (const each of [key, credentialNameKey(login ?? '')]) {
      if (each && !byAnyName.has(each)) byAnyName.set(each, role);
    }
  }
  const resolveStep = (step: PlanStep): StepAccountDisplay | undefined => {
    if (step.authRole !== 'login') return undefined;
    const typed = typedCredentialRole(step);
    // A role stated by the step settles the matter: the text is not searched, even if no account
    // matches. The typed role is then shown as it is.
    if (typed) {
      const { canonical, state } = resolveCredentialRole(typed, [...roles.values()]);
      return { role: canonical ?? typed, state };
    }
    // Names without an account become undefined, and the first known one wins. If the text names
    // two and only the second exists, the second is used.
    const named = credentialRolesFromText(step.text).map(name => byAnyName.get(credentialNameKey(name)));
    const role = named.find(Boolean);
    return role ? { role, state: 'legacy_inferred' } : undefined;
  };
  return { roles: [...roles.values()], resolveStep };
}

/**
 * The name ends at a space or punctuation: "Log in as admin, then wait" gives "admin", but "sign
 * in as qa.lead" gives only "qa".
 */
const UNQUOTED_ROLE = /\b(?:log|sign) in as\s+([^\s.,;'"`]+)/gi;

/**
 * The order is the order of preference in `resolveStep`: quoted names, then those after "log in
 * as", then bare email addresses.
 */
export const credentialRolesFromText = (text: string): string[] => [
  ...findQuotedCredentials(text).map(({ name }) => name),
  ...Array.from(text.matchAll(UNQUOTED_ROLE), ([, name = '']) => name),
  ...findUnquotedEmails(text),
];
