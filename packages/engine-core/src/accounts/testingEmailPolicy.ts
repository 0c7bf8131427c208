// Which e-mail address a session's agents sign up with, and when it takes the place of an address they type.
// Nothing here calls `extractFirstEmail`.
import type { SessionConfig, TestingEmailPolicy } from '@zorvanta/shared-types';
import { credentialGuardEnabled } from '../ground/featureFlags.ts';
import { newTimestamp, type TokenValues } from '../ground/textTokens.ts';
import { textOf } from '../reading/words.ts';
import { ACCOUNT_WORDS } from './accountWords.ts';
import { describesLoginIdentityFailure, indicatesEmailVerificationIntent } from './testingEmailIntent.ts';

type Config = Partial<SessionConfig> | null | undefined;

/** Stands for the session's testing address in saved plans, so that every replay gets a fresh one. */
export const TEST_EMAIL_TOKEN = '{{unique-email}}';
/** How older plans write the token. */
export const LEGACY_TEST_EMAIL_MARKER = 'TEST_EMAIL';

const TEST_EMAIL_TOKEN_PATTERN = /^\{\{\s*unique-email\s*\}\}$/i;

// ---- The policy and its addresses ----

/** A new alias of the given inbox each time, so that no run reads the mail of an earlier one. */
export function createTestingEmailPolicy(
  address: string,
  _sessionId: string,
  { canCheckInbox }: { canCheckInbox: boolean },
): TestingEmailPolicy | null {
  const inboxEmail = normalizeEmail(address);
  if (!isEmailLike(inboxEmail)) return null;
  const [localPart, domain] = inboxEmail.split('@');
  const canonicalEmail = localPart.includes('+')
    ? inboxEmail
    : `${localPart}+${newTimestamp().toString(36)}@${domain}`;
  return { enabled: true, canonicalEmail, inboxEmail, canCheckInbox, source: 'environment' };
}

export function getTestingEmailPolicy(config: Config): TestingEmailPolicy | null {
  const policy = config?.testingEmailPolicy;
  return policy?.enabled === true && isEmailLike(policy.canonicalEmail) ? policy : null;
}

export function getUserProvidedTestEmail(config: Config): string | null {
  const email = normalizeEmail(config?.userProvidedTestEmail);
  return isEmailLike(email) ? email : null;
}

/** The address to type: the user's own wins over the policy's. */
export function getActiveTestEmail(config: Config): string | null {
  return getUserProvidedTestEmail(config) ?? getCanonicalTestingEmail(config);
}

/** For `resolveTokens`. */
export const tokenValuesOf = (config: Config, timestamp: number): TokenValues => ({
  timestamp,
  email: getActiveTestEmail(config) ?? undefined,
});

/** The address whose inbox the system can read, also while the user's own address is the one to type. */
export function getCanonicalTestingEmail(config: Config): string | null {
  return getTestingEmailPolicy(config)?.canonicalEmail ?? null;
}

/** Mail to the user's own address is the user's to read. */
export const hasReadableInbox = (config: Config): boolean =>
  getTestingEmailPolicy(config)?.canCheckInbox === true && getUserProvidedTestEmail(config) === null;

export function hasEmailVerificationCapability(config: Config): boolean {
  const capabilities = config?.availableCapabilities?.capabilities ?? [];
  return capabilities.includes('email_verification') && getTestingEmailPolicy(config)?.canCheckInbox === true;
}

// ---- Values and fields. Hints come from models and pages, so anything but a text counts as absent. ----

/** The longest address that mail servers accept; the limit also keeps the patterns fast on long texts. */
const MAX_EMAIL_LENGTH = 320;
/** But "P@ssw0rd.2026" is a password. */
const EMAIL_LIKE = /^[^\s@]+@(?:(?:[\p{L}\d_-]+\.)+(?:\p{L}+|xn--[a-z\d-]+)|(?:\d+\.){3}\d+)$/iu;
// The look-behind starts the search at the first letter of a word only: without it, long texts take forever.
const EMAIL_IN_TEXT = /(?<![a-z0-9._%+-])[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}/i;

