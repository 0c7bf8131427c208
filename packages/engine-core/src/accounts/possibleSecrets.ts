// No rule over wordings knows what a word of a message is: a password, a new one, or the number of an order. The rules here
// only find words that might be secrets, rather too many of them. Whoever may not read them finds gaps in their place.
import { portsIn } from '../scope/addressesInText.ts';
import { withoutSignIns } from '../scope/navigationScope.ts';
import { findPlaces, IN_STEP, IN_TEXT, MAYBE, PAIRS } from './accountPlaces.ts';
import { isCommonWord } from './commonWords.ts';
import { isFirstName } from './firstNames.ts';
import {
  speaksOfAccount,
  type TypedAccount,
  typedAccountsInAnswer,
  withoutPasswords,
  withoutTypedPasswords,
  wordsOfUser,
} from './typedAccounts.ts';
import { readWords, rowPattern, textOfWords, type WordRow } from './wordRow.ts';

export interface PossibleSecret extends Pick<TypedAccount, 'start' | 'secret'> {
  /** Nothing but that few people use the word speaks for it. */
  isMerelyRare?: true;
}

interface Subject {
  isAboutAccount?: (sentence: string) => boolean;
  /** The text may go on about an account without saying so: "It's kettle now". */
  goesOn?: boolean;
}

/** Whoever pastes a log or a page has too many odd words to tell apart. */
const LONGEST_READ = 20_000;

/** In the order of the text. Plain words are some only in sentences about accounts. */
export function possibleSecretsIn(
  text: string,
  question = '',
  { isAboutAccount = speaksOfAccount, goesOn = false }: Subject = {},
): PossibleSecret[] {
  const found = [
    ...typedAccountsInAnswer(question, text).map(({ start, secret }): PossibleSecret => ({ start, secret })),
    ...Array.from(text.matchAll(IN_CONNECTION), ({ 0: secret, index: start }) => ({ start, secret })),
  ];
  if (text.length > LONGEST_READ) return found;
  const given = wordsOfUser(text).replace(MARK, mark => ' '.repeat(mark.length));
  const { signs, words } = readWords(given);
  const add = (places: readonly (readonly [number, number])[], more: Partial<PossibleSecret> = {}) => {
    for (const [first, behind] of places) {
      const { start, end } = textOfWords(given, { signs, words }, [first, behind]);
      const isTaken = found.some(other => start < other.start + other.secret.length && other.start < end);
      const secret = text.slice(start, end);
      if (!isTaken && secret && !HOST.test(secret) && !OWNER.test(secret) && !isPort(text, start, end))
        found.push({ start, secret, ...more });
    }
  };
  // "I've changed the password. It's kettle now." And "Her word is kettle. Sign in as her."
  const sentences = [...text.matchAll(SENTENCE)];
  const withNeighbours = (isMeant: (sentence: string) => boolean) => {
    const meant = sentences.map(([sentence]) => isMeant(sentence));
    return sentences.filter((_, index) => meant.slice(Math.max(0, index - 1), index + 2).includes(true));
  };
  const told = withNeighbours(isAboutAccount);
  const isTold = (place: number) =>
    goesOn || told.some(({ 0: sentence, index }) => index <= place && place < index + sentence.length);
  const odd = Array.from(signs.matchAll(ODD_WORD), ({ index }) => index).filter(word => {
    const { start, end } = words[word]!;
    // "STRIPE_KEY=…"
    return (
      !/^=[^=\s]/.test(text.slice(end, end + 2)) &&
      !(isTold(start) ? JOINED : HARMLESS).test(given.slice(start, end))
    );
  });
  add(findPlaces(signs, [...IN_TEXT, ...IN_STEP, ...PAIRS]).map(place => place.words));
  add(odd.map(word => [word, word + 1]));
  const isCommon = (word: number) => isCommonWord(given.slice(words[word]!.start, words[word]!.end));
  // Each by itself: only some of them may be the password.
  const plain = findPlaces(signs, MAYBE).flatMap(({ words: [first, behind] }) => {
    const all = Array.from({ length: behind - first }, (_, index) => first + index);
    return isTold(words[first]!.start) && !all.every(isCommon) ? all : [];
  });
  add(plain.map(word => [word, word + 1]));
  const rareIn = ({ 0: sentence, index }: RegExpExecArray) =>
    rareWordsIn(given, { signs, words }, [index, index + sentence.length]);
  add(told.flatMap(rareIn), { isMerelyRare: true });
  // "Otto gets in by marmalade": no word speaks of an account, but somebody has something.
  const isName = ([word]: readonly [number, number]) =>
    isFirstName(given.slice(words[word]!.start, words[word]!.end));
  const besideNames = withNeighbours(namesSomebody).flatMap(sentence => {
    const rare = rareIn(sentence);
    return rare.filter(isName).length > 1 ? rare : rare.filter(word => !isName(word));
  });
  add(besideNames, { isMerelyRare: true });
  // Whoever is asked anyway can tell of words in other sentences, too: "I'm dana@shop.test. The phrase is kettle."
  return found.length > 0 && !goesOn
    ? possibleSecretsIn(text, question, { isAboutAccount, goesOn: true })
    : found.sort((one, other) => one.start - other.start);
}

