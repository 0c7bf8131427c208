// Models leave out the typed controls of a task although its wording implies them. Only what is missing is filled in.
import type { AuthMode, AuthSurfaceKind, ExternalCapability, IdentityPosture } from '@zorvanta/shared-types';
import { LOGIN_AREA_NAME_RE, SIGNUP_AREA_NAME_RE } from '../../accounts/signupArea.ts';
import { WRONG_LOGIN } from '../../accounts/typedAccounts.ts';
import { matcherOf } from '../../reading/negators.ts';
import type { LeadAgent } from '../lead.ts';
import {
  readAreaAuthMode,
  readAreaAuthSurfaceKind,
  readAreaIdentityPosture,
  readCapabilities,
} from './areaIntent.ts';

/**
 * An absent key means that nothing is known, and only such keys are filled in. False for
 * allowExternalNavigation is an answer and stays.
 */
export interface IntentProducerControls {
  authMode?: AuthMode;
  authSurfaceKind?: AuthSurfaceKind;
  identityPosture?: IdentityPosture;
  requiredCapabilities?: ExternalCapability[];
  allowExternalNavigation?: boolean;
}

/**
 * The same keys with unchecked values: nothing of it is used before normalizeControls has read it.
 */
type IntentGiven = { [Key in keyof IntentProducerControls]: unknown };

/** Everything that is known of the task in words. */
interface IntentEvidence {
  taskText?: string;
  area?: string;
  label?: string;
  prompt?: string;
  focus?: readonly string[];
  url?: string;
  scope?: readonly string[];
}

/**
 * The controls hold what was given together with what was filled in. A given value that could not
 * be read is missing from them and is not listed as repaired.
 */
interface IntentRepair {
  controls: IntentProducerControls;
  /** In the order in which they were filled in. */
  repairedFields: (keyof IntentProducerControls)[];
}

/** The same in the form of a call for an agent; what had to be filled in is noted. */
export function completeControls(
  runtime: Pick<LeadAgent, 'log'>,
  source: 'direct task' | 'scope plan',
  given: IntentGiven,
  evidence: IntentEvidence,
) {
  const { controls, repairedFields } = repairIntentProducerControls(given, evidence);
  if (repairedFields.length > 0) {
    const message = `intent_producer_contract: repaired ${source} controls`;
    runtime.log('warn', 'CoordinatorRuntime', message, { repairedFields });
  }
  // Callers get the capabilities wrapped in an object, not as the flat list used in here. Without
  // any, the key is left out and not set to undefined.
  const { requiredCapabilities: capabilities, ...others } = controls;
  return { ...others, ...(capabilities && { requiredCapabilities: { capabilities } }) };
}

/** The controls may be as a model sent them. */
export function repairIntentProducerControls(given: IntentGiven, evidence: IntentEvidence): IntentRepair {
  // This is a new object, so filling in below does not change what the caller passed.
  const controls = normalizeControls(given);
  const repairedFields: IntentRepair['repairedFields'] = [];
  // Sets a control and notes its name in one step, so that the two cannot drift apart. Undefined
  // means that the words gave no answer: it neither creates a key nor counts as a repair.
  const fillIn = <Key extends keyof IntentProducerControls>(key: Key, value: IntentProducerControls[Key]) => {
    if (value === undefined) return;
    controls[key] = value;
    repairedFields.push(key);
  };
  const text = producerEvidence(evidence);

  // This has to come before the entrance is looked for, because that step runs only under
  // under_test. "pls test login" gets its mode here and its kind, login, right below.
  if (!controls.authMode && testsEntrance(text)) fillIn('authMode', 'under_test');
  if (controls.authMode === 'under_test' && !controls.authSurfaceKind) {
    fillIn('authSurfaceKind', firstNamedEntrance(text));
  }
  const known = controls.requiredCapabilities ?? [];
  // Only the lengths are compared afterwards, so a capability that was given and is also found in
  // the text has to end up in the list once. A duplicate would pass for a repair.
  const needed = readCapabilities([...known, ...capabilitiesIn(text)]);
  if (needed.length > known.length) fillIn('requiredCapabilities', needed);
  // Compared with undefined because a given false must not be overruled by the wording.
  if (controls.allowExternalNavigation === undefined && wantsExternalLinks(text)) {
    fillIn('allowExternalNavigation', true);
  }
  return { controls, repairedFields };
}

