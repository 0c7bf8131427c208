/*
 * Checks when a run may skip its sign-in, which stored sign-in a session begins with, and how
 * skipped steps are reported. The tables build their inputs with run, child and keptFor from a few
 * shared steps and accounts, and each row is resolved afresh by resolveProjectAuthContext. Steps
 * to skip are indexes from 0, while the stepIndex of a result counts from 1.
 */
import type { PlanStep, SessionConfig, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { ProjectProfile } from '../contracts/browserService.ts';
import { type ProjectAuthContextInput, resolveProjectAuthContext } from './authContext.ts';
import { mergeSkippedStepResults } from './authPrepass.ts';

/**
 * An empty role stands for a plan whose marked step does not say whose sign-in it is; those rows
 * put the name into the text instead, or leave it out.
 */
const login = (credentialRole: string): PlanStep => ({
  text: 'Log in',
  type: 'setup',
  authRole: 'login',
  credentialRole,
});
const probe: PlanStep = {
  text: 'Look',
  type: 'setup',
  authRole: 'probe',
  authCheck: { kind: 'textVisible', text: 'Log out' },
};
/**
 * Setup like the sign-in but without an authRole, so it has to run even when the steps before it
 * are skipped.
 */
const prepare: PlanStep = { text: 'Empty the cart', type: 'setup' };
const act: PlanStep = { text: 'Order a lamp', type: 'action' };
const greeting: PlanStep = { text: 'Check that it welcomes Ann', type: 'verify' };

/**
 * Names no account, so by itself it leaves open who is signed in; keptFor adds that.
 */
const profile: ProjectProfile = { cookies: [{ name: 'session' }], origins: [] };
const buyer = { name: 'Buyer', login: 'ann@shop.test', secret: 'x' };
/**
 * Signs in with the very word that is the other account's name, so "Buyer" could mean either of
 * the two.
 */
const namesake = { name: 'Buyer (2)', login: 'Buyer', secret: 'y' };
/**
 * The rest replaces whole fields and merges nothing: a sessionConfig of {} also drops
 * persistBrowserProfile, and a testPlan given there makes the steps of the first argument
 * irrelevant.
 */
const run = (steps: PlanStep[], rest: Partial<ProjectAuthContextInput> = {}): ProjectAuthContextInput => ({
  runKind: 'runner_plan',
  sessionConfig: { persistBrowserProfile: true },
  testPlan: { steps },
  capturedProfile: profile,
  projectCredentials: [buyer],
  ...rest,
});
/**
 * A sign-in skipped here means indexes 0 and 1, the probe and the login. The preparation at index
 * 2 stays.
 */
const plan = [probe, login('Buyer'), prepare, act];
const keptFor = (account: string, login?: string) => ({ capturedProfile: { ...profile, account, login } });

test.each<[string, ProjectAuthContextInput, skippable: number[]]>([
  ['a browser that may be signed in', run(plan), [0, 1]],
  ['the sign-in of the same account', run(plan, keptFor('buyer', 'ann@shop.test')), [0, 1]],
  [
    'a plan that names the login',
    run([probe, login('ANN@shop.test'), act], keptFor('Buyer', 'ann@shop.test')),
    [0, 1],
  ],
  ['the sign-in of another account', run(plan, keptFor('Admin')), []],
  [
    'the sign-in of another account, for a plan that names its own in free words',
    run([probe, { ...login(''), text: 'Sign in ("Seller")' }, act], keptFor('Buyer', 'ann@shop.test')),
    [],
  ],
  [
    'the sign-in of another account, for one whose name is a word of any sign-in',
    run([probe, { ...login(''), text: 'Sign in as User' }, act], {
      ...keptFor('Buyer', 'ann@shop.test'),
      projectCredentials: [buyer, { name: 'User', login: 'uma@shop.test' }],
    }),
    [],
  ],
  [
    'a sign-in that does more by now',
    run(
      [probe, { ...login('Buyer'), text: 'Log in as Buyer and choose the Acme workspace' }, act],
      keptFor('Buyer', 'ann@shop.test'),
    ),
    [],
  ],
  ['a new sign-in in place of the marked one', run([probe, { ...prepare, text: 'Log in as Ann' }, act]), []],
  [
    'a sign-in in other words',
    run([probe, { ...login(''), text: 'Sign in ("Buyer")' }, act], keptFor('Buyer', 'ann@shop.test')),
    [0, 1],
  ],
  ['the sign-in of whom the account was before', run(plan, keptFor('Buyer', 'bob@shop.test')), []],
  ['a sign-in that does not say whose it is', run(plan, keptFor('Buyer')), []],
  [
    'the sign-in of a deleted account, for a plan that names nobody',
    run([probe, { ...login(''), text: 'Log in' }, act], keptFor('Seller', 'sam@shop.test')),
    [],
  ],
  [
    'the sign-in of the account that is called as somebody else signs in',
    run(plan, { ...keptFor('Buyer', 'ann@shop.test'), projectCredentials: [namesake, buyer] }),
    [0, 1],
  ],
  [
    'the sign-in of whoever signs in as the account is called',
    run(plan, { ...keptFor('Buyer (2)', 'Buyer'), projectCredentials: [namesake, buyer] }),
    [],
  ],
  ['two people', run([probe, login('Admin'), login('Buyer'), act]), []],
  ['a browser that brings no sign-in', run(plan, { capturedProfile: null }), []],
  ['a project that keeps none', run(plan, { sessionConfig: {} }), []],
  ['a look at what the sign-in has brought', run([probe, login('Buyer'), greeting, act]), []],
  [
    'a sign-in that goes on behind its marked steps',
    run([probe, login('Buyer'), { ...act, text: 'Click "Log in"' }, act]),
    [],
  ],
  ['a test of the sign-in', run([], { testPlan: { steps: plan, authMode: 'under_test' } }), []],
  [
    'a session that begins signed out',
    run(plan, { sessionConfig: { persistBrowserProfile: true, forceLoggedOut: true } }),
    [],
  ],
  ['a look that says nothing', run([{ ...probe, authCheck: undefined }, login('Buyer'), act]), []],
  ['a sign-in in the middle', run([act, probe, login('Buyer')]), []],
])('a run may skip its sign-in: %s', (_, input, skippable) => {
  // Without a runner part this is undefined, which does not equal an empty list, so the rows that
  // skip nothing still demand one.
  expect(resolveProjectAuthContext(input).runner?.conditionalAuthStepIndexes).toEqual(skippable);
});

/**
 * The storage is an empty list because the profile has no origins.
 */
const seeds: Partial<SessionConfig> = { seedCookies: profile.cookies, seedLocalStorage: [] };
const noSeeds = { seedCookies: undefined, seedLocalStorage: undefined };
/**
 * Has no test plan and no accounts, unlike the input of a run.
 */
const child = (
  sessionConfig: Partial<SessionConfig>,
  areaIntent?: ProjectAuthContextInput['areaIntent'],
): ProjectAuthContextInput => ({
  runKind: 'live_child',
  sessionConfig,
  areaIntent,
  capturedProfile: profile,
});

// An empty patch and noSeeds differ: the first must not mention the seeds at all, the second must
// name them as undefined. Being seeded does not imply that the profile may be kept, as the agent
// in a chat shows.
test.each<[string, ProjectAuthContextInput, patch: Partial<SessionConfig>, mayKeep: boolean]>([
  ['a run', run(plan), seeds, true],
  ['a run of a project that keeps none', run(plan, { sessionConfig: {} }), {}, false],
  ['a run for another account', run(plan, keptFor('Admin')), noSeeds, true],
  ['an agent in a chat', child({}), seeds, false],
  ['an agent of a project that keeps none', child({ persistBrowserProfile: false }), {}, false],
  [
    'an agent that tests the sign-in',
    child({ persistBrowserProfile: true }, { authMode: 'under_test', startState: 'logged_out' }),
    noSeeds,
    false,
  ],
])('%s begins with the right sign-in', (_, input, patch, mayKeep) => {
  const context = resolveProjectAuthContext(input);
  const { seedCookies, seedLocalStorage, forceLoggedOut } = context.sessionConfigPatch;
  // toEqual treats a missing key like an undefined one, so this compares the values only and the
  // presence of the key is checked separately.
  expect({ seedCookies, seedLocalStorage }).toEqual({ ...noSeeds, ...patch });
  // An inherited sign-in goes only when the patch says so.
  expect('seedCookies' in context.sessionConfigPatch).toBe('seedCookies' in patch);
  // Compared by identity, so a row that expects seeds must use the constant itself and not an
  // equal copy.
  expect(context.profileSeed.seeded).toBe(patch === seeds);
  expect(context.profileCaptureAllowed).toBe(mayKeep);
  expect(context.freshContextRequired).toBe(forceLoggedOut);
});

test('a skipped step is reported as skipped, whatever the agent says', () => {
  const reported: TestPlanV2StepResult[] = [
    { stepIndex: 3, status: 'passed' },
    { stepIndex: 2, status: 'failed' },
  ];
  // Indexes 0 and 1 become steps 1 and 2. The agent's "failed" for step 2 gives way to "skipped",
  // its "passed" for step 3 stays, and the result is in step order although step 3 was reported
  // first. Step 4 of the plan has no report and gets no entry.
  const merged = mergeSkippedStepResults([0, 1], reported, plan);
  expect(merged.map(({ stepIndex, status }) => [stepIndex, status])).toEqual([
    [1, 'skipped'],
    [2, 'skipped'],
    [3, 'passed'],
  ]);
});
