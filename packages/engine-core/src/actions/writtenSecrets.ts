// Agents write passwords out in their own calls: as typed text, inside a request's body, in an address or a script, and
// again where they explain the step. The call itself needs them; what is stored, shown or logged of it must not hold them.

import { isEmailLike, isPasswordField, writtenText } from '../accounts/testingEmailPolicy.ts';
import type { EnvStateMetadata } from '../contracts/browserService.ts';
import { looksLikeSecretValue } from '../plans/verbatimText.ts';
import { SENSITIVE_KEYS } from '../sinks/sinkEvents.ts';

const REDACTED = '[REDACTED]';

/** What is known of a write once it was tried. */
type TriedWrite = Pick<EnvStateMetadata, 'inputType' | 'error'>;

/** All secrets that the arguments hold. The kind of the field is known only once the page has been touched. */
export function secretsInCall(
  actionName: string,
  args: Record<string, unknown>,
  tried?: TriedWrite,
): string[] {
  const typed = typedSecret(actionName, args, tried);
  return [
    ...(typed === undefined ? [] : [typed]),
    ...(actionName === 'run_js' ? secretsInScript(args.code) : []),
    ...Object.values(args).flatMap(namedSecrets),
  ];
}

/** The typed text when it is a secret. Without the page's word on the field, the agent's own have to do. */
export function typedSecret(
  actionName: string,
  args: Record<string, unknown>,
  { inputType, error }: TriedWrite = {},
): string | undefined {
  const text = writtenText(actionName, args);
  if (typeof text !== 'string' || text === '') return undefined;
  if (looksLikeSecretValue(text)) return text;
  if (inputType) return isPasswordField({ inputType }) ? text : undefined;
  const { label, intent: matchedLabel } = args;
  const isUnseenField = Boolean(error) && !label;
  const isSecret = isUnseenField || isPasswordField({ label, matchedLabel });
  return isSecret && !isEmailLike(text) ? text : undefined;
}

// Page texts and scripts of any length come by here, so every repetition has a limit or a single way to match.
const SECRET_NAMES = [...SENSITIVE_KEYS, 'passcode', 'passphrase', 'passwd', 'pwd'].join('|');
const named = (rest: string): RegExp => new RegExp(`(?:${SECRET_NAMES})[\\w-]{0,40}${rest}`, 'gi');
const LITERAL = String.raw`(?<quote>["'\x60])(?<secret>(?:\\.|(?!\k<quote>)[^\\])*)\k<quote>`;

const NAMED_SECRETS = [
  // password: "…", also as JSON and as an assignment
  named(String.raw`["'\x60]?\]?\s{0,9}[:=]\s{0,9}${LITERAL}`),
  // JSON inside a literal
  named(String.raw`\\"\s{0,9}:\s{0,9}\\"(?<secret>[^"\\]*)`),
  // password=…&
  named(String.raw`=(?<secret>[^\s&#;,"'\x60]+)`),
  // https://name:password@host
  /:\/\/[^\s/:@]{0,100}:(?<secret>[^\s/@]{1,200})@/g,
];
/** `setItem("token", "…")` */
const NAMED_ARGUMENT = named(String.raw`["'\x60]\s{0,9},\s{0,9}${LITERAL}`);
const ANY_LITERAL = new RegExp(String.raw`(?<sign>[=,:]?)\s{0,9}${LITERAL}`, 'g');
const SHORTEST_IN_SCRIPT = 4;
/** The browser runs none as long as this, so nobody misses it in the record. */
const LONGEST_SEARCHED_SCRIPT = 10_000;

const namedSecrets = (text: unknown): string[] =>
  typeof text === 'string' ? NAMED_SECRETS.flatMap(pattern => secretsOf(text.matchAll(pattern))) : [];

function secretsInScript(code: unknown): string[] {
  if (typeof code !== 'string') return [];
  if (code.length > LONGEST_SEARCHED_SCRIPT) return [code];
  const handedToNames = secretsOf(code.matchAll(NAMED_ARGUMENT));
  if (!isPasswordField({ label: code })) return handedToNames;
  // It deals with a password field: each text that it assigns or hands on may be the password.
  const handedOn = [...code.matchAll(ANY_LITERAL)].filter(literal => literal.groups?.sign);
  return [...handedToNames, ...secretsOf(handedOn).filter(text => text.length >= SHORTEST_IN_SCRIPT)];
}

const secretsOf = (matches: Iterable<RegExpExecArray>): string[] =>
  [...matches].flatMap(({ groups }) => groups?.secret || []);

/** A copy in which no text, at any depth, holds one of the secrets or names another. */
export function hideSecrets<Value>(value: Value, secrets: Iterable<string>): Value {
  const longestFirst = [...new Set(secrets)].sort((one, other) => other.length - one.length);
  const hide = (part: unknown): unknown => {
    if (typeof part === 'string') return hideNamedSecrets(longestFirst.reduce(hideSecret, part));
    if (Array.isArray(part)) return part.map(hide);
    if (typeof part !== 'object' || part === null) return part;
    return Object.fromEntries(Object.entries(part).map(([key, member]) => [key, hide(member)]));
  };
  return hide(value) as Value;
}

/** Outlines are evidence, and a word of the page may also be a password: only what stands in a field is hidden. */
export function hideSecretsInFields(outline: string, secrets: Iterable<string>): string {
  const hideInLine = (line: string) =>
    /^\s*- (?:textbox|searchbox|combobox)\b/.test(line) ? hideSecrets(line, secrets) : line;
  return outline.split('\n').map(hideInLine).join('\n');
}

function hideNamedSecrets(text: string): string {
  return NAMED_SECRETS.reduce(
    (shown, pattern) =>
      shown.replace(pattern, (match: string, ...details) => {
        const { secret } = details.at(-1) as { secret: string };
        if (!secret) return match;
        const start = match.lastIndexOf(secret);
        return match.slice(0, start) + REDACTED + match.slice(start + secret.length);
      }),
    text,
  );
}

function hideSecret(text: string, secret: string): string {
  const inJson = JSON.stringify(secret).slice(1, -1);
  return hideWord(hideWord(text, secret), inJson);
}

/** A short secret may be a part of ordinary words. */
export const SHORTEST_DISTINCT_SECRET = 6;

function hideWord(text: string, word: string): string {
  if (word.length >= SHORTEST_DISTINCT_SECRET) return text.replaceAll(word, REDACTED);
  return text.split(word).reduce((before, after) => {
    const isPartOfWord = /[\p{L}\p{N}]$/u.test(before.slice(-2)) || /^[\p{L}\p{N}]/u.test(after);
    return before + (isPartOfWord ? word : REDACTED) + after;
  });
}
