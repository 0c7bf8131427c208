import type { TestPlanRecord } from '@zorvanta/shared-types';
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
    outline: '- button "Log out"\n- link "Orders"',
    clicks: { 'Log out': '/', Orders: '/orders' },
  },
  '/orders': { outline: '- heading "Orders"' },
};
const PLAN = newPlan([
  { type: 'action', text: "Log in as 'Ada'" },
  { type: 'action', text: 'Click "Orders"' },
]);
const ENTER = ['type_project_credential_at', { credentialName: 'Ada' }] as const;
const click = (label: string) => ['click_at', { label }] as const;

/** A passed run with these actions in its first step. */
async function runWith(actions: readonly (readonly [string, object])[], saved: TestPlanRecord = PLAN) {
  const runner = newRunner({ plan: PLAN, pages: PAGES });
  const { computerUseService } = runner.runtime.baseDeps;
  const profiles: ProjectProfile[] = [];
  const cookie = { name: 'session', value: '1', domain: 'shop.test', path: '/' };
  computerUseService.getStorageState = async () => ({ cookies: [cookie], origins: [] }) as never;
  computerUseService.saveProjectProfile = async (_projectId, profile) => void profiles.push(profile);
  runner.store.plans.set(PLAN.id, saved);
  const run = runner.beginRun();
  run.mayKeepProfile = true;
  run.mayLearnSignIn = true;
  run.accounts = [{ name: 'Ada' }];
  await runner.call('signal_step', { stepIndex: 1 });
  for (const [name, args] of actions) await runner.call(name, { ...args });
  const stepResults = [1, 2].map(stepIndex => ({ stepIndex, status: 'passed' as const }));
  await book(run, { status: 'passed', terminationReason: 'completed', stepResults });
  await keepSignIn(run);
  return { accounts: profiles.map(({ account }) => account), plan: runner.store.plans.get(PLAN.id)! };
}

test.each<[what: string, actions: (readonly [string, object])[], accounts: string[]]>([
  ['signs in', [ENTER, click('Sign in')], ['Ada']],
  ['signs out again', [ENTER, click('Sign in'), click('Log out')], []],
  ['signs in anew', [ENTER, click('Sign in'), click('Log out'), ENTER, click('Sign in')], ['Ada']],
  ['never signs in', [click('Sign in')], []],
])(
  'the browser is kept for later runs when somebody is signed in: a run that %s',
  async (_what, actions, accounts) => {
    expect((await runWith(actions)).accounts).toEqual(accounts);
  },
);

test('a plan learns its sign-in, unless the user has changed that meanwhile', async () => {
  const actions = [ENTER, click('Sign in'), click('Orders')];
  const { plan } = await runWith(actions);
  expect(plan).toMatchObject({
    authMode: 'precondition',
    steps: [
      { authRole: 'probe', authCheck: { pattern: expect.stringContaining('/account') } },
      { authRole: 'login', credentialRole: 'Ada' },
      { text: 'Click "Orders"' },
    ],
  });
  const renamed = { ...PLAN, title: 'My orders', updatedAt: 2 };
  expect((await runWith(actions, renamed)).plan).toMatchObject({ title: 'My orders', steps: plan.steps });
  const other = {
    ...PLAN,
    steps: [{ type: 'action', text: 'Sign in' } as const, PLAN.steps[1]!],
    updatedAt: 2,
  };
  expect((await runWith(actions, other)).plan).toEqual(other);
});
