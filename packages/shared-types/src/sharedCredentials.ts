// Accounts that a team shares under one role name. The web service lends them to agents on a remote engine, for as long as
// they work; on this machine agents have the user's own.
import {
  CREDENTIALS_SECTION_PATH,
  collectReferencedCredentialNames,
  GENERIC_CREDENTIAL_NAMES,
  loginStepsOf,
  quoteNames,
  referencedNameKeysLongestFirst,
  type SignInPlan,
  uniqueNamesExcept,
} from './credentialPreflight.ts';
import { credentialNameKey, joinStepTexts, typedCredentialRole } from './credentialRoles.ts';
import { stepTextSuggestsSignIn } from './planLint.ts';
import type { PlanStep } from './records/plans.ts';

/** The web service's code for a role whose accounts are all in use. */
export const CREDENTIAL_POOL_EXHAUSTED_CODE = 'CREDENTIAL_POOL_EXHAUSTED';

/** Names of shared accounts that a run cannot do without, and of those that it may need. */
export interface CredentialRoleScope {
  required: string[];
  optional: string[];
}

export interface LeasedCredential {
  name: string;
  secret: string;
  login?: string;
}

export type CredentialLeaseOutcome =
  { ok: true; granted: LeasedCredential[]; skipped: string[] } | { ok: false; refused: string[] };

// ---- What to borrow

export function resolveCredentialRoleScope(
  plans: readonly SignInPlan[],
  poolNames: readonly string[],
): CredentialRoleScope {
  const roles = uniqueNamesExcept(poolNames, []);
  if (plans.length === 0) return { required: [], optional: roles };

  const required = new Set<string>();
  const possible = new Set<string>();
  for (const plan of plans) {
    if (plan.authMode === 'under_test') continue;
    const needs = rolesOfPlan(plan, roles);
    for (const key of needs.required) required.add(key);
    for (const key of needs.possible) possible.add(key);
  }
  return {
    required: roles.filter(role => required.has(credentialNameKey(role))),
    optional: roles.filter(role => {
      const key = credentialNameKey(role);
      return possible.has(key) && !required.has(key);
    }),
  };
}

function rolesOfPlan(plan: SignInPlan, roles: readonly string[]) {
  const poolKeys = new Set(roles.map(credentialNameKey));
  const namedByPlan = collectReferencedCredentialNames(plan);
  const loginSteps = loginStepsOf(plan);
  const untyped = loginSteps.filter(step => typedCredentialRole(step) === null);
  const required = new Set([
    ...namedByPlan.map(credentialNameKey).filter(key => poolKeys.has(key)),
    ...rolesInText(untyped, roles),
  ]);

  const otherSignIns = plan.steps.filter(
    step => !loginSteps.includes(step) && stepTextSuggestsSignIn(step.text),
  );
  const possible = new Set(otherSignIns.flatMap(step => [...rolesInText([step], roles)]));

  // Such a plan does not say who signs in, so it may be any of them.
  const saysNothing = required.size + possible.size + namedByPlan.length === 0;
  return { required, possible: saysNothing ? poolKeys : possible };
}

function rolesInText(steps: readonly PlanStep[], roles: readonly string[]): Set<string> {
  return referencedNameKeysLongestFirst(
    joinStepTexts(steps),
    uniqueNamesExcept(roles, GENERIC_CREDENTIAL_NAMES),
  );
}

// ---- Borrowing

export interface CredentialLeaseRequest {
  scope: CredentialRoleScope;
  /** Fails as a whole when the accounts of any role are all in use. */
  lease(names: string[], optionalNames: string[]): Promise<LeasedCredential[]>;
  maxAttempts?: number;
}

/** Does without the optional roles that are in use. Any failure but a lack of accounts reaches the caller. */
export async function CredentialLeasePreflight({
  scope: { required, optional },
  lease,
  maxAttempts = 3,
}: CredentialLeaseRequest): Promise<CredentialLeaseOutcome> {
  let names = uniqueNamesExcept([...required, ...optional], []);
  for (let attempt = 0; attempt < maxAttempts && names.length > 0; attempt++) {
    const optionalNames = uniqueNamesExcept(names, required);
    try {
      const granted = await lease(names, optionalNames);
      const grantedNames = granted.map(({ name }) => name);
      return { ok: true, granted, skipped: uniqueNamesExcept(optional, [...required, ...grantedNames]) };
    } catch (error) {
      const exhausted = poolExhaustedRoleNames(error);
      if (!exhausted) throw error;
      const exhaustedKeys = new Set(exhausted.map(credentialNameKey));
      const refused = required.filter(name => exhaustedKeys.has(credentialNameKey(name)));
      if (refused.length > 0) return { ok: false, refused };
      const available = names.filter(name => !exhaustedKeys.has(credentialNameKey(name)));
      if (available.length === names.length) break;
      names = available;
    }
  }
  if (required.length > 0) return { ok: false, refused: required };
  return { ok: true, granted: [], skipped: optional };
}

/** Nothing when the error says something else. */
export function poolExhaustedRoleNames(error: unknown): string[] | undefined {
  const { code, names } = (error ?? {}) as { code?: unknown; names?: unknown };
  if (code !== CREDENTIAL_POOL_EXHAUSTED_CODE) return undefined;
  return Array.isArray(names) ? names.filter(name => typeof name === 'string') : [];
}

export function sharedCredentialPoolExhaustedMessage(names: readonly string[]): string {
  const roles = names.filter(name => name.trim() !== '');
  const [areInUse, toThem] =
    roles.length === 1
      ? [`role ${quoteNames(roles)} is`, 'that role']
      : [`roles ${quoteNames(roles)} are`, 'those roles'];
  return `Every shared account for ${areInUse} currently in use by another run. Wait for a run to finish, or ask a project admin to add another account to ${toThem} in ${CREDENTIALS_SECTION_PATH}.`;
}

/** What a session's browser gets to sign in with: the user's own credentials go before borrowed ones. */
export function mergeCredentialsByName(
  personal: readonly LeasedCredential[],
  leased: readonly LeasedCredential[],
): LeasedCredential[] {
  const merged = new Map<string, LeasedCredential>();
  for (const { name, secret, login } of leased) {
    if (name && login?.trim()) merged.set(credentialNameKey(name), { name, secret, login });
  }
  for (const { name, secret, login } of personal) {
    if (name) merged.set(credentialNameKey(name), { name, secret, ...(login?.trim() && { login }) });
  }
  return [...merged.values()];
}
