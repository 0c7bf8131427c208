// Test accounts go by the names that a project gives them. Plans call such a name a role.
import type { PlanStep, TestPlanRecord } from './records/plans.ts';

/** What a tool answers when the project has no account of the wanted name. Other programs compare it literally. */
export const CREDENTIAL_ROLE_NOT_CONFIGURED_CODE = 'CREDENTIAL_ROLE_NOT_CONFIGURED';

export interface CredentialRoleResolution {
  requested: string | null;
  /** As the project writes it. */
  canonical: string | null;
  state: 'configured' | 'not_configured';
}

/** Lets one run sign in with another account than the plan says. */
export interface CredentialRoleOverride {
  /** Counted from 0. */
  stepIndex: number;
  credentialRole: string;
}

export function normalizeCredentialRole(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null;
}

/** Names that differ only in case or in blanks around them are one name. */
export function credentialNameKey(name: string): string {
  return name.trim().toLowerCase();
}

/** The account that is meant by a name. Colleagues may have stored one as "Admin", and another one as "admin". */
export const accountCalled = <Account extends { name: string }>(
  name: string,
  accounts: readonly Account[],
): Account | undefined =>
  accounts.find(each => each.name === name) ??
  accounts.find(each => credentialNameKey(each.name) === credentialNameKey(name));

export function resolveCredentialRole(
  requestedValue: unknown,
  catalog: readonly string[],
): CredentialRoleResolution {
  const requested = normalizeCredentialRole(requestedValue);
  const canonical =
    requested === null
      ? null
      : normalizeCredentialRole(
          catalog.find(role => credentialNameKey(role) === credentialNameKey(requested)),
        );
  return { requested, canonical, state: canonical === null ? 'not_configured' : 'configured' };
}

/** The role that a sign-in step names in its own field, not in its text. */
export function typedCredentialRole({
  authRole,
  credentialRole,
}: Pick<PlanStep, 'authRole' | 'credentialRole'>): string | null {
  return authRole === 'login' ? normalizeCredentialRole(credentialRole) : null;
}

/** Throws when an override fits no sign-in step. */
export function applyCredentialRoleOverrides<Plan extends Pick<TestPlanRecord, 'steps'>>(
  plan: Plan,
  overrides: readonly CredentialRoleOverride[],
): Plan {
  const steps = [...plan.steps];
  const overridden = new Set<number>();
  for (const { stepIndex, credentialRole } of overrides) {
    const step = Number.isInteger(stepIndex) ? steps[stepIndex] : undefined;
    if (!step) throw new Error(`Credential role override has invalid step index: ${stepIndex}`);
    if (overridden.has(stepIndex)) {
      throw new Error(`Duplicate credential role override for step index ${stepIndex}`);
    }
    if (step.authRole !== 'login') {
      throw new Error(`Credential role override must target a login step: ${stepIndex}`);
    }
    const role = normalizeCredentialRole(credentialRole);
    if (role === null) throw new Error(`Credential role override must be non-empty: ${stepIndex}`);
    overridden.add(stepIndex);
    steps[stepIndex] = { ...step, credentialRole: role };
  }
  return { ...plan, steps };
}

// ---- Accounts named in the text of a step

const QUOTED_FORMS: readonly RegExp[] = [
  /\bcredential\s+['"`]([^'"`]+)['"`]/gi,
  /\bas\s+['"`]([^'"`]+)['"`]/gi,
  /['"`]([^\s'"`@]*@[^\s'"`]*)['"`]/g,
];
/** Begins where a word begins, so that a long text is read only once. */
const UNQUOTED_EMAIL = /(?<![\w.+-])[\w.+-]+@[a-z0-9-]+(?:\.[a-z0-9-]+)+/gi;

/** Names in quotes, the surest form of mention first. */
export function findQuotedCredentials(text: string): { name: string; index: number }[] {
  return QUOTED_FORMS.flatMap(form =>
    Array.from(text.matchAll(form), ({ index, 1: name = '' }) => ({ name, index })),
  );
}

export function findUnquotedEmails(text: string): string[] {
  return text.match(UNQUOTED_EMAIL) ?? [];
}

export function joinStepTexts(steps: readonly Pick<PlanStep, 'text'>[]): string {
  return steps.map(({ text }) => text).join(' \n ');
}
