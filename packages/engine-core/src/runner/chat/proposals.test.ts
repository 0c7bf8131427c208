/*
 * Checks how proposed plan changes are completed, refused and booked, and how an account is chosen
 * for a single run. The table tests call the pure functions directly with small plans, while the
 * others let a scripted model call propose_update in a run and look at the record, the stored
 * messages or the prompts. Edits count steps from 1, whereas account overrides count them from 0,
 * so the same step appears under two numbers.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { callTool, HONEST_RUN, newRunner } from '../runner.fixture.ts';
import {
  isExplicitRunOnlyCredentialRoleRequest,
  resolveTemporaryCredentialRoleOverride,
} from './oneRunRole.ts';
import {
  normalizeCredentialRoleProposalArgs,
  readFiles,
  validateCredentialRoleProposal,
} from './proposals.ts';

/**
 * The sign-in steps differ on purpose: step 1 has an account that its text does not name, step 3
 * has none, and step 4 names its account in the text. Step 2 is no sign-in at all.
 */
const steps: PlanStep[] = [
  { type: 'setup', text: 'Sign in', authRole: 'login', credentialRole: 'admin' },
  { type: 'action', text: 'Open the orders' },
  { type: 'setup', text: 'Sign in again', authRole: 'login' },
  { type: 'setup', text: 'Sign in as "Ada"', authRole: 'login', credentialRole: 'ada' },
];
/**
 * An edit with a concrete effect, for tests in which the proposal must not be refused as empty.
 */
const CHANGE = { stepIndex: 1, action: 'update', newStep: { type: 'action', text: 'Click "Buy"' } };
const update = (stepIndex: number, newStep: object) => ({ stepIndex, action: 'update', newStep });

// A string is the reason of a refusal, an object the fields that the completed edit must contain.
// For step 4, 'Sign in as "Bob"' no longer names "ada", so the old account is not carried over;
// authRole is added alone, and validation then asks for the account.
test.each<[what: string, edit: ReturnType<typeof update>, outcome: object | string]>([
  [
    'a sign-in step in other words',
    update(1, { text: 'Log in' }),
    { authRole: 'login', credentialRole: 'admin' },
  ],
  ['the same account in other words', update(4, { text: 'Log in ("Ada")' }), { credentialRole: 'ada' }],
  ['another account in the text alone', update(4, { text: 'Sign in as "Bob"' }), 'credential_role_required'],
  ['one that never had an account', update(3, { text: 'Log in' }), { authRole: 'login' }],
  ['another account', update(1, { authRole: 'login', credentialRole: 'bob' }), { credentialRole: 'bob' }],
  ['half of another account', update(1, { credentialRole: 'bob' }), 'credential_role_required'],
  ['no account any more', update(1, { authRole: 'login', credentialRole: ' ' }), 'credential_role_required'],
  ['an account for another step', update(2, { credentialRole: 'bob' }), 'credential_role_target_mismatch'],
  ['any other step', update(2, { text: 'Open all orders' }), { text: 'Open all orders' }],
])('proposal: %s', (_, edit, outcome) => {
  // Each edit is tried bare and inside `updates`, since a model may send either form.
  for (const args of [edit, { reason: 'So', updates: [edit] }]) {
    // Completed first and validated second, as in handleProposeUpdate. Validation passes over
    // edits that name no account, so "Bob" in the text alone would slip through without this step.
    const completed = normalizeCredentialRoleProposalArgs({ steps }, args);
    const refusal = validateCredentialRoleProposal({ steps }, completed);
    if (typeof outcome === 'string') expect(refusal?.reason).toBe(outcome);
    else {
      expect(refusal).toBeNull();
      // Cutting off the braces leaves the bare fields, such as "credentialRole":"ada", which can
      // then be found inside a larger object. Their order has to match too.
      expect(JSON.stringify(completed)).toContain(JSON.stringify(outcome).slice(1, -1));
    }
  }
});

// The last column lists the file names for each written step, in order; a row without it expects a
// fault. An empty list means that the step must end up with no files.
test.each<[what: string, edits: object[], files?: string[][]]>([
  ['an upload in other words', [update(1, { text: 'Attach it' })]],
  ['an upload that is worded anew where another one has the same file', [update(3, { text: 'Attach it' })]],
  ['other words with the name', [update(1, { text: 'Attach cv.pdf' })], [['cv.pdf']]],
  ['only another type', [update(1, { text: 'Upload the CV', type: 'setup' })], [['cv.pdf']]],
  ['another file', [update(1, { text: 'Upload the CV', files: ['new.pdf'] })], [['new.pdf']]],
  [
    'a path that the model has made up',
    [update(2, { text: 'Send it', fileAssets: [{ storedPath: '/etc/passwd', originalName: 'x' }] })],
    [[]],
  ],
  ['no file any more', [update(1, { text: 'Fill in the CV', files: [] })], [[]]],
  ['one more click', [{ stepIndex: 3, action: 'add', newStep: { text: 'Click "Back"' } }], [[]]],
  [
    'steps that change places',
    [update(1, { text: 'Send it' }), update(2, { text: 'Upload the CV' })],
    [[], ['cv.pdf']],
  ],
  [
    'an upload that is taken out and added again',
    [
      { stepIndex: 1, action: 'remove' },
      { stepIndex: 3, action: 'add', newSteps: [{ text: 'Upload the CV' }, { text: 'Upload new.pdf' }] },
    ],
    [['cv.pdf'], ['new.pdf']],
  ],
])('files in a proposal: %s', (_, updates, files) => {
  // The path follows from the name, so the first and third steps below share one and the same
  // file.
  const file = (originalName: string) => ({ storedPath: `chat/${originalName}`, originalName });
  const uploads: PlanStep[] = [
    { type: 'action', text: 'Upload the CV', fileAssets: [file('cv.pdf')] },
    { type: 'action', text: 'Send it' },
    { type: 'action', text: 'Upload the CV once more', fileAssets: [file('cv.pdf')] },
  ];
  // new.pdf is in no step of the plan, so it can come only from the attached files.
  const { args, fault } = readFiles({ steps: uploads }, { updates }, [file('new.pdf')]);
  // The fault has to name the file that would get lost, even where another step still has it.
  if (!files) return expect(fault).toContain('"cv.pdf"');
  expect(fault).toBeUndefined();
  const edits = args.updates as { newStep?: PlanStep; newSteps?: PlanStep[] }[];
  // Flattens single and multiple new steps into one list in the order of the edits; a removal adds
  // nothing.
  const written = edits.flatMap(({ newStep, newSteps = [] }) => [...(newStep ? [newStep] : []), ...newSteps]);
  // The made-up path must be gone here, and steps without files need a real empty list, because an
  // update keeps whatever it does not name.
  expect(written.map(({ fileAssets }) => fileAssets)).toEqual(files.map(names => names.map(file)));
});

