// No rule over wordings knows what a word of a message is: a password, a new one, or the number of an order. The rules here
// only find words that might be secrets, rather too many of them. Whoever may not read them finds gaps in their place.
import { findPlaces, IN_STEP, IN_TEXT, MAYBE } from './accountPlaces.ts';
import {
  speaksOfAccount,
  type TypedAccount,
  typedAccountsInAnswer,
  withoutAddresses,
  withoutPasswords,
  withoutTypedPasswords,
} from './typedAccounts.ts';
import { readWords, rowPattern, textOfWords } from './wordRow.ts';

export type PossibleSecret = Pick<TypedAccount, 'start' | 'secret'>;

/** Whoever pastes a log or a page has too many odd words to tell apart. */
export const LONGEST_READ = 4000;

/** In the order of the text. Plain words are some only in sentences about accounts. */
export function possibleSecretsIn(
  text: string,
  question = '',
  isAboutAccount = speaksOfAccount,
): PossibleSecret[] {
  if (text.length > LONGEST_READ) return [...typedAccountsInAnswer(question, text)];
  const given = withoutAddresses(text);
  const { signs, words } = readWords(given);
  const found: PossibleSecret[] = [...typedAccountsInAnswer(question, text)];
  const add = (places: readonly (readonly [number, number])[]) => {
    for (const [first, behind] of places) {
      const { start, end } = textOfWords(given, { signs, words }, [first, behind]);
      const isTaken = found.some(other => start < other.start + other.secret.length && other.start < end);
      if (!isTaken && end > start) found.push({ start, secret: text.slice(start, end) });
    }
  };
  const isMerelyJoined = (word: number) => JOINED.test(given.slice(words[word]!.start, words[word]!.end));
  const odd = Array.from(signs.matchAll(ODD_WORD), ({ index }) => index).filter(
    word => !isMerelyJoined(word),
  );
  add(findPlaces(signs, [...IN_TEXT, ...IN_STEP]).map(place => place.words));
  add(odd.map(word => [word, word + 1]));
  const told = [...text.matchAll(SENTENCE)].filter(([sentence]) => isAboutAccount(sentence));
  const isTold = (place: number) =>
    told.some(({ 0: sentence, index }) => index <= place && place < index + sentence.length);
  // Each by itself: only some of them may be the password.
  const plain = findPlaces(signs, MAYBE).flatMap(({ words: [first, behind] }) =>
    Array.from({ length: behind - first }, (_, index) => first + index),
  );
  add(plain.filter(word => isTold(words[word]!.start)).map(word => [word, word + 1]));
  return found.sort((one, other) => one.start - other.start);
}

const ODD_WORD = rowPattern('odd');
/** "check-out" */
const JOINED = /^\p{L}+(?:[-'’]\p{L}+)*$/u;
/** An account may stand in lines of its own. */
const SENTENCE = /(?:[^.!?\n]|[.!?](?!\s|$)|\n(?!\s*\n))+/g;

/** For titles, which go everywhere, and need no more than the beginning. A plain word stays unless the rules know it. */
export function withoutPossibleSecrets(text: string, standIn: string): string {
  const beginning = withoutTypedPasswords(text.slice(0, LONGEST_READ), standIn);
  if (!speaksOfAccount(beginning)) return beginning;
  const secrets = possibleSecretsIn(beginning).filter(({ secret }) => !PLAIN.test(secret));
  return withoutPasswords(beginning, secrets, () => standIn);
}
/** "Remember me", "2.4.1" */
const PLAIN = /^(?:[^\d]*\s[^\d]*|[\p{L}'’-]+|\P{L}+)$/u;

/** What is told of a word in whose place there is a gap. */
export function kindOf(secret: string): string {
  const count = secret.split(/\s+/).length;
  if (count > 1) return `${count} words`;
  if (/^\d+$/.test(secret)) return `${secret.length} digits`;
  if (/^\p{L}+$/u.test(secret)) return /^\p{Lu}/u.test(secret) ? 'a word with a capital' : 'a word';
  const parts = { letters: /\p{L}/u, digits: /\d/, signs: /[^\p{L}\d]/u };
  return Object.entries(parts)
    .flatMap(([name, pattern]) => (pattern.test(secret) ? name : []))
    .join(' and ');
}
