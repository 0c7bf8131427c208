// For texts that no model reads for their secrets, such as the steps of a plan, titles and records: what stands right beside
// the word for a password. Nothing is kept as an account for that.
import { remembering } from '../reading/remembering.ts';
import { mapTexts, REDACTED } from '../sinks/hiding.ts';
import { ACCOUNT_WORDS, SECRET_NAME } from './accountWords.ts';
import { obviousSecretsIn, overlap, type TypedSecret } from './obviousSecrets.ts';
import { withoutPasswords } from './typedAccounts.ts';

export const statedPasswordsIn = (text: string): readonly TypedSecret[] =>
  SECRET_NAME.test(text) ? readAgain(text) : [];

/** Each turn looks at the same texts again. */
const readAgain = remembering(1_000_000, (text): readonly TypedSecret[] => {
  const obvious: TypedSecret[] = obviousSecretsIn(text).filter(
    ({ isLabelled, start, secret }) => isLabelled || isBeside(text, start, start + secret.length),
  );
  const plain = Array.from(text.matchAll(PLAIN), ({ indices = [] }) => {
    const [start, end] = indices.slice(1).find(place => place !== undefined)!;
    return { start, secret: text.slice(start, end) };
  });
  return [...obvious, ...plain.filter(word => !obvious.some(other => overlap(other, word)))].sort(
    (one, other) => one.start - other.start,
  );
});

const LONGEST_LABEL = 60;
/** "with the password hunter2", 'Fill "Password" with "hunter2"' */
const BEFORE = new RegExp(`(?:${SECRET_NAME.source})["'\`”]? (?:\\p{L}{1,9} )?["'\`“„«]?$`, 'iu');
/** 'Enter "hunter2" into the "Password" field' */
const BEHIND = new RegExp(`^["'\`”»]? (?:\\p{L}{1,9} ){1,2}["'\`“„«]?(?:${SECRET_NAME.source})`, 'iu');

const isBeside = (text: string, start: number, end: number): boolean =>
  BEFORE.test(text.slice(Math.max(0, start - LONGEST_LABEL), start)) ||
  BEHIND.test(text.slice(end, end + LONGEST_LABEL));

/** Mere words: 'the password "kettle"', 'Enter "1234" as the password', and "with password kettle" at the end of a clause. */
const PLAIN = new RegExp(
  [
    `(?:${SECRET_NAME.source}) ["“„«\`]([^\\s"”“»\`]{3,60})["”»\`]`,
    `["“„«\`](\\d{4,12})["”»\`] (?:\\p{L}{1,9} ){1,2}["“„«\`]?(?:${SECRET_NAME.source})`,
    `(?:${ACCOUNT_WORDS.with}) (?:\\p{L}{1,5} )?(?:${ACCOUNT_WORDS.password}) (\\p{L}{3,60})(?=[,.;]|\\s*$| (?:and|und|et|y) )`,
  ].join('|'),
  'dgiu',
);

/** A copy in which no text, at any depth, spells out a password. */
export const withoutStatedPasswords = <Value>(value: Value, standIn = REDACTED): Value =>
  mapTexts(value, text => withoutPasswords(text, statedPasswordsIn(text), () => standIn));
