// Secrets that a text gives away itself, because it names them: `"password": "…"`, `access_token=…`, `//ann:…@host`.
import { mapTexts, REDACTED } from '../sinks/hiding.ts';
import { SENSITIVE_KEYS } from '../sinks/sinkEvents.ts';

const NAME = `(?:${[...SENSITIVE_KEYS, 'passcode', 'passphrase', 'passwd', 'pwd'].join('|')})`;
// Page texts and scripts of any length come by here, so every repetition has a limit or a single way to match.
const NAMED = [
  String.raw`(?<=${NAME}[\w-]{0,40}\\?["'\x60]?\]?\s{0,9}[:=]\s{0,9}(?<quote>["'\x60]))(?:\\.|(?!\k<quote>)[^\\])+`,
  String.raw`(?<=${NAME}[\w-]{0,40}\\"\s{0,9}:\s{0,9}\\")[^"\\]+`,
  String.raw`(?<=${NAME}[\w-]{0,40}=)[^\s&#;,"'\x60]+`,
  String.raw`(?<=://[^\s/:@]{0,100}:)[^\s/@]{1,200}(?=@)`,
];
const NAMED_SECRET = new RegExp(NAMED.join('|'), 'gi');

export const namedSecretsIn = (text: string): string[] => text.match(NAMED_SECRET) ?? [];

export const replaceNamedSecrets = (text: string, standIn: (secret: string) => string): string =>
  text.replace(NAMED_SECRET, secret => standIn(secret));

/** A copy in which no text, at any depth, names a secret. */
export const withoutNamedSecrets = <Value>(value: Value): Value =>
  mapTexts(value, text => replaceNamedSecrets(text, () => REDACTED));

// ---- Scripts

const ASSIGNED_OR_HANDED_ON = /(?<=[=,:]\s{0,9}(?<quote>["'`]))(?:\\.|(?!\k<quote>)[^\\]){4,}/g;
const DEALS_WITH_SECRETS = new RegExp(NAME, 'i');
/** The browser runs none as long as this, so nobody misses it in the record. */
const LONGEST_SEARCHED_SCRIPT = 10_000;

/** A script that fills a password field need not name the password: each text that it hands on may be it. */
export function secretsInScript(code: string): string[] {
  if (code.length > LONGEST_SEARCHED_SCRIPT) return [code];
  return DEALS_WITH_SECRETS.test(code) ? (code.match(ASSIGNED_OR_HANDED_ON) ?? []) : [];
}
