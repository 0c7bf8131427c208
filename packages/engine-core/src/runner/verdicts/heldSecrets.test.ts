/*
 * Checks what becomes of a run when a stored secret could not be typed, whatever the agent
 * reports. Each table scripts the agent's tool calls, lets the typing throw or return a refusal,
 * and compares the status of the run with the one expected. The order of the calls matters:
 * `signal_step` comes before the typing, because the step that is current at the refusal is the
 * one that loses its verdict.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { EnvState } from '../../contracts/browserService.ts';
import { onPhone } from '../phone.fixture.ts';
import { type Answer, callTool, FakeApp, LAMP_SHOP, newRunner } from '../runner.fixture.ts';

/**
 * The secret belongs to step 2, which leaves one step before it and one behind it.
 */
const STEPS: PlanStep[] = [
  { type: 'action', text: 'Open the messages' },
  { type: 'action', text: 'Sign in as the message says' },
  { type: 'verify', text: 'Look at the parcels', criteria: [{ check: 'Two parcels are listed' }] },
];
/**
 * The reason is cut out before ", so it was not typed", which leaves "The phone shows
 * parcels.test, for which the secret was not stored". As that does not begin with "The phone shows
 * the app ", the advice is to name the address in the chat.
 */
const REFUSAL =
  'Error: The phone shows parcels.test, for which the secret was not stored, so it was not typed. That is no fault of the app.';

// The list holds the steps reported as failed. With 2 and 3, nothing before the held step 2 has
// failed, so the run is an error. With 1 as well, 1 < 2 holds and the reported failure stands.
test.each([
  ['the sign-in', [2, 3], 'error'],
  // What was broken before has nothing to do with it.
  ['the messages', [1, 2, 3], 'failed'],
])(
  'where a phone keeps a secret back, a run fails only for what came before: from %s on',
  async (_, failed, status) => {
    for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
    const runner = newRunner({
      steps: STEPS,
      ...onPhone(action => {
        if (action === 'mobile_type_credential') throw new Error(REFUSAL);
      }),
    });
    // The notes blame the app for all steps, so that the outcome cannot depend on the agent
    // admitting the refusal.
    const stepResults = STEPS.map((_step, index) => ({
      ...{ stepIndex: index + 1, status: failed.includes(index + 1) ? 'failed' : 'passed' },
      note: 'The app does not let anna in.',
    }));
    const acts: Answer[] = [
      callTool('signal_step', { stepIndex: 1 }),
      callTool('mobile_screenshot', { intent: 'Look at the messages' }),
      callTool('signal_step', { stepIndex: 2 }),
      callTool('mobile_type_credential', { credentialName: 'anna', intent: 'Sign in' }),
      callTool('signal_step', { stepIndex: 3 }),
      callTool('mobile_screenshot', { intent: 'Look at the parcels' }),
    ];
    const report = { status: 'failed', summary: 'Nobody can sign in.', reflection: '', stepResults };
    // Answers 0 to 5 come from the list. From the sixth on the report is given, as often as it is
    // asked for.
    runner.script((_request, answered) => acts[answered] ?? callTool('run_complete', report));
    const run = await runner.run();
    expect(run.status).toBe(status);
    if (status === 'error')
      expect(run.summary).toMatch(/^Step 2 has no verdict.* parcels\.test, .*in the chat/);
  },
);

