// Which plans cannot begin with a browser that is signed in.
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { LOGIN_AREA_NAME_RE, SIGNUP_AREA_NAME_RE } from '../../accounts/signupArea.ts';
import { CONDITION } from '../../plans/stepControls.ts';
import { SIGN_OUT } from '../steps/signInCapture.ts';

/**
 * A plan that signs in or up would look for a form that a signed-in user does not get. One that signs out first needs
 * somebody who is signed in, though it names the sign-in page afterwards.
 */
export function beginsSignedOut({ steps }: Pick<TestPlanRecord, 'steps'>): boolean {
  for (const { authRole, type, text } of steps) {
    if (authRole === 'login') return true;
    const entry = placeOf(text, LOGIN_AREA_NAME_RE, SIGNUP_AREA_NAME_RE);
    const exit = type === 'verify' || CONDITION.test(text) ? Infinity : placeOf(text, SIGN_OUT);
    if (entry !== exit) return entry < exit;
  }
  return false;
}

const placeOf = (text: string, ...patterns: readonly RegExp[]): number =>
  Math.min(...patterns.map(pattern => pattern.exec(text)?.index ?? Infinity));