/**
 * Reads each control on its own, so one unusable value does not cost the others. An empty list of
 * capabilities counts as none given.
 */
export function normalizeControls(given: IntentGiven) {
  const requiredCapabilities = readCapabilities(given.requiredCapabilities);
  const controls: IntentProducerControls = {
    authMode: readAreaAuthMode(given.authMode),
    authSurfaceKind: readAreaAuthSurfaceKind(given.authSurfaceKind),
    identityPosture: readAreaIdentityPosture(given.identityPosture),
    requiredCapabilities: requiredCapabilities.length > 0 ? requiredCapabilities : undefined,
    allowExternalNavigation:
      typeof given.allowExternalNavigation === 'boolean' ? given.allowExternalNavigation : undefined,
  };
  // A key that is present but undefined would be carried along when completeControls spreads the
  // controls into its result.
  for (const key of Object.keys(controls) as (keyof IntentProducerControls)[]) {
    if (controls[key] === undefined) delete controls[key];
  }
  return controls;
}

/**
 * The order counts: firstNamedEntrance takes the earliest match, so an entrance in the task text
 * wins over one in the area, the prompt or the address.
 */
const producerEvidence = (evidence: IntentEvidence): string => {
  const { taskText, area, label, prompt, focus = [], url, scope = [] } = evidence;
  // Blank parts are dropped. The line breaks keep the parts separate for patterns that use a dot:
  // "check" in the task does not reach an "external link" in the prompt.
  return [taskText, area, label, prompt, ...focus, url, ...scope].filter(text => text?.trim()).join('\n');
};

// ---- What the words imply

const RESET = matcherOf(
  '(?:reset|forgot(?:ten)?)[ -]?(?:(?:the|your|my) )?password|password[ -]?reset|passwort (?:vergessen|zurücksetzen)',
);
const LOGOUT = matcherOf('log(?:ging)?[ -]?out|sign(?:ing)?[ -]?out|abmelden|выход|выйти');
/**
 * Where two patterns match at the same position, the earlier row wins, since sorting keeps the
 * order of equals.
 */
const ENTRANCES: readonly (readonly [AuthSurfaceKind, RegExp])[] = [
  ['login', LOGIN_AREA_NAME_RE],
  ['signup', SIGNUP_AREA_NAME_RE],
  ['password_reset', RESET],
  ['logout', LOGOUT],
];

/**
 * Enough by itself to count as a test of the entrance, wherever in the text it stands.
 */
const LOGIN_FLOW = matcherOf('(?:log[ -]?in|sign[ -]?in|authentication)\\s+flow');
/**
 * Text is split at these words, and what follows them is examined. Articles are swallowed too, so
 * that "Check the login history" leaves "login history". The groups do not capture, because split
 * would put captured text among the parts.
 */
const TESTING = matcherOf(
  '(?:test|check|verify|try|teste|prüfe|проверь|протестируй)(?: (?:the|my|our|that|if|how|user|den|die|das|ob))*',
);
/** Behind the entrance that is tested. "Login history" is none. */
const NOTHING_ELSE =
  /^(?:\s*$|\s*[^\s\p{L}]|\s+(?:page|form|flow|screen|area|works?|with|using|as|and|again|for|on|at|errors?|fails?|mit|с)(?!\p{L}))/u;

/** A wrong password is also a matter of forms behind the login, which an agent that starts signed out cannot reach. */
const testsEntrance = (text: string): boolean =>
  LOGIN_FLOW.test(text) ||
  (WRONG_LOGIN.test(text) && LOGIN_AREA_NAME_RE.test(text)) ||
  text.split(TESTING).slice(1).some(beginsWithEntrance);