const EMAIL_HINT = /\be-?mail\b/i;
const IDENTITY_HINT = /\b(?:username|user name|login|identifier)\b/i;
const PASSWORD_HINT = new RegExp(`password|passcode|pwd|${ACCOUNT_WORDS.password}`, 'iu');

export function isEmailLike(value: unknown): value is string {
  const text = textOf(value).trim();
  return text.length <= MAX_EMAIL_LENGTH && EMAIL_LIKE.test(text);
}

export function normalizeEmail(value: unknown): string {
  return textOf(value).trim().toLowerCase();
}

export function extractFirstEmail(text: unknown): string | null {
  const found = EMAIL_IN_TEXT.exec(textOf(text));
  return found && normalizeEmail(found[0]);
}

export function isTestEmailMarker(value: unknown): boolean {
  const text = textOf(value).trim();
  return text === LEGACY_TEST_EMAIL_MARKER || TEST_EMAIL_TOKEN_PATTERN.test(text);
}

export const hasEmailFieldHint = (...values: unknown[]): boolean => anyMatches(EMAIL_HINT, values);
export const hasIdentityFieldHint = (...values: unknown[]): boolean => anyMatches(IDENTITY_HINT, values);

/** What is known about the field that an agent writes to. */
export interface FieldHints {
  /** The input's type attribute. */
  inputType?: unknown;
  /** As the agent named the field. */
  label?: unknown;
  /** As the page names it. */
  matchedLabel?: unknown;
}

export function isPasswordField({ inputType, label, matchedLabel }: FieldHints): boolean {
  return isInputType(inputType, 'password') || anyMatches(PASSWORD_HINT, [label, matchedLabel]);
}

/** Whether the value is the login of one of the project's stored accounts. */
export function matchesLoginCredentialIdentity(value: unknown, config: Config): boolean {
  const identity = normalizeEmail(value);
  const identities: unknown = config?.loginCredentialIdentities;
  return (
    identity !== '' &&
    Array.isArray(identities) &&
    identities.some(known => normalizeEmail(known) === identity)
  );
}

export function isThirdPartyAuthOrigin(pageUrl: unknown, appUnderTestUrl: unknown): boolean {
  const page = originOf(pageUrl);
  const app = originOf(appUnderTestUrl);
  return page !== null && app !== null && page !== app;
}

// ---- Writing ----

/** A text that an agent is about to write, with all that tells what the field is for. */
export interface FieldWrite extends FieldHints {
  config: Config;
  text: unknown;
  /** What the agent says the action is for, and the screen it believes to be on. */
  intent?: unknown;
  screen?: unknown;
  stepText?: unknown;
}

/**
 * Whether the active testing address is to be written in place of the text. Only addresses are replaced: a text
 * that is none, or an empty one, is how an agent tests what the form says about wrong input.
 */
export function shouldNormalizeTestingEmailWrite(
  write: FieldWrite & { isThirdPartyOrigin?: boolean },
): boolean {
  if (getActiveTestEmail(write.config) === null || write.isThirdPartyOrigin || isPasswordField(write))
    return false;
  return isTestEmailMarker(write.text) || (writesInventedAddress(write) && isForSignUp(write));
}

/** Puts the active testing address where the arguments hold its marker. Changes the arguments in place. */
export function normalizeTestingEmailWrite<Args extends Record<string, unknown>>(
  actionName: string,
  args: Args,
  config: Config,
): Args {
  const argument = WRITTEN_ARGUMENT.get(actionName);
  const email = getActiveTestEmail(config);
  if (argument && email && isTestEmailMarker(args[argument])) Object.assign(args, { [argument]: email });
  return args;
}

