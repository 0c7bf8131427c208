/*
 * Checks what remains of a passed run that signed in: a browser profile kept for an account, and a
 * plan whose sign-in has become a precondition. `runWith` drives each test: it plays tool calls
 * against a small fake shop, books the run as passed, calls `keepSignIn`, and returns the accounts
 * of the saved profiles with the plan that the store then holds.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ProjectProfile } from '../../contracts/browserService.ts';
import { newPlan, newRunner } from '../runner.fixture.ts';
import { book } from '../runRecord.ts';
import { keepSignIn } from './signInCapture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const PAGES = {
  '/': { outline: '- button "Sign in"', clicks: { 'Sign in': '/account' } },
  '/account': {
    outline: '- button "Log out"\n- link "Orders"\n- button "Stay signed in"',
    clicks: { 'Log out': '/', Orders: '/orders' },
  },
  '/orders': { outline: '- heading "Orders"' },
};
const PLAN = newPlan([
  { type: 'action', text: "Log in as 'Ada'" },
  { type: 'action', text: 'Click "Orders"' },
]);
const ENTER = ['type_project_credential_at', { credentialName: 'Ada' }] as const;
// Also a card's code, a key or the password of a user that an admin adds.
const ENTER_CODE = ['type_text_at', { label: 'Password of the new user', text: 'slow-mornings-7' }] as const;
const click = (label: string) => ['click_at', { label }] as const;
const next = (stepIndex: number) => ['signal_step', { stepIndex }] as const;

/** A passed run with these actions, which begins its first step. `saved` is what the plan has become meanwhile. */
async function runWith(actions: readonly (readonly [string, object])[], saved = PLAN, plan = PLAN) {
  // Zoe's login is listed here and in `run.accounts`, Bea's in neither. An e-mail typed as Bea's
  // therefore names the kept profile, while Zoe's beside Ada's password keeps none.
  const config = { loginCredentialIdentities: ['zoe@shop.test'] };
  const runner = newRunner({ plan, pages: PAGES, config });
  const { computerUseService } = runner.runtime.baseDeps;
  const profiles: ProjectProfile[] = [];
  const cookie = { name: 'session', value: '1', domain: 'shop.test', path: '/' };
  computerUseService.getStorageState = async () => ({ cookies: [cookie], origins: [] }) as never;
  computerUseService.saveProjectProfile = async (_projectId, profile) => void profiles.push(profile);
  // The run works from `plan` while the store already holds `saved`. Where they differ, the user
  // has edited the plan during the run.
  runner.store.plans.set(PLAN.id, saved);
  const run = runner.beginRun();
  run.mayKeepProfile = true;
  run.mayLearnSignIn = true;
  // Somebody else signs in as what the account is called.
  run.accounts = [
    { name: 'Ada (2)', login: 'Ada' },
    { name: 'Ada' },
    { name: 'Zoe', login: 'zoe@shop.test' },
  ];
  // Without a `next(2)` among the actions, all of them fall under step 1, even the click on
  // "Orders".
  await runner.call('signal_step', { stepIndex: 1 });
  for (const [name, args] of actions) await runner.call(name, { ...args });
  const stepResults = [1, 2].map(stepIndex => ({ stepIndex, status: 'passed' as const }));
  // Booked as passed whatever the actions did, so `keepSignIn` cannot tell from the verdict
  // whether anybody signed in.
  await book(run, { status: 'passed', terminationReason: 'completed', stepResults });
  await keepSignIn(run);
  return { accounts: profiles.map(({ account }) => account), plan: runner.store.plans.get(PLAN.id)! };
}