/**
 * Takes the text behind a testing verb and wants an entrance at its very start, with nothing
 * behind it that makes it something else. For "pls test login" nothing is left after "login",
 * which passes; in "login history" the word "history" is left, which does not.
 */
function beginsWithEntrance(text: string): boolean {
  // The split leaves the space after the verb, and with it no match could be at index 0.
  const tested = text.slice(0, 100).trimStart();
  return ENTRANCES.some(([, pattern]) => {
    const found = pattern.exec(tested);
    return found?.index === 0 && NOTHING_ELSE.test(tested.slice(found[0].length));
  });
}

/**
 * Words that name no entrance. They decide only where none is named at all, and then for login.
 */
const SECRETS = matcherOf('password|credentials|passwort|kennwort|парол\\p{L}+');

/** Login pages lead to the other entrances, so the one that is named first is meant. */
function firstNamedEntrance(text: string): AuthSurfaceKind | undefined {
  // A pattern that does not occur yields -1 and has to go before sorting, or it would come first.
  const [first] = ENTRANCES.map(([kind, pattern]) => ({ kind, at: text.search(pattern) }))
    .filter(({ at }) => at >= 0)
    .toSorted((one, other) => one.at - other.at);
  return first?.kind ?? (SECRETS.test(text) ? 'login' : undefined);
}

/** Many apps have an inbox and text messages of their own: only those that confirm something are meant. */
const CAPABILITY_WORDS: readonly (readonly [ExternalCapability, RegExp])[] = [
  [
    'email_verification',
    matcherOf(
      [
        'check_email|e-?mail[ -]?(?:verification|verify|confirmation|link)|verify(?: (?:the|your))?[ -]?e-?mail',
        '(?:confirmation|verification|activation|welcome|reset)[ -]?(?:e-?mail|mail|link)',
        'bestätigungs-?(?:mail|e-?mail|link)|письм\\p{L}+ (?:с|для) подтвержд\\p{L}+',
      ].join('|'),
    ),
  ],
  ['email_verification', /確認メール|認証メール|验证邮件|確認郵件/],
  [
    'oauth_redirect',
    matcherOf(
      '(?:oauth|sso)[ -]?redirect|third[ -]?party[ -]?(?:(?:oauth|sso)[ -]?)?redirect|external oauth provider',
    ),
  ],
  [
    'sms_verification',
    matcherOf(
      '(?:sms|phone|text[ -]?message)[ -]?(?:code|verification|confirmation|otp)|(?:code|otp)s? (?:by|via|per|from|in) (?:an? |the )?(?:sms|phone|text[ -]?message)|sms-?code|(?:смс|sms)[ -]?код\\p{L}*',
    ),
  ],
];

/**
 * Email has two rows, so a text that matches both yields it twice; the caller passes the list
 * through readCapabilities.
 */
const capabilitiesIn = (text: string): ExternalCapability[] =>
  CAPABILITY_WORDS.flatMap(([capability, words]) => (words.test(text) ? [capability] : []));

/**
 * The verb has to stand right before "external", with at most "any" between them. One such ban
 * outweighs every request in the text: "Do not open external links; verify the external link list"
 * allows nothing.
 */
const NO_EXTERNAL_NAV_RE =
  /\b(?:do not|don['’]?t|never)\s+(?:follow|open|visit|validate|check|test)\s+(?:any\s+)?external\b/i;
/**
 * Either a verb, then "external" within 80 characters and "link" within 50 more, or "external"
 * followed by docs, which needs no verb.
 */
const EXTERNAL_LINK_VALIDATION_RE =
  /\b(?:validate|verify|check|test|open|follow)\b.{0,80}\bexternal\b.{0,50}\blink|\bexternal\b.{0,50}\b(?:documentation|docs)\b/i;

const wantsExternalLinks = (text: string): boolean =>
  !NO_EXTERNAL_NAV_RE.test(text) && EXTERNAL_LINK_VALIDATION_RE.test(text);