/** A marker that nothing could replace must not reach the app: its refusal would look like a defect. */
export function requireTestingEmail(actionName: string, args: Record<string, unknown>): void {
  if (isTestEmailMarker(writtenText(actionName, args)))
    throw new Error('This session has no testing e-mail address to type');
}

/**
 * Whether a discovery run must leave this field alone: it maps sign-up forms and never fills them in. The field
 * alone decides, because discovery agents have no testing address.
 */
export function shouldBlockDiscoveryEmailWrite({
  actionName,
  text,
  value,
  ...hints
}: Omit<FieldWrite, 'text'> & { actionName: string; text?: unknown; value?: unknown }): boolean {
  const argument = WRITTEN_ARGUMENT.get(actionName);
  if (hints.config?.isDiscoveryRun !== true || !argument) return false;
  const write = { ...hints, text: argument === 'text' ? text : value };
  if (isPasswordField(write)) return false;
  return (
    isTestEmailMarker(write.text) ||
    writesInventedAddress(write) ||
    (isEmailField(write) && !isIntended(write))
  );
}

/** The actions that write a text of the agent's own, with the argument that holds it. */
export const WRITTEN_ARGUMENT: ReadonlyMap<string, 'text' | 'value'> = new Map([
  ['type_text_at', 'text'],
  ['set_focused_input_value', 'value'],
  ['mobile_type_text', 'text'],
]);

/** The text that an action writes into a field; nothing for all other actions. */
export function writtenText(actionName: string, args: Record<string, unknown>): unknown {
  const argument = WRITTEN_ARGUMENT.get(actionName);
  return argument && args[argument];
}

function writesInventedAddress(write: FieldWrite): boolean {
  if (!isEmailLike(write.text) || isIntended(write) || isSearchField(write)) return false;
  const { label, matchedLabel, intent, screen, stepText } = write;
  const hints = [label, matchedLabel, intent, screen, stepText];
  return isEmailField(write) || hasEmailFieldHint(...hints) || hasIdentityFieldHint(...hints);
}

/** Addresses are also searched for, invited, written to and tried out at the login, and there another one is wrong. */
function isForSignUp({ label, matchedLabel, intent, screen, stepText }: FieldWrite): boolean {
  const aboutField = [label, matchedLabel, intent, screen];
  if (indicatesEmailVerificationIntent(...aboutField)) return true;
  return !anyMatches(OTHER_PURPOSE, aboutField) && indicatesEmailVerificationIntent(stepText);
}

const OTHER_PURPOSE =
  /\b(?:log ?in|sign ?in|invit\w*|share|recipient|colleague|team ?mate|friend|customer|contact|forward|anmeld\w*|einlad\w*|connexion|iniciar sesi[óo]n)\b/i;

const SEARCH = /\b(?:search\w*|find|filter\w*|look ?up|such\w*|recherche\w*|busca\w*)\b/i;

const isSearchField = ({ inputType, label, matchedLabel }: FieldHints): boolean =>
  isInputType(inputType, 'search') || anyMatches(SEARCH, [label, matchedLabel]);

function isEmailField({ inputType, label, matchedLabel }: FieldHints): boolean {
  return isInputType(inputType, 'email') || hasEmailFieldHint(label, matchedLabel);
}

/** The project or the plan asks for exactly this text. */
function isIntended({ config, text, stepText }: FieldWrite): boolean {
  return matchesLoginCredentialIdentity(text, config) || stepTextSpecifiesWrittenEmail(stepText, text);
}

const UNIQUE_TOKEN_WITH_BLANKS = /\{\{\s*(timestamp|unique)\s*\}\}/gi;
const UNIQUE_TOKENS = /(?:\{\{(?:timestamp|unique)\}\})+/i;
const ADDRESS_WITH_TOKENS = /(?<![a-z0-9._%+{}-])[a-z0-9._%+{}-]+@[a-z0-9.{}-]+\.[a-z{}]{2,}/gi;

