/*
 * Pins down when a plan's sign-in may be marked as skippable. One half covers the address check:
 * which landing pages yield a pattern and which addresses that pattern accepts. The other half
 * sends blocks of steps through `migratePlanWithCapturedAuth` by way of the `migrate` helper,
 * which tells a rewritten plan from one handed back untouched. The cases lean towards refusing,
 * since a step skipped wrongly would drop part of a test.
 */
import type { PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import {
  computeLoginBlockEnd,
  hasPostLoginAction,
  inferAuthCheckFromUrl,
  migratePlanWithCapturedAuth,
} from './authRecipe.ts';

const APP = 'https://app.shop.test';

// The host may differ, and a closing slash, query or fragment may follow, but the path has to be
// the whole path. "/login?next=/dashboard" fails because the pattern allows no "/", "?" or "#"
// between the scheme's slashes and the path, and "/dashboard/help" fails because more path
// follows.
test.each<[address: string, isSignedIn: boolean]>([
  [`${APP}/dashboard`, true],
  [`${APP}/dashboard/?tab=orders#top`, true],
  ['http://localhost:3000/dashboard', true],
  [`${APP}/login?next=/dashboard`, false],
  [`${APP}/login#/dashboard`, false],
  [`${APP}/`, false],
  [`${APP}/dashboard/help`, false],
  [`${APP}/public/dashboard`, false],
])('after a sign-in that led to the dashboard, %s is for signed-in users: %s', (address, isSignedIn) => {
  // The landing address carries "?welcome=1", yet the pattern is built from "/dashboard" alone.
  // The sign-in page mentions the dashboard in its query, which does not make the two paths equal.
  const check = inferAuthCheckFromUrl(`${APP}/dashboard?welcome=1`, `${APP}/login?next=/dashboard`);
  expect(new RegExp(check!.pattern!).test(address)).toBe(isSignedIn);
});

// Each row meets another reason to give up: a path that is empty once its slash is cut, a sign-in
// address, the same path "/orders" before and after signing in, a route kept in the fragment, and
// a text that does not parse as an address.
test.each<[string, landing: string, signIn?: string]>([
  ['the start page', `${APP}/`],
  ['a sign-in page that is still open', `${APP}/login`],
  ['a page that shows the sign-in form itself', `${APP}/orders`, `${APP}/orders?expired=1`],
  ['an address behind the path', `${APP}/app#/orders`],
  ['no address', 'about the orders'],
])('nothing tells signed-in users from others by %s', (_, landing, signIn) => {
  expect(inferAuthCheckFromUrl(landing, signIn)).toBeUndefined();
});

const buyer = { name: 'Buyer', login: 'ann@shop.test' };
const authCheck = { kind: 'urlMatches', pattern: '/orders' } as const;
const order: PlanStep = { text: 'Order a lamp', type: 'action' };

/**
 * Appends an order behind the block, so that `block.length - 1` is the end of the sign-in and
 * something is left to test. A refused migration returns the very same object, so identity is
 * enough to detect it, and `undefined` stands for "unchanged".
 */
function migrate(block: (string | PlanStep)[], account?: typeof buyer) {
  const steps = block.map(
    (step): PlanStep => (typeof step === 'string' ? { text: step, type: 'action' } : step),
  );
  const plan = { steps: [...steps, order], updatedAt: 1 } as TestPlanRecord;
  const migrated = migratePlanWithCapturedAuth(plan, block.length - 1, authCheck, account);
  return migrated === plan ? undefined : migrated;
}

// Several steps come out as one whose text joins theirs with ". ". "Click Next" names no sign-in
// by itself and passes as a step that merely goes on.
test.each<[string[], signIn: Partial<PlanStep>]>([
  [["Sign in as 'Buyer'"], { text: "Sign in as 'Buyer'" }],
  [['Log in to the app with the Buyer account'], { text: 'Log in to the app with the Buyer account' }],
  [
    [`Open ${APP}/login`, 'Enter "ann@shop.test" as the e-mail address', 'Click Next', 'Enter the password'],
    {
      text: `Open ${APP}/login. Enter "ann@shop.test" as the e-mail address. Click Next. Enter the password`,
    },
  ],
  [['Open the login page', 'Sign in with Google'], { text: 'Open the login page. Sign in with Google' }],
])('a sign-in of %j becomes one that can be skipped', (block, signIn) => {
  const migrated = migrate(block, buyer);
  expect(migrated).toMatchObject({ authMode: 'precondition', updatedAt: expect.any(Number) });
  expect(migrated?.steps).toEqual([
    { text: 'Verify the session is already authenticated', type: 'setup', authRole: 'probe', authCheck },
    { ...signIn, type: 'setup', authRole: 'login', credentialRole: 'Buyer' },
    order,
  ]);
});

// One unsuitable step spoils the whole block. "empty" and "cart", or "wrong", are not among the
// words a sign-in may consist of; criteria and verbatim input would be lost by skipping; and
// "Admin" does not mean the account given, "Buyer".
test.each<[string, (string | PlanStep)[]]>([
  ['other steps before it', ['Open the pricing page', 'The price is 49 EUR', "Sign in as 'Buyer'"]],
  ['more in the same step', ["Sign in as 'Buyer' and empty the cart"]],
  [
    'a check',
    [{ text: 'Enter the password', type: 'action', criteria: [{ check: 'It is hidden', strict: true }] }],
  ],
  ['a text of the user', [{ text: 'Enter the user name', type: 'action', verbatimInput: ' ann ' }]],
  ['an account that the run did not use', ["Sign in as 'Admin'"]],
  ['a wrong password first', ['Sign in with a wrong password', "Sign in as 'Buyer'"]],
])('a plan stays as it is with %s', (_, block) => {
  expect(migrate(block, buyer)).toBeUndefined();
});

// The end of the block is the highest index, whatever order the indexes come in. With the block
// ending at 0 an action follows, so the plan goes on; with 1 a verify step follows, which examines
// the sign-in itself and forbids skipping it.
test('a plan that ends with its sign-in tests the sign-in', () => {
  const steps = [order, order, { ...order, type: 'verify' as const }];
  expect(computeLoginBlockEnd(new Set([1, 0]))).toBe(1);
  expect(computeLoginBlockEnd([])).toBeUndefined();
  expect([0, 1].map(end => hasPostLoginAction(steps, end))).toEqual([true, false]);
});

testHostileTexts({
  inferAuthCheckFromUrl: text => inferAuthCheckFromUrl(`${APP}/a${text}`, `${APP}/a${text}`),
  migratePlanWithCapturedAuth: text => migrate([`Sign in ${text}`], buyer),
});
