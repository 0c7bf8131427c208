// The project's test accounts on their way into a session. Models see names and logins; secrets go to the browser
// service alone.
import { type ChatSession, credentialNameKey, type SessionConfig } from '@zorvanta/shared-types';
import type { BaseDeps } from '../contracts/runtime.ts';
import type { CredentialSummary, ISecretsService } from '../contracts/services.ts';
import { looksLikeSecretValue } from '../plans/verbatimText.ts';
import { isEmailLike } from './testingEmailPolicy.ts';

export type CredentialForLoginPolicy = CredentialSummary & { secret?: string };

/** Lets the session's browser type secrets by the name of their credential. */
export async function seedSessionCredentials(
  sessionId: string,
  projectId: string,
  { secretsService, computerUseService }: Pick<BaseDeps, 'secretsService' | 'computerUseService'>,
): Promise<void> {
  if (!secretsService?.getProjectCredentialsWithSecrets || !computerUseService?.seedCredentials) return;
  try {
    const credentials = await secretsService.getProjectCredentialsWithSecrets(projectId);
    if (credentials.length > 0) await computerUseService.seedCredentials(sessionId, credentials);
  } catch {
    // A tool that needs a credential will say that there is none; everything else can be tested.
  }
}

/** With secrets where they can be had, because a secret may hold an account's login. */
export async function listProjectCredentialsForLoginPolicy(
  projectId: string,
  secretsService: ISecretsService | undefined,
): Promise<CredentialForLoginPolicy[]> {
  try {
    const credentials = await secretsService?.getProjectCredentialsWithSecrets?.(projectId);
    if (Array.isArray(credentials)) return credentials;
  } catch {
    // The names and logins alone still tell most identities.
  }
  return (await secretsService?.listProjectCredentials?.(projectId)) ?? [];
}

/** Whether the text means this account, by its name or by its login. No text means none, also where an account has no login. */
export function meansAccount(text: string, { name, login = '' }: CredentialSummary): boolean {
  const meant = credentialNameKey(text);
  return meant !== '' && [name, login].map(credentialNameKey).includes(meant);
}

/** Somebody may sign in as "admin" while another account is called so. Passwords are looked up by name, so that one is meant. */
export const accountOf = <Account extends CredentialSummary>(
  text: string,
  accounts: readonly Account[],
): Account | undefined =>
  accounts.find(({ name }) => meansAccount(text, { name })) ??
  accounts.find(each => meansAccount(text, each));

// ---- Names

/** The login that is typed with its secret. */
export const signsInAs = ({ name, login }: CredentialSummary, text: string): boolean =>
  credentialNameKey(login?.trim() || name) === credentialNameKey(text);

/**
 * Under which name the project keeps the account of this login. Somebody else may be called so, and where "Staging admin" and
 * "Live admin" share it, the login alone means neither.
 */
export function nameForLogin(login: string, accounts: readonly CredentialSummary[]): string {
  const names = new Set(accounts.flatMap(each => (signsInAs(each, login) ? each.name : [])));
  const own = [...names].find(name => credentialNameKey(withoutNumber(name)) === credentialNameKey(login));
  const [only] = names.size === 1 ? names : [];
  return own ?? only ?? freeName(login, accounts);
}

/** "password", or else "password (2)". What somebody signs in as is taken, too: by that name theirs would be replaced. */
export function freeName(wanted: string, accounts: readonly CredentialSummary[]): string {
  const taken = new Set(accounts.flatMap(({ name, login = '' }) => [name, login].map(credentialNameKey)));
  let name = wanted;
  for (let number = 2; taken.has(credentialNameKey(name)); number++) name = `${wanted} (${number})`;
  return name;
}

/** "dana (2)" is a password that a test sets for the login "dana": to change hers, or to register her. */
export const withoutNumber = (name: string): string => name.replace(/ \(\d+\)$/, '');

export const isFurtherPassword = ({ name, login }: CredentialSummary): boolean =>
  !login?.trim() && withoutNumber(name) !== name;