/** Whether the plan step spells out the written address, each of its tokens standing for any value. */
export function stepTextSpecifiesWrittenEmail(stepText: unknown, written: unknown): boolean {
  if (!isEmailLike(written)) return false;
  const addresses = textOf(stepText).replace(UNIQUE_TOKEN_WITH_BLANKS, '{{$1}}').match(ADDRESS_WITH_TOKENS);
  return (addresses ?? []).some(address => {
    const pattern = address.split(UNIQUE_TOKENS).map(escapeForPattern).join('[a-z0-9._-]+');
    return new RegExp(`^${pattern}$`, 'i').test(written.trim());
  });
}

// ---- Plans and issues ----

/** Puts the token where a plan names the canonical address, or an address made up at the same domain. */
export function tokenizeCanonicalTestingEmail<Text>(text: Text, config: Config): Text | string {
  const canonicalEmail = getCanonicalTestingEmail(config);
  if (typeof text !== 'string' || !canonicalEmail) return text;
  const domain = canonicalEmail.slice(canonicalEmail.indexOf('@'));
  const madeUp = `${LOCAL_PART_START}[a-z0-9._%+-]*\\{\\{\\s*[a-z0-9_-]+\\s*\\}\\}[a-z0-9._%+-]*`;
  return text
    .replace(new RegExp(escapeForPattern(canonicalEmail) + DOMAIN_END, 'gi'), TEST_EMAIL_TOKEN)
    .replace(new RegExp(madeUp + escapeForPattern(domain) + DOMAIN_END, 'gi'), TEST_EMAIL_TOKEN);
}

/** Whether the text names the canonical address or any other alias of its inbox. */
export function issueTextUsesCanonicalTestingIdentity(text: unknown, config: Config): boolean {
  const [localPart, domain] = (getCanonicalTestingEmail(config) ?? '').split('@');
  const inboxName = localPart.split('+')[0];
  if (!inboxName || !domain) return false;
  const alias = `${escapeForPattern(inboxName)}(?:\\+[^@\\s]+)?@${escapeForPattern(domain)}`;
  return new RegExp(LOCAL_PART_START + alias + DOMAIN_END, 'i').test(textOf(text));
}

/**
 * Whether an issue blames the site for not knowing an account that nobody ever created: the agent tried to sign in
 * with the testing address.
 */
export function shouldRejectFabricatedLoginIdentityIssue(issue: {
  text: unknown;
  config: Config;
  hasProvisionedLoginIdentity?: boolean;
  usedCanonicalEmailForAccountCreation?: boolean;
  taskText?: unknown;
}): boolean {
  const { text, config, taskText } = issue;
  return (
    credentialGuardEnabled() &&
    !issue.hasProvisionedLoginIdentity &&
    !issue.usedCanonicalEmailForAccountCreation &&
    getUserProvidedTestEmail(config) === null &&
    !issueTextUsesCanonicalTestingIdentity(taskText, config) &&
    issueTextUsesCanonicalTestingIdentity(text, config) &&
    describesLoginIdentityFailure(text)
  );
}

/** Keep a pattern from matching the tail of a longer name, or the head of a longer domain. */
const LOCAL_PART_START = '(?<![a-z0-9._%+-])';
const DOMAIN_END = '(?![a-z0-9-]|\\.[a-z0-9])';

function anyMatches(pattern: RegExp, values: unknown[]): boolean {
  return values.some(value => pattern.test(textOf(value)));
}

function isInputType(inputType: unknown, expected: string): boolean {
  return textOf(inputType).toLowerCase() === expected;
}

function originOf(url: unknown): string | null {
  const text = textOf(url);
  return URL.canParse(text) ? new URL(text).origin : null;
}

/** The text as a pattern in which every character stands for itself. */
export function escapeForPattern(text: string): string {
  // A hyphen has no other form that patterns of every kind take.
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replaceAll('-', '\\x2d');
}
