// A model reads the everyday words of a text, and quotes those that are a password. They may stand in it more than once.
import { SECRET_NAME } from './accountWords.ts';
import { wordsOfUser } from './plainText.ts';
import { overlap, placesIn, type TypedSecret } from './possibleSecrets.ts';
import type { TypedAccount } from './typedAccounts.ts';

interface QuotedText {
  text: string;
  /** Where people tell passwords. */
  possible: readonly TypedSecret[];
  /** To a question for a password */
  isAnswer: boolean;
}

/** A model may quote what does not stand there, what is no password, or a whole sentence. */
const PASSWORD = /^(?=.{3})[^\s,;:/|@]+(?: [^\s,;:/|@]+){0,5}$/;

export function placeOfQuoted(
  { secret, login, hasOther }: Pick<TypedAccount, 'secret' | 'login'> & { hasOther: boolean },
  { text, possible, isAnswer }: QuotedText,
  taken: readonly TypedSecret[],
): TypedSecret | undefined {
  const speaksOfSecret = SECRET_NAME.test(secret);
  const isSentence = /\s/.test(secret) && (speaksOfSecret || (secret === text.trim() && !isAnswer));
  // "Log in as admin with ⟨1⟩. The role is admin": in a hurry, the login passes for a password, too.
  const isLogin = secret === login;
  if (!PASSWORD.test(secret) || isSentence || (isLogin && hasOther)) return undefined;
  const ofLogin = login ? placesIn(text, login).slice(0, 1) : [];
  const places = placesIn(wordsOfUser(text), secret).filter(
    place => ![...taken, ...ofLogin].some(other => overlap(other, place)),
  );
  const likely = places.find(place => possible.some(other => overlap(other, place)));
  if (likely || speaksOfSecret || isLogin || hasOther || !(login || isAnswer)) return likely;
  // "Test it, guest gets in by test"
  return places.find(({ start }) => start > (ofLogin[0]?.start ?? 0)) ?? places[0];
}
