// How sentences give a password, for texts of which no model has told what their words are. Each way is a pattern over the
// kinds of the words, told by an example. None says whose password it is.
import { rowPattern } from './wordRow.ts';

export const ANY =
  '(?:key|password|account|signIn|user|name|is|with|as|of|to|and|the|talk|state|mail|quote|odd|word)';
const WHO = '(?:mail|(?!said)quote|odd|word)';
const MARK = '(?:colon|tie|dash)';
const PAUSE = '(?=stop?(?:line|$)|comma|close)';
const END = '(?=the?(?:stop|comma|close|line|dash|slash|$)|and|with|of|to|signIn|user|key|password|account)';
/** Looks like a password, or is set apart from the sentence. */
const ODD = '(?<secret>(?!said)quote|odd)';
const SIGNS_IN = `(?:mail|(?:account|user|signIn talk?) (?:as|with|of|colon|is|open|the|account|user|line){0,4} ${WHO})`;

const KEYS = [`key (?:${MARK}|is|the|key)* (?<secret>scheme? odd)`, '(?<secret>scheme odd)'].map(rowPattern);

/** What an earlier one has found, no other reads as something else. */
const PLACES = Object.values({
  'user/password: dana/kettle': `user (?:slash|and|comma) the? password (?:${MARK}|open|is|line)+ the? ${WHO} (?:slash|tie|comma|and|line)? (?<secret>quote|odd|word)`,
  'password for dana: copper kettle': `(?<!user (?:slash|and|comma) the?) password (?:of the? (?:user|account)? ${WHO}|${ANY}{0,4} is)? ${MARK}+ line? (?!said) (?<secret>quote|odd|(?:word|odd) ${ANY}{1,2} ${PAUSE}|(?!state)${ANY} ${PAUSE}|word)`,
  'the password for dana is kettle': `password (?:(?!is) ${ANY}){0,4} comma? (?:and|talk)* is the? (?!said) (?<secret>quote|odd|word ${END})`,
  'the password was changed to kettle7': `password (?:(?!to) ${ANY}){0,5} to the? ${ODD}`,
  // But not 'the password "hint" link'
  'the password kettle7': `password (?:of(?=odd to)|talk|to|with)? (?<secret>quote (?!talk)|odd)`,
  'kettle7 as the password': `${ODD} (?:as|to) the? password`,
  'log in with password copper kettle': `(?:with|and|comma|open|line|stop|dash|slash|mail|(?:account|user|signIn) ${WHO}) as? the? password (?<secret>(?:word|odd|state){2,8} ${PAUSE}|word (?:${END}|(?=talk|is))|(?!state|talk)${ANY} (?=close))`,
  'dana / kettle7': `${WHO} slash ${ODD}`,
  '"name": "password", "value": "kettle"':
    '(?:key|password) comma line? name (?:colon|tie) (?<secret>quote|odd)',
  'login dana:kettle': `${SIGNS_IN} (?:slash|tie) (?!password) (?<secret>odd|quote|word ${END})`,
  'for the user dana / kettle first': `(?:mail|(?:with|as|of|is|colon|open) the? (?:account|user|signIn){1,2} ${WHO}) slash (?!password) (?<secret>word)`,
  'log in as dana (kettle7)': `${SIGNS_IN} talk? (?:comma|open|line)* (?:and|with)? ${ODD}`,
  'dana@shop.test kettle': '(?<=^|line) mail (?<secret>word) (?=line|$)',
  'log in as dana with kettle': `(?:as|with) ${WHO} with (?<secret>word ${END})`,
  'admin:admin': `^ ${WHO} tie (?<secret>odd) $`,
  'Tr0ub4dor&3': '(?<secret>strong)',
}).map(rowPattern);

/** An answer leaves out what the question for an account has said. */
export const IN_ANSWER = [
  // "dana, kettle"
  `^ (?:talk|is|the|with)* ${WHO} (?:slash|comma|colon|tie|line|and)? (?<secret>quote|odd|word) stop? $`,
].map(rowPattern);

/** And one to the question for a password may be nothing else. */
export const IN_BARE_ANSWER = [
  // "it's kettle, thanks"
  '^ (?:talk|is|the|owner|with)* (?<secret>quote|odd|word) (?:comma? talk){0,3} stop? $',
  // "correct horse battery staple"
  '^ (?<secret>(?:word|odd|state){4,8}) stop? $',
].map(rowPattern);

/** Which words of a row are a secret, from the first to behind the last. */
export interface Place {
  words: [number, number];
  isKey: boolean;
}

export function findPlaces(signs: string, inAnswer: readonly RegExp[]): Place[] {
  const places: Place[] = [];
  for (const pattern of [...KEYS, ...PLACES, ...inAnswer])
    for (const { indices } of signs.matchAll(pattern)) {
      const words = indices!.groups!.secret!;
      const isTaken = places.some(({ words: [first, behind] }) => first < words[1] && words[0] < behind);
      if (!isTaken) places.push({ words, isKey: KEYS.includes(pattern) });
    }
  return places.sort((one, other) => one.words[0] - other.words[0]);
}