// An empty list means that no profile was saved. The state at the end counts: signing out undoes a
// sign-in, and a new one after that gives one profile, not two. Another password typed after the
// sign-in also empties the list.
test.each<[what: string, actions: (readonly [string, object])[], accounts: string[]]>([
  ['signs in', [ENTER, click('Sign in')], ['Ada']],
  [
    'signs in as a colleague, who has the same password',
    [['type_text_at', { label: 'E-mail', text: 'bea@shop.test' }], ENTER, click('Sign in')],
    ['bea@shop.test'],
  ],
  [
    'signs in as a colleague, who has an account of her own with the same password',
    [['type_text_at', { label: 'E-mail', text: 'zoe@shop.test' }], ENTER, click('Sign in')],
    [],
  ],
  [
    'has the login from a credential of its own, and others may have the same password',
    [
      ['type_text_at', { label: 'E-mail', text: 'nobody@shop.test' }],
      ['type_project_credential_at', { credentialName: 'E-mail' }],
      ENTER,
      click('Sign in'),
    ],
    [],
  ],
  ['signs out again', [ENTER, click('Sign in'), click('Log out')], []],
  ['signs in anew', [ENTER, click('Sign in'), click('Log out'), ENTER, click('Sign in')], ['Ada']],
  ['may have registered somebody since', [ENTER, click('Sign in'), ENTER_CODE, click('Orders')], []],
  [
    'gives a new user the stored password',
    [ENTER, click('Sign in'), ['type_project_credential_at', { credentialName: 'Zoe' }], click('Orders')],
    [],
  ],
  ['never signs in', [click('Sign in')], []],
])(
  'the browser is kept for later runs when somebody is signed in: a run that %s',
  async (_what, actions, accounts) => {
    expect((await runWith(actions)).accounts).toEqual(accounts);
  },
);

test('a plan learns its sign-in, unless the user has changed that meanwhile', async () => {
  const actions = [ENTER, click('Sign in'), next(2), click('Orders')];
  const { plan } = await runWith(actions);
  // Two steps become three: a probe for the page behind the sign-in goes in front, and the first
  // step turns into a login that names its credential.
  expect(plan).toMatchObject({
    authMode: 'precondition',
    steps: [
      { authRole: 'probe', authCheck: { pattern: expect.stringContaining('/account') } },
      { authRole: 'login', credentialRole: 'Ada' },
      { text: 'Click "Orders"' },
    ],
  });
  const renamed = { ...PLAN, title: 'My orders', updatedAt: 2 };
  // Only title and time differ, so the sign-in is learned and the new title stays. In the next
  // case step 1 itself has other words, and the user's version is left alone.
  expect((await runWith(actions, renamed)).plan).toMatchObject({ title: 'My orders', steps: plan.steps });
  const other = {
    ...PLAN,
    steps: [{ type: 'action', text: 'Sign in' } as const, PLAN.steps[1]!],
    updatedAt: 2,
  };
  expect((await runWith(actions, other)).plan).toEqual(other);
});

test.each([
  ['in its turn', [ENTER, next(2), click('Sign in')], true],
  ['a step early, like with the Enter key', [ENTER, click('Sign in'), next(2)], false],
  ['before a question of the app', [ENTER, click('Sign in'), click('Stay signed in'), next(2)], false],
])('a plan never learns to leave out half of its sign-in: sent %s', async (_when, actions, isLearned) => {
  const planOf = (texts: string[]) => newPlan(texts.map(text => ({ type: 'action', text })));
  const signIn = ['Enter the password', 'Click "Sign in"'];
  const ofSignIn = planOf(signIn);
  // With nothing after its sign-in, the plan stays as it is in all three rows.
  expect((await runWith(actions, ofSignIn, ofSignIn)).plan).toEqual(ofSignIn);

  const ofOrders = planOf([...signIn, 'Click "Orders"']);
  const { plan } = await runWith([...actions, next(3), click('Orders')], ofOrders, ofOrders);
  const learned = ['probe', 'login', 'action'];
  // Both lists have three entries, so roles are compared: once learned, the two halves are one
  // login behind a probe. That takes a click on "Sign in" under marker 2; clicked before
  // `next(2)`, it belongs to step 1 and the plan stays.
  expect(plan.steps.map(({ type, authRole }) => authRole ?? type)).toEqual(
    isLearned ? learned : ofOrders.steps.map(({ type }) => type),
  );
});

test('a plan that checks what its sign-in has brought signs in each time', async () => {
  const [signIn, orders] = PLAN.steps;
  const plan = newPlan([signIn!, { type: 'verify', text: 'Check that it welcomes Ada' }, orders!]);
  const actions = [ENTER, click('Sign in'), next(3), click('Orders')];
  expect((await runWith(actions, plan, plan)).plan).toEqual(plan);
  // Here the check follows the visit to the orders, not the sign-in itself, so the plan may learn.
  const onItsWay = newPlan([signIn!, { ...orders!, type: 'setup' }, plan.steps[1]!]);
  expect(
    (await runWith([ENTER, click('Sign in'), next(2), click('Orders')], onItsWay, onItsWay)).plan.authMode,
  ).toBe('precondition');
});
