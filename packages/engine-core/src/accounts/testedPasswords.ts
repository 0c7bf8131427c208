// Whether a text tells somebody's password, or wants one tried: a test may use whatever password it likes.
import { ACCOUNT_WORDS } from './accountWords.ts';

interface Password {
  login?: string;
  secret: string;
  start: number;
}

const REFUSED = new RegExp(
  [
    '(?<!\\p{L})(?:refus|reject|den(?:y|ied)|fail|error|invalid|wrong|abgelehnt|abgewiesen|fehler|falsch|scheiter|erreur|échou|rechaz|falla|inválid|отказ|ошибк)',
    // But "… that the cart is not empty"
    "(?:not|n['’]t|never|no|nicht)(?: \\p{L}+)? (?:work|accept|allow|possible|log|get in|geh|klapp|funktion|fonction|funcion|akzept|möglich|rein)",
    '(?:geht|klappt|funktioniert|marche) (?:nicht|pas)',
  ].join('|'),
  'iu',
);

const TOLD = new RegExp(`(?:[:=/|\\n]|${ACCOUNT_WORDS.is})\\s*["'“„«]?$`, 'iu');

/** "Check whether dana / kettle …" */
const IS_CHECKED = /(?<!\p{L})(?:if|whether|that|ob|dass|si|qu(?:e|['’])|che|czy|что|ли)(?!\p{L})|[?？]/iu;

/**
 * "Dana's password is kettle" or "dana / kettle", and not "Does dana get in with the old password kettle?": a test may use
 * whatever password it likes, and the right one must be there afterwards.
 */
export function isTold(text: string, account: Password): boolean {
  if (account.login === undefined) return true;
  const { start, secret } = account;
  const [before, behind] = sentenceAround(text, account);
  const [line] = text.slice(start + secret.length).split('\n');
  const isTested = IS_CHECKED.test(before) || /[?？]/.test(behind) || REFUSED.test(`${before} ${line}`);
  return TOLD.test(text.slice(0, start)) && !isTested;
}

const sentenceAround = (text: string, { start, secret }: Password): [before: string, behind: string] => [
  text.slice(0, start).split(SENTENCE_END).at(-1)!,
  text.slice(start + secret.length).split(SENTENCE_END)[0]!,
];
const SENTENCE_END = /(?<=[.!?])\s|\n/;

/** "See that kettle-7 is refused for dana" */
export const isOfRefusal = (text: string, secret: string): boolean =>
  text.split('\n').some(line => line.includes(secret) && REFUSED.test(line));
