// How sentences give an account, and to whom. Each way is a pattern over the kinds of the words, told by an example.
import { rowPattern } from './wordRow.ts';

const WHO = '(?<login>mail|quote|odd|word)';
/** Looks like a password, or is set apart from the sentence. */
const ODD = '(?<secret>quote|odd)';
const ANY =
  '(?:key|password|account|signIn|user|name|is|with|as|of|to|and|the|talk|state|mail|quote|odd|word)';
const COLON = '(?:colon|tie|dash)';
const ACCOUNT = '(?:account|user|signIn)';
const LINK = '(?:colon|tie|dash|comma|open|is|with)';
const END = '(?=the?(?:stop|comma|close|line|dash|slash|$)|and|with|of|to|signIn|user|key|password|account)';
/** "The password for dana", but not "the password of the customer" */
const OF = `(?:of (?:the (?=user|. account))? user? ${WHO} account?)?`;

/** Patterns over a row of words, each by an example. What an earlier one has found, no other reads as something else. */
const PLACES: Readonly<Record<string, string>> = {
  'user/password: dana/kettle': `user (?:slash|and|comma) the? password ${LINK}+ the? ${WHO} (?:slash|tie|comma|and)? (?<secret>quote|odd|word)`,
  // To the end of the line, where nothing else is said.
  'password: copper kettle': `password ${COLON} (?<secret>(?:word|odd|state)(?:comma|word|odd|state|and)+) (?=stop?(?:line|$)|close)`,
  'password for dana: kettle': `password ${OF} ${COLON} (?<secret>quote|odd|word${END}|${ANY}(?=stop|comma|close|line|$))`,
  'the password for dana is kettle7': `password ${OF} is the? ${ODD}`,
  // But not 'the password "hint" link'.
  'the password kettle7': `password (?:with|to)? ${ODD} (?!talk)`,
  'kettle7 as the password': `${ODD} as the? password`,
  'dana / kettle7 is the login': `(?<=^|line) ${WHO} slash (?<secret>odd)`,
  'dana@shop.test / kettle': `(?<login>mail) slash (?<secret>odd|quote|word${END})`,
  'dana@shop.test\nkettle7': `(?<login>mail) line ${ODD} (?=line|stop|$)`,
  'dana@shop.test (kettle7)': `(?<login>mail) ${LINK}* (?<secret>odd)`,
  'dana@shop.test with "kettle"': `(?<login>mail) with (?<secret>quote) ${END}`,
  'login dana/kettle7': `${ACCOUNT} (?:${LINK}|the|as)* ${WHO} (?:slash|${COLON}) ${ODD}`,
  'login: dana, kettle7': `${ACCOUNT} (?:${LINK}|the)* ${LINK} the? ${WHO} (?:comma|and)? ${ODD}`,
  'log in as dana (kettle7)': `as ${WHO} open ${ODD} close`,
  'login with dana/kettle': `${ACCOUNT} (?:of the? word)? ${LINK}+ (?<login>word|the) slash (?<secret>word|the) ${END}`,
  'login dana:kettle': `${ACCOUNT} ${LINK}* ${WHO} tie (?<secret>word) ${END}`,
  'use the account dana / kettle': `with the? account+ ${WHO} slash (?<secret>word) ${END}`,
  'the credentials are dana and kettle': `account (?:colon|is)+ the? ${WHO} and (?<secret>word) ${END}`,
  'the credentials:\ndana\nkettle': `account (?:colon|is|the)* line ${WHO} line (?<secret>${ANY}) (?=line|stop|$)`,
  'use "dana" and "kettle" to log in': `with ${WHO} and ${ODD} to signIn`,
};

/** Here a plain word is a password only where somebody is named who may have it: "the password is refused" gives none. */
const PLACES_OF_SOMEBODY: Readonly<Record<string, string>> = {
  'log in as dana, the password is kettle': `password ${OF} is the? (?<secret>word) (?=stop|comma|close|line|and|$)`,
  'log in as dana with kettle as password': 'with (?<secret>word) as the? password',
  'log in as dana with password kettle': `(?:(?:with|and|comma|open|line|stop|dash|slash) the?|mail|${ACCOUNT} (?:word|odd)) password (?<secret>word|state) (?:${END}|(?=talk|is))`,
};

