import type { SessionConfig } from '@zorvanta/shared-types';
import { isLogin } from '../../accounts/projectCredentials.ts';
import { escapeForPattern } from '../../accounts/testingEmailPolicy.ts';
import { type StoredSecret, withoutDistinct, withoutNames } from '../../accounts/typedAccounts.ts';
import { replaceNamedSecrets } from '../../actions/namedSecrets.ts';
import { mapTexts, SHORTEST_DISTINCT_SECRET } from '../../sinks/hiding.ts';
import { READABLE_SECRET } from '../capture/maskPasswords.ts';
import { inOneLine } from './quote.ts';

/** Where a secret was typed. */
export interface SecretField {
  /** As people and agents read it. */
  name: string;
  /** As its form calls it, which may put the secret into an address. */
  sentAs?: string;
}

interface TypedSecret extends StoredSecret {
  field: SecretField | undefined;
}

/** The stored secrets that the service has typed. Pages repeat them, and no agent must learn them. In memory only. */
export class TypedSecrets {
  private readonly byName = new Map<string, TypedSecret>();

  add(name: string, secret: string, field?: SecretField): void {
    this.byName.set(name, { name, secret, field });
  }

  get all(): string[] {
    return [...this.byName.values()].map(({ secret }) => secret);
  }

  /** Whether this is the content of a field that holds one. Other fields may well say "admin". */
  isIn(text: string, fieldName?: string): boolean {
    return [...this.byName.values()].some(({ secret, field }) =>
      text === secret
        ? (fieldName && fieldName === field?.name) || !(/\p{L}/u.test(secret) && isForTrials(secret))
        : standsOut(secret) && text.includes(secret),
    );
  }

  /** The same value without them, in whatever text of it they stand. */
  hideIn<Value>(
    value: Value,
    { spelledOutCredentials = [] }: KnownSecrets = {},
    describe: StandIn = describeStored,
  ): Value {
    const hidden = [...this.byName.values()].filter(({ name }) => !spelledOutCredentials.includes(name));
    if (hidden.length === 0) return value;
    return mapTexts(withoutStored(value, hidden, {}, describe), text =>
      hidden.reduce((rest, each) => withoutNamed(rest, each, describe), text),
    );
  }
}

/** Also a mere word is hidden where it is certainly the password: behind the name of its field, or of any secret. */
function withoutNamed(text: string, { name, secret, field }: TypedSecret, describe: StandIn): string {
  if (!text.includes(secret)) return text;
  const standIn = describe(name, secret);
  const rest = replaceNamedSecrets(text, found => (found === secret ? standIn : found));
  if (!field?.sentAs) return rest;
  const parameter = new URLSearchParams({ [field.sentAs]: '' }).toString();
  const sent = new RegExp(
    `(?<=[?&]${escapeForPattern(parameter)})${escapeForPattern(secret)}(?![^&#\\s"'<>])`,
    'g',
  );
  return rest.replace(sent, () => standIn);
}

/** What a text gets in place of a secret of this name. */
type StandIn = (name: string, hidden: string) => string;

/** What an agent has read or may read anyway. */
export type KnownSecrets = Pick<SessionConfig, 'loginCredentialIdentities' | 'spelledOutCredentials'>;

/**
 * A page may show the project's passwords whether or not anybody has typed them there. Mere words stay: "admin" is also
 * somebody's role, and nobody could check what the page says of it.
 */
export function withoutStored<Value>(
  value: Value,
  stored: readonly StoredSecret[],
  known: KnownSecrets = {},
  describe: StandIn = describeStored,
): Value {
  const { spelledOutCredentials = [] } = known;
  const hidden = withoutNames(stored, stored).flatMap(({ name, secret }) =>
    standsOut(secret) && !isLogin(known, secret) && !spelledOutCredentials.includes(name)
      ? [
          ...formsOf(secret).map(form => ({ form, hide: withoutDistinct })),
          ...inBase64(secret).map(form => ({ form, hide: withoutPart })),
        ].map(each => ({ ...each, standIn: describe(name, each.form) }))
      : [],
  );
  if (hidden.length === 0) return value;
  return mapTexts(value, text =>
    hidden.reduce((rest, { hide, form, standIn }) => hide(rest, form, standIn), text),
  );
}

const withoutPart = (text: string, part: string, standIn: string): string =>
  text.replaceAll(part, () => standIn);

/**
 * Agents, judges and users read this, and none of them may take it for the page's own words. Stands within quotes, in
 * outlines and in data.
 */
const describeStored = (name: string): string =>
  `(the app shows the project credential ${name.replace(/["\\\p{Cc}]+/gu, ' ')} here, left out of this text)`;

/** How a text says that it leaves one out. */
const STAND_IN = new RegExp(
  `${describeStored('|').split('|').map(escapeForPattern).join('.*?')}|${escapeForPattern(READABLE_SECRET)}`,
  'g',
);
export const standInsIn = (text: string): string[] => text.match(STAND_IN) ?? [];

/** Who sees only the picture would blame the app. */
export const describeBox = (standIn: string): string =>
  `A gray box in the picture is no fault of the app: ${standIn}`;

/** "test123" and "123456" are what agents enter anywhere, and have to find again. */
const isForTrials = (text: string): boolean =>
  /^(?:abc|admin|demo|guest|pass(?:word)?|qwerty|test|user)?\d*$/i.test(text);

/** "kettle" and "Berlin" */
const MERE_WORD = /^(?:\p{Lu}?\p{Ll}{1,11}|\p{Lu}{1,12})$/u;

const standsOut = (secret: string): boolean =>
  secret.length >= SHORTEST_DISTINCT_SECRET && !MERE_WORD.test(secret) && !isForTrials(secret);

function formsOf(secret: string): string[] {
  const [, inForm = secret] = new URLSearchParams({ secret }).toString().split('=');
  const asJson = JSON.stringify(secret).slice(1, -1);
  const inAddress = [encodeURIComponent(secret), encodeURI(secret), inForm];
  const all = [secret, asJson, inOneLine(secret), ...inAddress, ...inMarkup(secret)];
  return [...new Set(all)].filter(Boolean).sort((one, other) => other.length - one.length);
}

/** Scripts read the source of pages, where fields of many apps repeat what they hold. Servers write more as entities. */
const inMarkup = (secret: string): string[] =>
  [/[&<>]/g, /[&<>"]/g, /[&<>"']/g].map(special =>
    secret.replace(special, character => `&${ENTITIES[character]};`),
  );
const ENTITIES: Record<string, string> = { '&': 'amp', '<': 'lt', '>': 'gt', '"': 'quot', "'": '#39' };

/** One of these is a part of each Base64 text that holds the secret, whatever stands before it: "Basic ZGFuYTpzZWNyZXQ=" */
function inBase64(secret: string): string[] {
  const bytes = new TextEncoder().encode(secret);
  return [0, 1, 2].map(before =>
    btoa(String.fromCharCode(...new Uint8Array(before), ...bytes)).slice(
      Math.ceil((before * 4) / 3),
      Math.floor(((before + bytes.length) * 4) / 3),
    ),
  );
}
