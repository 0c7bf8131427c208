// How sentences give an account, and to whom. Each way is a pattern over the kinds of the words, told by an example.
import { rowPattern } from './wordRow.ts';

const WHO = '(?<login>mail|(?!said)quote|odd|word)';
/** Looks like a password, or is set apart from the sentence. */
const ODD = '(?<secret>quote|odd)';
const ANY =
  '(?:key|password|account|signIn|user|name|is|with|as|of|to|and|the|talk|state|mail|quote|odd|word)';
const COLON = '(?:colon|tie|dash)';
const ACCOUNT = '(?:account|user|signIn)';
const LINK = '(?:colon|tie|dash|comma|open|is|with)';
const END = '(?=the?(?:stop|comma|close|line|dash|slash|$)|and|with|of|to|signIn|user|key|password|account)';
/** "The password for dana", but not "the password of the customer" */
const OF = `(?:of (?:the (?=user|. account))? (?:user|account)? (?:word(?=odd))? ${WHO} account?)?`;

const SOMEBODY = '(?:quote|odd|word)';
const PHRASE = `(?<secret>(?:word|odd|state) ${ANY}{1,7})`;

const SOMEBODY_HAS = `(?:(?:user|signIn) (?:${COLON} ${SOMEBODY}|${SOMEBODY} comma)|as ${SOMEBODY}|mail) talk? (?:comma|stop|open|line|dash|and|with|the)*`;

/** Patterns over a row of words, each by an example. What an earlier one has found, no other reads as something else. */
const PLACES: Readonly<Record<string, string>> = {
  'user/password: dana/kettle': `user (?:slash|and|comma) the? password (?:${COLON}|open|is|line)+ the? ${WHO} (?:slash|tie|comma|and)? (?<secret>quote|odd|word)`,
  'user: dana, password: copper kettle': `${SOMEBODY_HAS} password ${COLON} (?<secret>word word) (?=stop?(?:line|$)|close)`,
  // Many leave out what would end it.
  'user: dana password: kettle test the cart': `${SOMEBODY_HAS} password ${COLON} (?<secret>odd|word)`,
  'password: copper kettle, user: dana': `password ${COLON} ${PHRASE} (?=(?:comma|line|dash)+ user ${COLON} (?:mail|${SOMEBODY}))`,
  'the password from kettle7 to kettle8': `password ${OF} (?:of|talk) ${ODD} to`,
  'password for dana: kettle': `password ${OF} ${COLON} (?!said) (?<secret>quote|odd|word${END}|(?!state)${ANY}(?=stop|comma|close|line|$))`,
  'the password for dana is kettle7': `password (?:of the(?=is))? ${OF} is the? (?!said) ${ODD}`,
  'the password was changed to kettle7': `password ${OF} is? talk to the? ${ODD}`,
  'the password has changed, it is kettle7 for dana': `password (?:is|talk)* comma? and? talk is ${ODD} stop? of ${WHO}`,
  // But not 'the password "hint" link'.
  'the password kettle7': `password (?:with|to)? (?<secret>quote (?!talk)|odd)`,
  'kettle7 as the password': `${ODD} as the? password`,
  'dana / kettle7 is the login': `(?<=^|line) ${WHO} slash (?<secret>odd)`,
  'dana@shop.test / kettle': `(?<login>mail) slash (?<secret>odd|quote|word${END})`,
  'dana@shop.test\nkettle7': `(?<login>mail) line ${ODD} (?=line|stop|$)`,
  'dana@shop.test (kettle7)': `(?<login>mail) ${LINK}* (?<secret>odd)`,
  'dana@shop.test with "kettle"': `(?<login>mail) with (?<secret>quote) ${END}`,
  'login dana/kettle7': `${ACCOUNT} (?:${LINK}|the|as)* ${WHO} (?:slash|${COLON}) ${ODD} (?!comma the? password)`,
  'login: dana, kettle7': `${ACCOUNT} (?:${LINK}|the)* ${LINK} the? ${WHO} (?:comma|and) ${ODD}`,
  'log in as dana (kettle7)': `as ${WHO} open ${ODD} close`,
  'login with dana/kettle': `${ACCOUNT} (?:of the? word)? (?:${COLON}|open|is|with)+ (?<login>word|the) slash (?<secret>word|the) ${END}`,
  'login dana:kettle': `${ACCOUNT} ${LINK}* ${WHO} tie (?<secret>word) ${END}`,
  'use the account dana / kettle': `with the? account+ ${WHO} slash (?<secret>word) ${END}`,
  'the credentials are dana and kettle': `account (?:colon|is)+ the? ${WHO} and (?<secret>word) ${END}`,
  'the credentials:\ndana\nkettle': `account (?:colon|is|the)* line ${WHO} line (?<secret>${ANY}) (?=line|stop|$)`,
  'use "dana" and "kettle" to log in': `with ${WHO} (?:and|slash) ${ODD} to? signIn`,
};

