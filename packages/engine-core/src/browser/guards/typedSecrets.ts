import { isCommonWord } from '../../accounts/commonWords.ts';
import {
  isDistinct,
  type StoredSecret,
  withoutDistinct,
  withoutNames,
} from '../../accounts/typedAccounts.ts';
import { mapTexts, REDACTED, SHORTEST_DISTINCT_SECRET, withoutSecret } from '../../sinks/hiding.ts';
import { inOneLine } from './quote.ts';

/** Shorter ones turn up anywhere. */
const SHORTEST_WORD = 4;

interface TypedSecret {
  secret: string;
  /** In each way in which pages repeat it. */
  forms: string[];
}

/** The stored secrets that the service has typed. Pages repeat them, and no agent must learn them. In memory only. */
export class TypedSecrets {
  private readonly byName = new Map<string, TypedSecret>();

  /** `shownBefore` is what the page said by itself: a password that is one of its words hides nothing but itself. */
  add(name: string, secret: string, shownBefore: string): void {
    if (this.byName.get(name)?.secret === secret) return;
    const isWordOfPage = shownBefore.toLowerCase().includes(secret.toLowerCase());
    this.byName.set(name, { secret, forms: isWordOfPage ? [] : formsOf(secret) });
  }

  get all(): string[] {
    return [...this.byName.values()].map(({ secret }) => secret);
  }

  /** Whether this is the content of a field that holds one. */
  isIn(text: string): boolean {
    return this.all.some(
      secret => text === secret || (secret.length >= SHORTEST_DISTINCT_SECRET && text.includes(secret)),
    );
  }

  /** The same value without them, in whatever text of it they stand. */
  hideIn<Value>(value: Value): Value {
    return this.byName.size === 0 ? value : mapTexts(value, text => this.hideInText(text));
  }

  private hideInText(text: string): string {
    let shown = text;
    for (const { secret, forms } of this.byName.values()) {
      if (text === secret || text === JSON.stringify(secret)) return REDACTED;
      for (const form of forms) if (shown.includes(form)) shown = withoutSecret(shown, form);
    }
    return shown;
  }
}

/** A page may show one of the project's passwords before anybody has typed it there, as long as the browser is signed in. */
export function withoutStored<Value>(value: Value, stored: readonly StoredSecret[]): Value {
  const hidden = withoutNames(stored, stored).flatMap(({ name, secret }) =>
    isDistinct(secret) && !isForTrials(secret)
      ? formsOf(secret).map(form => ({ form, standIn: describeStored(name) }))
      : [],
  );
  if (hidden.length === 0) return value;
  return mapTexts(value, text =>
    hidden.reduce((rest, { form, standIn }) => withoutDistinct(rest, form, standIn), text),
  );
}

/** Some projects keep user names and the like there, which apps may show. Stands within quotes, in outlines and in data. */
const describeStored = (name: string): string =>
  `(here stands the project credential ${name.replace(/["\\\p{Cc}]+/gu, ' ')})`;

/** "test123" and "123456" are what agents enter anywhere, and have to find again. */
const isForTrials = (text: string): boolean => /^\p{L}*\d*$/u.test(text) && isCommonWord(text);

function formsOf(secret: string): string[] {
  if (secret.length < SHORTEST_WORD) return [];
  const [, inForm = secret] = new URLSearchParams({ secret }).toString().split('=');
  const asJson = JSON.stringify(secret).slice(1, -1);
  const all = [secret, asJson, inOneLine(secret), encodeURIComponent(secret), encodeURI(secret), inForm];
  return [...new Set(all)].filter(Boolean).sort((one, other) => other.length - one.length);
}
