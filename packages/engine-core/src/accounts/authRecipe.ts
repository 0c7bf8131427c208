// Learns from a run how its plan signs in, so that later runs can find out first whether they have to.
import {
  type AuthCheck,
  credentialNameReferenceRegExp,
  findQuotedCredentials,
  findUnquotedEmails,
  normalizeAuthSetup,
  type PlanStep,
  type TestPlanRecord,
  uniqueNamesExcept,
} from '@zorvanta/shared-types';
import type { CredentialSummary } from '../contracts/services.ts';
import { extractUrlLiterals, parseUrlLiteral } from '../reading/urls.ts';
import { wordsOnly } from '../reading/words.ts';
import { isSignInAddress } from '../scope/navigationBoundary.ts';
import { meansAccount } from './projectCredentials.ts';
import { escapeForPattern } from './testingEmailPolicy.ts';

const PROBE_TEXT = 'Verify the session is already authenticated';

/**
 * How to tell by its address that a page is one for signed-in users. `signInUrl` is the page on which the account was
 * entered: many applications show their sign-in form in place of any page, and then no address tells anything.
 */
export function inferAuthCheckFromUrl(landingUrl: string, signInUrl?: string): AuthCheck | undefined {
  const url = URL.parse(landingUrl);
  if (!url || isSignInAddress(url)) return undefined;
  const path = pathOf(url);
  // The start page is there for everybody, and behind "#/" stands the address that counts.
  if (!path || /^#!?\//.test(url.hash) || path === pathOf(URL.parse(signInUrl ?? ''))) return undefined;
  return { kind: 'urlMatches', pattern: BEFORE_PATH + escapeForPattern(path) + BEHIND_PATH };
}

const BEFORE_PATH = String.raw`^\w+://[^/?#]*`;
const BEHIND_PATH = '/?(?:[?#]|$)';

/**
 * The page that such a check was learned on: the start page may look the same for everybody, and the steps after the
 * sign-in go on from this one. Nothing for a check that was written by hand.
 */
export function pageOfAuthCheck({ pattern = '' }: AuthCheck, startUrl: string): string | undefined {
  if (!pattern.startsWith(BEFORE_PATH) || !pattern.endsWith(BEHIND_PATH)) return undefined;
  const path = pattern.slice(BEFORE_PATH.length, -BEHIND_PATH.length).replace(/\\(.)/g, '$1');
  return URL.parse(path, startUrl)?.href;
}

const pathOf = (url: URL | null): string | undefined => url?.pathname.replace(/\/$/, '');

/** The last of the steps that signed in. Steps count from 0. */
export function computeLoginBlockEnd(loginStepIndexes: Iterable<number>): number | undefined {
  const indexes = [...loginStepIndexes];
  return indexes.length > 0 ? Math.max(...indexes) : undefined;
}

/**
 * Whether a plan signs in on the way to something else. Who looks first at what the sign-in has brought tests it: a browser
 * that is signed in already greets nobody. And half a sign-in, which goes on behind the block, is none to leave out.
 */
export function hasPostLoginAction(steps: readonly PlanStep[], loginBlockEnd: number): boolean {
  const next = steps[loginBlockEnd + 1];
  return next !== undefined && next.type !== 'verify' && !isOnlySignIn(next);
}

/**
 * The plan with its sign-in marked as such, behind a look whether it is needed. `account` is the one that the run signed
 * in with. Returns the plan itself when a skipped sign-in could skip anything else.
 */
export function migratePlanWithCapturedAuth(
  plan: TestPlanRecord,
  loginBlockEnd: number,
  authCheck: AuthCheck,
  account?: CredentialSummary,
): TestPlanRecord {
  const block = plan.steps.slice(0, loginBlockEnd + 1);
  if (plan.authMode || block.length === 0 || !block.every(step => isOnlySignIn(step, account))) return plan;
  const loginSteps = block.map(
    (step): PlanStep => ({
      ...step,
      type: 'setup',
      authRole: 'login',
      // Runs are refused when their sign-in names no stored account.
      ...(account && { credentialRole: account.name }),
    }),
  );
  const probe: PlanStep = { text: PROBE_TEXT, type: 'setup', authRole: 'probe', authCheck };
  const steps = [probe, ...loginSteps, ...plan.steps.slice(loginBlockEnd + 1)];
  return { ...plan, ...normalizeAuthSetup(steps), updatedAt: Date.now() };
}

// ---- Whether a step does nothing but sign in

const LONGEST_STEP = 300;
const SIGN_IN = /\b(?:log ?in|sign ?in|authenticate|sso|password|email|user ?name|credentials?)\b/;
const GOES_ON =
  /^(?:click|tap|press|select)(?: on)?(?: the)? (?:continue|next|submit|enter)(?: button| key)?$/;
/** With these alone nothing else can be meant: "Log in and open the cart" does more. */
const WORDS = new Set(
  `a account address and app application as at authenticate button by click continue correct credential
  credentials email enter existing field fill for form go google in into link log login microsoft my name
  navigate next of okta on open page password press project provide screen select sign signin site sso
  stored submit tap the then to type use user username using valid via visit website with your`.split(/\s+/),
);

export function isOnlySignIn(step: PlanStep, account?: CredentialSummary): boolean {
  const { type, text, criteria, verbatimInput, fileAssets, credentialRole } = step;
  if (type === 'verify' || criteria?.length || verbatimInput || fileAssets?.length) return false;
  if (text.length > LONGEST_STEP) return false;

  const named = [...findQuotedCredentials(text).map(({ name }) => name), ...findUnquotedEmails(text)];
  const isOther = (name: string) => account !== undefined && !meansAccount(name, account);
  if (uniqueNamesExcept([...named, credentialRole], []).some(isOther)) return false;

  const withoutPages = extractUrlLiterals(text)
    .filter(isSignInPage)
    .reduce((rest, address) => rest.replaceAll(address, ' sign in '), text);
  const withoutNames = uniqueNamesExcept([...named, account?.name, account?.login], []).reduce(
    (rest, name) => rest.replace(credentialNameReferenceRegExp(name.trim(), 'g'), ' '),
    withoutPages,
  );
  const said = wordsOf(withoutPages);
  return (SIGN_IN.test(said) || GOES_ON.test(said)) && wordsOf(withoutNames).split(' ').every(isSignInWord);
}

const wordsOf = (text: string): string => wordsOnly(text.replace(/\be-mail\b/gi, 'email'));
const isSignInWord = (word: string): boolean => !word || WORDS.has(word);

function isSignInPage(address: string): boolean {
  const url = parseUrlLiteral(address);
  return url !== null && isSignInAddress(url);
}