/** Nobody signs in with it yet. */
const NEW_PLACES: Readonly<Record<string, string>> = {
  'the password from kettle7 to kettle8': `password (?:of (?:mail|${SOMEBODY}))? (?:of|talk) (?:quote|odd) to the? ${ODD}`,
};

/** Here a plain word is a password only where somebody is named who may have it: "the password is refused" gives none. */
const PLACES_OF_SOMEBODY: Readonly<Record<string, string>> = {
  'log in as dana, the password is kettle': `password ${OF} is the? (?<secret>word) (?=stop|comma|close|line|and|$)`,
  // Without her, it is what a form is to be like: "Password: required".
  'password for dana: required': `password ${OF} ${COLON} (?<secret>state) (?=stop|comma|close|line|$)`,
  'log in as dana with kettle as password': 'with (?<secret>word) as the? password',
  'log in as dana with password kettle': `(?:(?:with|and|comma|open|line|stop|dash|slash) as? the?|mail|${ACCOUNT} (?:word|odd)) password (?<secret>word|state) (?:${END}|(?=talk|is))`,
};

/** But not "(User: dana / PW: kettle)" */
const WORD = `(?!password ${COLON})(?<secret>${ANY})`;
const NAMED = '(?:with|as|of|colon|is|open)';
/** May stand between "password" and what it is. */
const ASIDE = '(?:word|is|of|to|the|user|account|signIn|as)';
const BEGINNING = '(?<=^|line|stop|comma|dash|and)';

/** These may mean something else. A hidden word costs less than a password that everybody reads. */
const GUESSES: Readonly<Record<string, string>> = {
  'I log in as dana@shop.test and use kettle7': `(?<=^|line|stop)(?:and|talk) signIn (?:as|with) (?<login>mail) talk? and with the? ${ODD} (?=stop|line|$)`,
  'as dana, password copper kettle': `(?:(?:as|user|signIn) ${SOMEBODY}|mail) talk? comma the? password (?<secret>word word{1,3}) (?=stop?(?:line|$))`,
  'log in with dana/kettle first': `${ACCOUNT} (?:${NAMED}|the|user|account){1,4} ${WHO} slash ${WORD}`,
  'for the user dana / kettle': `${NAMED} the? ${ACCOUNT}{1,2} ${WHO} slash ${WORD}`,
  'dana@shop.test / kettle first': `(?<login>mail) (?:slash|tie) (?!password) ${WORD}`,
  'log in as dana with kettle': `(?:as|with) ${WHO} with (?<secret>word|odd) ${END}`,
  'log in with dana and kettle': `signIn with ${WHO} and (?<secret>word) ${END}`,
  'use dana@shop.test and kettle7': `(?:colon|${BEGINNING} talk{0,3} with) (?<login>mail) and ${ODD} (?=stop|line|$)`,
  'dana@shop.test kettle': `(?<=^|line) (?<login>mail) (?<secret>word) (?=line|$)`,
  'the admin area (dana / kettle7)': `(?<=^|line|stop|comma|colon|open|dash) ${WHO} slash ${ODD} ${END}`,
  'with the password correct horse battery staple': `(?:with|comma|and) the? password (?<secret>(?:word|odd|state){3,12}) (?=stop?(?:line|$)|close)`,
  'the admin password is kettle': `${BEGINNING} the? ${ASIDE}{0,2} password (?:${ASIDE}{0,4} is) the? (?:word(?=word))? (?<secret>word|quote) (?=stop|comma|close|line|and|$)`,
  'the password for testing is as always: kettle': `password ${ASIDE}{0,4} is ${ASIDE}{0,2} colon line? ${WORD}`,
  '(password kettle)': `open password ${WORD} close`,
  'admin:admin': `^ ${WHO} tie ${ODD} $`,
  'with password kettle first': '(?:with|open) the? password (?<secret>word)',
  'Tr0ub4dor&3': '(?<secret>strong)',
};

interface Kind {
  isKey?: boolean;
  needsLogin?: boolean;
  isNew?: boolean;
  isGuess?: boolean;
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
  ...framesOf(NEW_PLACES, { isNew: true }),
  ...framesOf(PLACES_OF_SOMEBODY, { needsLogin: true }),
  ...framesOf(GUESSES, { isGuess: true }),
];

/** What follows a question for a password leaves out what that has said. */
export const IN_ANSWER: readonly Frame[] = framesOf({
  "it's kettle, thanks":
    '^ (?:talk|is|the|owner|with)* (?<secret>quote|odd|word) (?:comma? talk){0,3} stop? $',
  'dana, kettle': `^ ${WHO} (?:slash|comma|colon|tie|line|and)? (?<secret>quote|odd|word) stop? $`,
  'correct horse battery staple': '^ (?<secret>(?:word|odd|state){4,8}) stop? $',
});

