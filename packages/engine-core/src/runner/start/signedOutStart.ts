// Which plans cannot begin with a browser that is signed in.
import type { PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { LOGIN_AREA_NAME_RE, SIGNUP_AREA_NAME_RE } from '../../accounts/signupArea.ts';
import { CONDITION } from '../../plans/stepControls.ts';
import { isDeniedAt, matcherOf } from '../../reading/negation.ts';
import { SIGN_OUT } from '../steps/signInCapture.ts';

/**
 * A plan that signs in or up would look for a form that a signed-in user does not get. One that signs out first needs
 * somebody who is signed in, though it names the sign-in page afterwards.
 */
export function beginsSignedOut({ steps }: Pick<TestPlanRecord, 'steps'>): boolean {
  for (const step of steps) {
    const { authRole, type, text } = step;
    if (authRole === 'login') return true;
    const entry = placeOfEntrance(step);
    const exit =
      type === 'verify' || CONDITION.test(text) ? Infinity : (SIGN_OUT.exec(text)?.index ?? Infinity);
    if (entry !== exit) return entry < exit;
  }
  return false;
}

const ENTRANCE = new RegExp(`${LOGIN_AREA_NAME_RE.source}|${SIGNUP_AREA_NAME_RE.source}`, 'giu');
const WITHOUT = /(?:without|ohne|sans|sin) (?:\p{L}+ )?$/iu;

function placeOfEntrance({ type, text }: PlanStep): number {
  const blank = (words: string) => ' '.repeat(words.length);
  for (const { 0: words, index } of text.replace(NO_ENTRANCE, blank).matchAll(ENTRANCE)) {
    // 'Verify that no "Sign in" button is shown' wants a signed-in user, "that the cart works without login" does not.
    const isAbsent = type === 'verify' && isDeniedAt(text, index, index + words.length);
    if (!isAbsent || WITHOUT.test(text.slice(0, index))) return index;
  }
  return Infinity;
}

const SIGNING_IN = '(?:log|sign)[ -]?in|sign[ -]?up|registration|connexion|inicio de sesión|acceso|входа?';
const A = '(?:(?:the|an?|this|that|another|our|your|new) )';

/** The same words, for something that signed-in people see or do. */
const NO_ENTRANCE = new RegExp(
  matcherOf(
    [
      // "Login history", "the journal of the last sign-in"
      `(?:${SIGNING_IN})[ -](?:histor(?:y|ies)|logs?|journal|activit(?:y|ies)|attempts?|events?|records?|reports?|statistics|stats|sessions?|times?|dates?|audit|alerts?|notifications?|settings|verlauf|protokoll)`,
      `(?:histor\\p{L}*|logs?|journal|registro|verlauf|protokoll) (?:of|der|des|del?|d') ?${A}*(?:${SIGNING_IN})`,
      `(?:истори|журнал)\\p{L}* (?:${SIGNING_IN})`,
      `(?:last|latest|recent|previous) (?:${SIGNING_IN})(?! (?:page|form|screen))`,
      '(?:factor|step|faktor)[ -]authentication',
      // "Open the activity log in the sidebar"
      '(?:the|activity|audit|event|error|change|server|access|system) log in (?:the|its|an?)',
      // "Register the return"
      `register ${A}+(?!(?:\\p{L}+ ){0,2}(?:users?|accounts?|customers?|members?|persons?|profiles?|e-?mail|page|form|button|link))\\p{L}+`,
      'registered|cash register|register of',
      '(?:event|course|class|conference|vehicle|car|product|warranty|device|domain) registration',
      'registration (?:numbers?|dates?|fees?|plates?|certificates?)',
      `sign[ -]?up for ${A}*(?:\\p{L}+ )?(?:newsletter|webinar|event|course|class|workshop|updates)`,
      // Of somebody else
      `(?:create |add )?${A}*account for ${A}*(?:customer|client|supplier|vendor|employee|colleague|patient|student|company|department|team)`,
    ].join('|'),
  ),
  'giu',
);