interface Kind {
  isKey?: boolean;
  needsLogin?: boolean;
}
type Frame = Kind & { pattern: RegExp };

const framesOf = (places: Readonly<Record<string, string>>, kind: Kind = {}): Frame[] =>
  Object.values(places).map(place => ({ pattern: rowPattern(place), ...kind }));

export const IN_TEXT: readonly Frame[] = [
  ...framesOf(
    {
      'API key: 5f3a9c': `key (?:${COLON}|is|the|key)* (?<secret>scheme? odd)`,
      'Authorization: Bearer 5f3a9c': '(?<secret>scheme odd)',
    },
    { isKey: true },
  ),
  ...framesOf(PLACES),
  ...framesOf(PLACES_OF_SOMEBODY, { needsLogin: true }),
];

/** What follows a question for a password leaves out what that has said. */
export const IN_ANSWER: readonly Frame[] = framesOf({
  "it's kettle": '^ (?:talk|is|the|owner)* (?<secret>quote|odd|word) stop? $',
  'dana, kettle': `^ ${WHO} (?:slash|comma|colon|line|and)? (?<secret>quote|odd|word) stop? $`,
});

/** What a plan's step types need not be an account. */
export const IN_STEP: readonly Frame[] = framesOf({
  'enter "kettle" into the password field': `${ODD} to the? password`,
});

const LOGINS = [
  `(?:user|name) (?:${COLON}|is|the)* ${WHO}`,
  `as ${WHO}`,
  `with ${WHO} and the? password`,
  `account (?:${COLON}|is)* ${WHO}`,
  `signIn (?:${COLON}|is|with)* the? user? ${WHO}`,
  `password of ${WHO}`,
].map(rowPattern);
const LOGINS_AND_ADDRESSES = [...LOGINS, rowPattern('(?<login>mail)')];
/** "Dana's password", where nothing else is known of her. */
const OWNERS = [rowPattern('(?<login>word) owner')];

const loginsIn = (signs: string, patterns: readonly RegExp[]): number[] =>
  patterns
    .flatMap(pattern => Array.from(signs.matchAll(pattern), ({ indices }) => indices!.groups!.login![0]))
    .sort((one, other) => one - other);

// ---- Finding them

/** Which words of a row are a secret, from the first to behind the last, and which one is its login. */
export interface Place extends Kind {
  words: [number, number];
  login?: number;
}

/** In the order of the row. */
export function findPlaces(signs: string, frames: readonly Frame[]): Place[] {
  const places: Place[] = [];
  for (const { pattern, ...kind } of frames) {
    for (const { indices } of signs.matchAll(pattern)) {
      const words = indices!.groups!.secret!;
      const login = indices!.groups!.login?.[0];
      const isTaken = places.some(
        known => (known.words[0] < words[1] && words[0] < known.words[1]) || known.login === words[0],
      );
      if (!isTaken) places.push({ ...kind, words, login });
    }
  }
  return places.sort((one, other) => one.words[0] - other.words[0]);
}

/** A login stands before its password, or else behind it, and has one alone. */
export function nameOwners(signs: string, places: readonly Place[]): void {
  const isSecret = (word: number) =>
    places.some(({ words: [first, behind] }) => first <= word && word < behind);
  const candidates = [LOGINS_AND_ADDRESSES, OWNERS].map(patterns =>
    loginsIn(signs, patterns).filter(word => !isSecret(word)),
  );
  const taken = new Set(places.map(({ login }) => login));
  for (const [index, place] of places.entries()) {
    if (place.login !== undefined || place.isKey) continue;
    const [first] = place.words;
    const before = places[index - 1]?.words[0] ?? -1;
    const next = places[index + 1]?.words[0] ?? Number.POSITIVE_INFINITY;
    for (const all of candidates) {
      const free = all.filter(word => !taken.has(word) && before < word && word < next);
      place.login ??= free.findLast(word => word < first) ?? free[0];
    }
    taken.add(place.login);
  }
}

/** Whom a text wants somebody to sign in as. The password may come in the next one. */
export const lastLoginIn = (signs: string): number | undefined => loginsIn(signs, LOGINS).at(-1);