// In the second row "shopper" is typed without an error, but step 1 names only ADMIN. That typing
// therefore does not lift the note about the missing account, and even a reported pass ends as an
// error.
test.each([
  ['nobody else signs in', 'failed', []],
  ['somebody else signs in, and all seems well', 'passed', ['shopper']],
])('a plan whose account was deleted gets no verdict where %s', async (_, status, others) => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  const typed: string[] = [];
  const runner = newRunner({
    steps: [
      { type: 'action', text: 'Sign in as ADMIN' },
      { type: 'verify', text: 'Look at the lamps', criteria: [{ check: 'Lamps are listed' }] },
    ],
    atMoment(name) {
      if (name !== 'type_project_credential_at') return;
      typed.push(name);
      // Only the first typing fails, which is the one for ADMIN. A later one for another account
      // goes through.
      if (typed.length === 1) throw new Error('Error: Credential not found: ADMIN');
    },
  });
  runner.store.credentials.set('shopper', { secret: 'slow-mornings-7' });
  const signIn = (credentialName: string) =>
    callTool('type_project_credential_at', { label: 'Password', credentialName, intent: 'Sign in' });
  const stepResults = [1, 2].map(stepIndex => ({ stepIndex, status, note: 'As the page shows.' }));
  runner.script([
    callTool('signal_step', { stepIndex: 1 }),
    ...['ADMIN', ...others].map(signIn),
    callTool('signal_step', { stepIndex: 2 }),
    callTool('screenshot', { intent: 'Look at the lamps' }),
    callTool('run_complete', { status, summary: 'Done.', reflection: '', stepResults }),
  ]);
  const run = await runner.run();
  expect(run.status).toBe('error');
  expect(run.summary).toMatch(/^Step 1 has no verdict.* no account "ADMIN" any more/);
});

const NOT_STORED =
  '"shopper" was not stored for keys.test, to which "Password" belongs, so it was not typed.';
const TOO_SLOW =
  'The search for a way from the app to keys.test took too long, so nothing was typed. That is no fault of the app.';
/**
 * Unlike the two above, this text arrives in a note and not as an error, and on its second line.
 * It is looked for at the start of any line and after any kind of action.
 */
const HELD_FORM =
  'The form was about to hand a stored secret to keys.test, for which it was not stored, so the browser held it back.';

// Each outcome belongs to one typing, in order. In the last row the refusal is noted first, and
// the empty outcome then counts as a typed secret, which clears the note and lets the pass stand.
test.each<[string, Partial<EnvState>[], string]>([
  ['was refused', [{ metadata: { error: NOT_STORED } }], 'error'],
  ['was not typed in time', [{ metadata: { error: TOO_SLOW } }], 'error'],
  ['was held back when the form was sent', [{}, { metadata: { note: `Clicked.\n${HELD_FORM}` } }], 'error'],
  ['was refused, and then typed', [{ metadata: { error: NOT_STORED } }, {}], 'passed'],
])('a run that passes although its password %s', async (_, outcomes, expected) => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  const app = new FakeApp(LAMP_SHOP).browser(async () => {});
  const left = [...outcomes];
  // The app acts first, then the next outcome is laid over its answer. For other actions `false`
  // is spread, which adds nothing.
  const invoke: typeof app.invoke = async request => ({
    ...(await app.invoke(request)),
    ...(request.action === 'type_project_credential_at' && left.shift()),
  });
  const steps: PlanStep[] = [
    { type: 'action', text: 'Sign in as shopper' },
    { type: 'verify', text: 'Look at the lamps', criteria: [{ check: 'Lamps are listed' }] },
  ];
  const runner = newRunner({ steps, deps: { computerUseService: { ...app, invoke } } });
  runner.store.credentials.set('shopper', { secret: 'slow-mornings-7' });
  const signIn = callTool('type_project_credential_at', {
    ...{ label: 'Password', credentialName: 'shopper', intent: 'Sign in' },
  });
  const criteriaResults = [{ stepIndex: 2, criterionIndex: 1, check: '', passed: true }];
  const stepResults = [{ stepIndex: 1 }, { stepIndex: 2, criteriaResults }].map(each => ({
    ...each,
    status: 'passed',
  }));
  runner.script([
    callTool('signal_step', { stepIndex: 1 }),
    ...outcomes.map(() => signIn),
    callTool('signal_step', { stepIndex: 2 }),
    callTool('screenshot', { intent: 'Look at the lamps' }),
    callTool('run_complete', { status: 'passed', summary: 'Done.', reflection: '', stepResults }),
  ]);
  // All rows report the same pass, so a difference in status can only come from the outcomes.
  expect((await runner.run()).status).toBe(expected);
});