/** "Which account may I use?" */
export const IN_ANSWER_WITH_LOGIN: readonly Frame[] = framesOf({
  'dana, kettle': `^ (?:talk|is|the|with)* ${WHO} (?:slash|comma|colon|tie|line) (?<secret>quote|odd|word) ${END}`,
  'dana kettle7': `^ (?:talk|is|the|with)* ${WHO} ${ODD} stop? $`,
});

/** What a plan's step types need not be an account. */
export const IN_STEP: readonly Frame[] = framesOf({
  'enter "kettle" into the password field': `${ODD} to the? password`,
  'try the login page with dana and kettle7': `signIn talk with ${WHO} and ${ODD}`,
});

/** "copper kettle", up to where the sentence pauses */
const FEW = '(?<secret>(?:word|odd){1,3}(?=stop|comma|open|close|line|$)|word|odd)';

/** Wherever it stands. */
export const PAIRS: readonly Frame[] = framesOf({ 'dana:kettle': '(?:word|odd) tie (?<secret>word|odd)' });

/** Where a password could stand, and many another word. */
export const MAYBE: readonly Frame[] = framesOf({
  'with dana and kettle you get in': `(?:with|account|user|colon|open) the? (?<login>${ANY}) (?:and|with|slash|comma|tie|dash|open|line)+ the? ${FEW}`,
  "it's kettle now": `(?:(?<!user)(?:is|colon|tie)|owner|to|slash|dash|password) (?:talk|the|is)* (?<secret>word|odd) (?=(?:talk|word)?(?:stop|line|$)|comma|close|and|with|of|is|slash|dash|signIn)`,
  'password: head over heels': `password ${COLON} (?<secret>(?:word|odd|state) ${ANY}{1,4}) (?=stop|comma|line|close|$)`,
  'the password is correct horse battery': `password ${ANY}{0,6} is (?<secret>state (?:word|odd){2,7}) (?=stop|comma|close|line|$)`,
  'the password is, as always, copper kettle': `(?<=password (?:${ANY}|comma|colon|dash|open|close){0,12})(?<secret>(?:word|odd){1,3})(?=stop|comma|line|close|$)`,
  'the word is "copper kettle"': '(?!said) (?<secret>quote)',
});

const LOGINS = [
  `(?:user|name) (?:${COLON}|is|the)* ${WHO}`,
  `as ${WHO}`,
  `${WHO} as the? user`,
  `with ${WHO} and the? password`,
  `${WHO} open password`,
  '(?<login>odd) with the? password',
  `with ${WHO} and strong`,
  `account (?:${COLON}|is|state ${COLON})* ${WHO}`,
  `signIn (?:${COLON}|is|with)* the? user? ${WHO}`,
  `signIn word with ${WHO}`,
  `password of ${WHO}`,
].map(rowPattern);
const LOGINS_AND_ADDRESSES = [...LOGINS, rowPattern('(?<login>mail)')];
/** "Dana's password" and "the admin password is …", where nothing else is known of her. */
const OWNERS = ['(?<login>word) owner', '(?<login>word) password is'].map(rowPattern);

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

/** In the order of the row, and without the known ones. */
export function findPlaces(signs: string, frames: readonly Frame[], known: readonly Place[] = []): Place[] {
  const places: Place[] = [];
  const taken = [...known];
  for (const { pattern, ...kind } of frames) {
    for (const { indices } of signs.matchAll(pattern)) {
      const words = indices!.groups!.secret!;
      const login = indices!.groups!.login?.[0];
      const isTaken = taken.some(
        other => (other.words[0] < words[1] && words[0] < other.words[1]) || other.login === words[0],
      );
      if (isTaken) continue;
      const place = { ...kind, words, login };
      places.push(place);
      taken.push(place);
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
  const owned = places.filter(({ isNew }) => !isNew);
  for (const [index, place] of owned.entries()) {
    if (place.login !== undefined || place.isKey) continue;
    const [first] = place.words;
    const before = owned[index - 1]?.words[0] ?? -1;
    const next = owned[index + 1]?.words[0] ?? Number.POSITIVE_INFINITY;
    for (const all of candidates) {
      const free = all.filter(word => !taken.has(word) && before < word && word < next);
      place.login ??= free.findLast(word => word < first) ?? free[0];
    }
    taken.add(place.login);
  }
}

/** Whom a text wants somebody to sign in as. The password may come in the next one. */
export const lastLoginIn = (signs: string): number | undefined => loginsIn(signs, LOGINS).at(-1);