test('a proposal ends a run without a verdict', async () => {
  const { run, script, plan } = newRunner();
  script([callTool('propose_update', { reason: 'The button is called "Buy"', ...CHANGE })]);
  const record = await run();
  expect(record).toMatchObject({
    status: 'blocked',
    terminationReason: 'supervisor_halted',
    summary: 'Proposed test plan update: The button is called "Buy"',
  });
  // The run's page offers to apply it, also when the plan has changed and its chat is gone.
  const proposal = record.messages!.find(({ actionName }) => actionName === 'propose_update');
  // Positions alone could point at other steps after a change, so the proposal carries the texts
  // as they were.
  expect(proposal?.actionArgs).toMatchObject({ stepTexts: plan.steps.map(({ text }) => text) });
});

test('a proposal that changes nothing does not cost the run, unless its agent insists', async () => {
  const empty = callTool('propose_update', { reason: 'The button is called "Buy"' });
  const { run, script } = newRunner();
  // The first empty proposal is turned down with a warning, and the run can still finish its plan
  // and pass.
  script([empty, ...HONEST_RUN]);
  expect(await run()).toMatchObject({ status: 'passed' });
  // In a run that has been warned, the second empty proposal is booked like a real one, which ends
  // it as blocked.
  script([empty, empty]);
  expect(await run()).toMatchObject({ status: 'blocked' });
});

test('a proposal does not end a run before its agent has read why an issue was refused', async () => {
  const { run, script, requests } = newRunner();
  const proposal = callTool('propose_update', { reason: 'The button is called "Buy"', ...CHANGE });
  // The refused issue and the proposal come in one answer, so the proposal is held back; the
  // second one ends the run.
  script([[...callTool('report_issue', { title: '', description: '' }), ...proposal], proposal]);
  expect((await run()).status).toBe('blocked');
  // The last prompt shows that the refusal reached the agent before the proposal counted.
  expect(JSON.stringify(requests.at(-1)?.prompt)).toContain('issue_refused');
});

test('the account of a single run does not get into the saved plan', async () => {
  const { run, script, store } = newRunner({ steps });
  script([callTool('propose_update', { reason: 'So', ...update(1, { text: 'Log in', type: 'setup' }) })]);
  // Index 0 here and step 1 in the edit are the same step. The edit names no account, so one is
  // filled in from the plan: it must be the saved "admin" and not this run's "bob".
  await run({ credentialRoleOverrides: [{ stepIndex: 0, credentialRole: 'bob' }] });
  const proposal = store.messages.find(({ actionName }) => actionName === 'propose_update');
  expect(proposal?.actionArgs).toMatchObject({ newStep: { credentialRole: 'admin' } });
});

// The wish must be explicit: a plain change of role is meant to last, and "launch" inside
// "prelaunch" does not count.
test.each([
  ['Use the member role once', true],
  ['только на этот запуск', true],
  ["Sign in as bob, but don't change the saved plan", true],
  ['Change the login role to member', false],
  ['Run the prelaunch test', false],
])('for one run only: %s', (text, isRunOnly) => {
  expect(isExplicitRunOnlyCredentialRoleRequest(text)).toBe(isRunOnly);
});

/**
 * Member is a role but not a seeded one, and the table expects it to be refused as busy although
 * `busy` is empty.
 */
const catalog = { roles: ['Admin', 'Member'], seeded: ['admin'], busy: [] };
// Role names match regardless of case and outer spaces, and the result takes the catalog's
// spelling: ' ADMIN ' for step 3 becomes 'Admin' at index 2. Without a catalog, the account names
// passed in decide, so 'bob' becomes 'Bob'.
test.each([
  [{ role: 'member' }, catalog, 'credential_role_step_required'],
  [{ role: 'admin', stepIndex: 2 }, catalog, 'credential_role_target_mismatch'],
  [{ role: 'owner', stepIndex: 1 }, catalog, 'credential_role_not_configured'],
  [{ role: 'member', stepIndex: 1 }, catalog, 'credential_role_busy'],
  [{ role: ' ADMIN ', stepIndex: 3 }, catalog, { stepIndex: 2, credentialRole: 'Admin' }],
  // Most projects have accounts and no roles.
  [{ role: 'bob', stepIndex: 1 }, undefined, { stepIndex: 0, credentialRole: 'Bob' }],
])('account for one run: %o', (args, credentialRoleCatalog, outcome) => {
  const { store } = newRunner({ config: { credentialRoleCatalog } });
  const resolved = resolveTemporaryCredentialRoleOverride(store.session, { steps }, args, ['Bob']);
  expect('override' in resolved ? resolved.override : resolved.rejection.reason).toEqual(outcome);
});
