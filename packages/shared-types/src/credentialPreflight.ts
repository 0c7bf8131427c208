// Whether a run can sign in, asked before anything is started on a remote engine. On this machine agents find out which
// account a step means, with the second half of this file. Nothing here calls `isCredentialPreflightRefusedError`: the
// refusal is shown in its own words.
import {
  CREDENTIAL_ROLE_NOT_CONFIGURED_CODE,
  credentialNameKey,
  findQuotedCredentials,
  findUnquotedEmails,
  joinStepTexts,
  typedCredentialRole,
} from './credentialRoles.ts';
import type { PlanStep, TestPlanRecord } from './records/plans.ts';

/** Where a user stores credentials. */
export const CREDENTIALS_SECTION_PATH = 'Project settings → Project credentials';

export interface CredentialPreflightDecision {
  ok: boolean;
  /** Null when refused. */
  satisfiedBy: 'auth_under_test' | 'no_signin_step' | 'name_match' | 'step_reference' | null;
  /** Names that the plan's sign-in steps mention. */
  referenced: string[];
  /** Those of them that the user has not stored. */
  missing: string[];
  /** For the user; empty when ok. */
  message: string;
  code?: typeof CREDENTIAL_ROLE_NOT_CONFIGURED_CODE;
}

export type SignInPlan = Pick<TestPlanRecord, 'steps' | 'authMode'>;

export function loginStepsOf({ steps }: Pick<TestPlanRecord, 'steps'>): PlanStep[] {
  return steps.filter(({ type, authRole }) => type === 'setup' && authRole === 'login');
}

/** `names` are the credentials that the user has stored. */
export function decideCredentialPreflight(
  plan: SignInPlan,
  names: readonly string[],
): CredentialPreflightDecision {
  const loginSteps = loginStepsOf(plan);
  const passed = { ok: true, referenced: [], missing: [], message: '' };
  if (plan.authMode === 'under_test') return { ...passed, satisfiedBy: 'auth_under_test' };
  if (loginSteps.length === 0) return { ...passed, satisfiedBy: 'no_signin_step' };

  const referenced = collectReferencedCredentialNames(plan);
  const missing = uniqueNamesExcept(referenced, names);
  const typedRoles = loginSteps.map(typedCredentialRole).filter(role => role !== null);

  // A name in the text of a step may be a guess of the model's; a typed role is meant as it stands.
  const isStored = typedRoles.length > 0 ? missing.length === 0 : missing.length < referenced.length;
  if (isStored) return { ...passed, satisfiedBy: 'name_match', referenced, missing };
  if (typedRoles.length === 0 && resolveReferencedCredential(joinStepTexts(loginSteps), names)) {
    return { ...passed, satisfiedBy: 'step_reference', referenced, missing };
  }

  const lacksTypedRole = uniqueNamesExcept(typedRoles, names).length > 0;
  return {
    ok: false,
    satisfiedBy: null,
    referenced,
    missing,
    message: missingCredentialMessage(missing),
    ...(lacksTypedRole && { code: CREDENTIAL_ROLE_NOT_CONFIGURED_CODE }),
  };
}

export function missingCredentialMessage(names: readonly string[]): string {
  const storeYourOwn = 'On a shared project each teammate stores their own login — nobody else can see it.';
  if (names.length === 0) {
    return `This plan declares a sign-in step but does not name the credential it uses, so there is no name to look up against your stored credentials. Add the login this plan needs in ${CREDENTIALS_SECTION_PATH}, and name the credential in the sign-in step so the plan says which one it wants. ${storeYourOwn}`;
  }
  const [credential, name] = names.length === 1 ? ['credential', 'name'] : ['credentials', 'names'];
  return `This plan signs in with the ${credential} ${quoteNames(names)}, which you have not stored. Add your own in ${CREDENTIALS_SECTION_PATH} using the same ${name} — the name is only the key the plan looks up, the secret stays yours. ${storeYourOwn}`;
}

const REFUSED_CODE = 'CREDENTIAL_PREFLIGHT_REFUSED';

export function credentialPreflightRefusedError(message: string): Error & { code: string } {
  return Object.assign(new Error(message), { code: REFUSED_CODE });
}

export function isCredentialPreflightRefusedError(error: unknown): error is Error & { code: string } {
  return error instanceof Error && 'code' in error && error.code === REFUSED_CODE;
}

// ---- Which credential a text means

/** Labels of fields, which a text names without meaning an account. */
export const GENERIC_CREDENTIAL_NAMES: readonly string[] = ['password', 'username', 'email', 'login', 'user'];

export function isGenericCredentialName(name: string): boolean {
  return GENERIC_CREDENTIAL_NAMES.includes(credentialNameKey(name));
}

/** Inside a character class. Letters of every script, or "Jos" would be found in "José". */
const TOKEN_CONTINUATION = String.raw`\p{L}\p{M}\p{N}@_+\-`;

/** Finds the name as a whole word. A full stop belongs to the word unless it ends the sentence. */
export function credentialNameReferenceRegExp(name: string, flags = ''): RegExp {
  const literalName = name.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`);
  const before = `(?<![${TOKEN_CONTINUATION}.])`;
  const after = String.raw`(?!\.*[${TOKEN_CONTINUATION}])`;
  return new RegExp(before + literalName + after, [...new Set(`${flags}iu`)].join(''));
}

/** Keys of the names that the text mentions. "Admin User" in a text is no mention of "Admin". */
export function referencedNameKeysLongestFirst(
  text: string | null | undefined,
  names: readonly string[],
): Set<string> {
  const found = new Set<string>();
  let rest = text ?? '';
  for (const name of uniqueNamesExcept(names, []).sort((a, b) => b.trim().length - a.trim().length)) {
    const masked = rest.replace(credentialNameReferenceRegExp(name.trim(), 'g'), match =>
      '\0'.repeat(match.length),
    );
    if (masked !== rest) found.add(credentialNameKey(name));
    rest = masked;
  }
  return found;
}

/** Null unless the text means exactly one of the names. */
export function resolveReferencedCredential(
  stepText: string | null | undefined,
  credentialNames: readonly string[],
): string | null {
  const candidates = uniqueNamesExcept(credentialNames, GENERIC_CREDENTIAL_NAMES);
  const found = referencedNameKeysLongestFirst(stepText, candidates);
  if (found.size !== 1) return null;
  return candidates.find(name => found.has(credentialNameKey(name))) ?? null;
}

export function collectReferencedCredentialNames(plan: Pick<TestPlanRecord, 'steps'>): string[] {
  const names = loginStepsOf(plan).flatMap(step => {
    const role = typedCredentialRole(step);
    if (role !== null) return [role];
    return [...findQuotedCredentials(step.text).map(({ name }) => name), ...findUnquotedEmails(step.text)];
  });
  return uniqueNamesExcept(names, []);
}

/** Without blank names, without repeats, and in the order given. */
export function uniqueNamesExcept(names: readonly unknown[], excluded: readonly unknown[]): string[] {
  const taken = new Set(excluded.filter(isName).map(credentialNameKey));
  return names.filter(isName).filter(name => {
    const key = credentialNameKey(name);
    if (taken.has(key)) return false;
    taken.add(key);
    return true;
  });
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

export function quoteNames(names: readonly string[]): string {
  return names.map(name => `"${name.trim()}"`).join(', ');
}
