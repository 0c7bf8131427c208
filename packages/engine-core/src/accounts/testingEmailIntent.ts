// The words by which a task, a screen or an issue shows what an e-mail address is used for.

const ACCOUNT_CREATION = [
  'sign up',
  'register(ed|ing)?',
  'registration',
  'create (an? )?account',
  'new account',
  'activate (your )?account',
  'registrier\\w*',
  'konto (erstellen|anlegen|eröffnen)',
  "(s['’])?inscri(re|ption)",
  'créer un compte',
  'registr(o|ar|arse)',
  'crear (una )?cuenta',
];

const EMAIL_VERIFICATION = [
  'subscribe',
  'subscription',
  'newsletter',
  'opt in',
  'e mail (verification|verify|link|confirmation)',
  'verify (your )?(e mail|account)',
  'confirm (your )?(e mail|subscription)',
  'magic link',
];

const LOGIN_IDENTITY_FAILURE = [
  'account (was )?not found',
  'find your account',
  'no (such )?account',
  "account (does not|doesn['’]?t) exist",
  'user(name)? not found',
  'unrecognized (account|e mail|user)',
  '(e mail|account|user) (is )?not registered',
  "couldn['’]?t (find|locate) (your |the )?account",
  '(log|sign) in failed',
  'unable to (log|sign) in',
  'failed to (log|sign) in',
  'invalid (log in|credentials|e mail or password)',
];

const ACCOUNT_CREATION_PATTERN = phrasePattern(ACCOUNT_CREATION);
const EMAIL_VERIFICATION_PATTERN = phrasePattern([...ACCOUNT_CREATION, ...EMAIL_VERIFICATION]);
const LOGIN_IDENTITY_FAILURE_PATTERN = phrasePattern(LOGIN_IDENTITY_FAILURE);

const VERIFICATION_PENDING_PATTERNS = [
  /check\s+your\s+(e-?mail|inbox|spam)/i,
  /(verification|confirmation)\s+(e-?mail|link)\s+((has\s+been|was|is)\s+)?(sent|on\s+its\s+way)/i,
  /we[\s'’]*(ha)?ve\s+sent\s+(you\s+)?(an?\s+)?(e-?mail|link|confirmation|verification)/i,
  /sent\s+(you\s+)?an?\s+(verification|confirmation)\s+(link|e-?mail)/i,
  /confirm\s+your\s+(e-?mail|subscription|account)/i,
  /verify\s+your\s+(e-?mail|account)/i,
];

/** Whether the work at hand leads to an e-mail with a link or code to follow. */
export function indicatesEmailVerificationIntent(...values: unknown[]): boolean {
  return values.some(value => matches(EMAIL_VERIFICATION_PATTERN, value));
}

export function indicatesAccountCreationIntent(...values: unknown[]): boolean {
  return values.some(value => matches(ACCOUNT_CREATION_PATTERN, value));
}

/** Whether the screen waits for the user to follow such an e-mail. */
export function screenIndicatesVerificationPending(screenText: unknown): boolean {
  return VERIFICATION_PENDING_PATTERNS.some(pattern => matches(pattern, screenText));
}

/** Whether the text tells of a login that failed because the site does not know who signs in. */
export function describesLoginIdentityFailure(text: unknown): boolean {
  return matches(LOGIN_IDENTITY_FAILURE_PATTERN, text);
}

function matches(pattern: RegExp, value: unknown): boolean {
  return typeof value === 'string' && pattern.test(value);
}

/** Whole phrases. Between two words may stand a blank, a hyphen or nothing: "sign up", "sign-up", "signup". */
function phrasePattern(phrases: string[]): RegExp {
  return new RegExp(`\\b(${phrases.join('|').replaceAll(' ', '[\\s-]?')})\\b`, 'i');
}