/** What agents type with its secret. Nothing for a mere "password", of which nobody has said whose it is. */
export const loginOf = ({ name, login }: CredentialSummary): string =>
  login?.trim() || (SECRET_NAME.test(name) ? '' : withoutNumber(name));

/** The names of all passwords of a login: the account's own, then the others, the newest first. */
export function passwordsFor(login: string, accounts: readonly CredentialSummary[]): string[] {
  const further = accounts
    .flatMap(each => (isFurtherPassword(each) ? each.name : []))
    .filter(name => signsInAs({ name: withoutNumber(name) }, login))
    .toSorted((one, other) => other.localeCompare(one, 'en', { numeric: true }));
  return [...accounts.flatMap(each => (signsInAs(each, login) ? each.name : [])), ...further];
}

/** The names of the other passwords with which the same login gets in. Plans may name any of them. */
export function otherPasswordsOf(account: string, accounts: readonly CredentialSummary[]): string[] {
  const owner = accounts.find(({ name }) => credentialNameKey(name) === credentialNameKey(account));
  const login = owner?.login?.trim() || withoutNumber(account);
  return passwordsFor(login, accounts).filter(name => name !== owner?.name);
}

// ---- Login identities

/** "Admin password", "Key for the shop", but not "token-tester": that one is somebody. */
const SECRET_NAME =
  /\b(?:pass(?:word|code|phrase)?|pwd|pin|otp|mfa|2fa|totp|secret|token|key|credentials?)(?:(?: \(\d+\))?$| (?:for|of) )/i;
/** The secret of a credential with such a name is a login. "demo-account" is the name of an account. */
const LOGIN_LABEL =
  /(?<!\p{L})(?:e-?mail(?: address)?|user ?name|user[ _-]?id|identifier)$|^(?:log[ -]?in|account|handle)$/iu;

/** Some projects keep the login as a credential of its own, beside its password. */
export const isLoginAlone = ({ name, login }: CredentialSummary): boolean =>
  !login?.trim() && LOGIN_LABEL.test(withoutNumber(name));

const IN_NO_LOGIN = /[!#$%&*?^]/;

/** Everybody may see that one. */
export const isLogin = (
  { loginCredentialIdentities = [] }: Pick<SessionConfig, 'loginCredentialIdentities'>,
  secret: string,
): boolean => loginCredentialIdentities.includes(secret.trim().toLowerCase()) || isEmailLike(secret);

/** Tells the accounts' own logins from addresses that an agent made up. */
export function applyLoginCredentialIdentities(
  { config }: Pick<ChatSession, 'config'>,
  credentials: readonly CredentialForLoginPolicy[],
): void {
  if (!config) return;
  const identities = deriveLoginCredentialIdentities(credentials);
  config.loginCredentialIdentities = identities;
  config.hasProvisionedLoginIdentity = identities.length > 0;
}

export function deriveLoginCredentialIdentities(credentials: readonly CredentialForLoginPolicy[]): string[] {
  const identities = credentials
    .flatMap(identityCandidates)
    .filter(value => isEmailLike(value) || !looksLikeSecretValue(value))
    .map(value => value.trim().toLowerCase());
  return [...new Set(identities)].filter(Boolean);
}

/**
 * An account without a login of its own may be named by it, or keep it in its secret, as one named "Email" does. Next to
 * a login the secret is a password, and this list is stored with the session.
 */
function identityCandidates({ name: given, login, secret = '' }: CredentialForLoginPolicy): string[] {
  const secretAddress = isEmailLike(secret) ? [secret] : [];
  if (login?.trim()) return [login, ...secretAddress];
  const name = withoutNumber(given);
  if (isEmailLike(name)) return [name, ...secretAddress];
  if (SECRET_NAME.test(name)) return secretAddress;
  return LOGIN_LABEL.test(name) && !IN_NO_LOGIN.test(secret) ? [secret] : [name, ...secretAddress];
}