/** "It runs on port 5173": without it, nobody would find the app. */
const isPort = (text: string, start: number, end: number): boolean =>
  PIN.test(text.slice(start, end)) && portsIn(text.slice(Math.max(0, start - LONGEST_LEAD), end)).length > 0;
const LONGEST_LEAD = 30;

const namesSomebody = (sentence: string): boolean => (sentence.match(/\p{L}+/gu) ?? []).some(isFirstName);

const PLAIN_WORDS = rowPattern('word|state|quote');

const PIN = /^\d{4,8}$/;

/** None in a language of which no words are known here. */
function rareWordsIn(
  text: string,
  { signs, words }: WordRow,
  [start, end]: readonly [number, number],
): [number, number][] {
  const among = (kinds: RegExp, isRare: (word: string) => boolean) =>
    Array.from(signs.matchAll(kinds), ({ index }) => index).filter(index => {
      const word = words[index]!;
      return start <= word.start && word.end <= end && isRare(text.slice(word.start, word.end));
    });
  const rare = [
    ...among(PLAIN_WORDS, word => !isCommonWord(word)),
    ...among(ODD_WORD, word => PIN.test(word) || (JOINED.test(word) && !isCommonWord(word))),
  ];
  const all = words.filter(word => start <= word.start && word.end <= end).length;
  const isForeign = all > FEW_WORDS && rare.length * 2 > all;
  return isForeign ? [] : rare.map(index => [index, index + 1]);
}

/** "otto / marmalade" */
const FEW_WORDS = 5;

/** The application's own: "Q1. Which account?", and what a click approves */
const MARK = /^(?:Answers to your questions:|Q\d+\.|Approved\. Test(?:ing all| only these) areas[\s\S]*)/gm;
/** "postgres://shop:kettle@db.test". With the addresses of pages, it signs in there. */
const IN_CONNECTION = /(?<=\b(?!https?:)[a-z][a-z+.-]{1,20}:\/\/[^\s/:@]{0,100}:)[^\s/@]{1,200}(?=@)/gi;
const ODD_WORD = rowPattern('odd');
/** "Dana's password": who does not read her name cannot tell whose it is. */
const OWNER = /^\p{L}+['’]s$/u;
/** "kite-shop.com" */
const HOST =
  /^(?:[a-z\d-]{1,63}\.){1,9}(?:com|org|net|io|dev|app|ai|edu|gov|info|test|local|example|[a-z]{2})$/i;
/** "check-out" */
const JOINED = /^\p{L}+(?:[-'’]\p{L}+)*$/u;
/** The same, and "2024-05-01" */
const HARMLESS = new RegExp(`${JOINED.source}|^\\P{L}+$`, 'u');
/** An account may stand in lines of its own. */
const SENTENCE = /(?:[^.!?\n]|[.!?](?!\s|$)|\n(?!\s*\n))+/g;

/** "It's kettle now", or "sorry, kettle": any of its words may correct a password that was typed before. */
export const mayCorrect = (text: string): boolean => text.length <= MOST_CHARS_OF_CORRECTION;
const MOST_CHARS_OF_CORRECTION = 60;

/** For whoever hears of a message in a chat about accounts before anybody has told what its words are. */
export function withoutCorrection(text: string, standIn: string): string {
  if (!mayCorrect(text)) return text;
  const subject = { isAboutAccount: () => true, goesOn: true };
  return withoutPasswords(text, possibleSecretsIn(text, '', subject), () => standIn);
}

/** For titles, which go everywhere before anybody has told what the words are, and need no more than the beginning. */
export function withoutPossibleSecrets(text: string, standIn: string): string {
  const beginning = withoutTypedPasswords(withoutSignIns(text.slice(0, LONGEST_BEGINNING)), standIn);
  return withoutPasswords(beginning, possibleSecretsIn(beginning), () => standIn);
}
const LONGEST_BEGINNING = 4000;

/** What is told of a word in whose place there is a gap. */
export function kindOf(secret: string): string {
  const count = secret.split(/\s+/).length;
  if (count > 1) return `${count} words${/\d/.test(secret) ? ' and digits' : ''}`;
  if (/^\d+$/.test(secret)) return `${secret.length} digits`;
  if (/^\p{L}+$/u.test(secret)) return /^\p{Lu}/u.test(secret) ? 'a word with a capital' : 'a word';
  const parts = { letters: /\p{L}/u, digits: /\d/, signs: /[^\p{L}\d]/u };
  return Object.entries(parts)
    .flatMap(([name, pattern]) => (pattern.test(secret) ? name : []))
    .join(' and ');
}
