/*
 * Runs whole plans through the fixture's runner and judges the start by what comes out of it. A
 * test sets up steps, configuration, stored accounts or a scripted model, calls run(), and then
 * reads the record, the prompts sent to the model, the requests sent to the application, and the
 * stored messages. Hooks such as atMoment delay or break one moment of the start. What has to be
 * in place before the start, such as a kept profile or an event listener, must be set before run()
 * is called.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestingEmailPolicy } from '../../accounts/testingEmailPolicy.ts';
import type { IMobileMcpService } from '../../contracts/mobileService.ts';
import type { StartRunOptions } from '../../contracts/runner.ts';
import { textOf } from '../../runtime/runtime.fixture.ts';
import type { PlanRun } from '../planRun.ts';
import {
  callTool,
  HONEST_RUN,
  LAMP_STEPS,
  newPlan,
  newRunner,
  type RunnerOptions,
  StoredWorld,
  say,
} from '../runner.fixture.ts';
import { withoutWaiting } from '../verdicts/reports.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});
// Some tests below switch to fake time. Left on, it would keep the real timers of later tests from
// firing.
afterEach(() => {
  vi.useRealTimers();
});

/**
 * The extras are spread last, so they can replace the type as well, as the 'setup' steps below do.
 */
const step = (text: string, more: Partial<PlanStep> = {}): PlanStep => ({ type: 'action', text, ...more });
const file = { storedPath: 'gone', originalName: 'invoice.pdf' };

// Only step 2 has a file, so one entry is missing and the summary ends without a count of others.
// Step 2 is begun before the run is booked as blocked, yet both steps end as skipped.
test('a plan whose stored file cannot be had is blocked before anything is opened', async () => {
  const steps = [step('Open the form'), step('Attach it', { fileAssets: [file] })];
  const runner = newRunner({ steps });
  const record = await runner.run();
  const summary = 'The file "invoice.pdf" of step 2 cannot be had on this machine.';
  expect(record).toMatchObject({ status: 'blocked', terminationReason: 'supervisor_halted', summary });
  expect(record.stepResults?.map(({ status }) => status)).toEqual(['skipped', 'skipped']);
  expect(record.messages?.at(-1)?.text).toContain('Attach it here again under the same name');
  expect(runner.store.messages.at(-1)?.actionArgs).toMatchObject({ stepIndex: 2, obstacle: summary });
  // Neither the application nor the model has been asked for anything, which is what "before
  // anything is opened" comes down to.
  expect([...runner.app.requests, ...runner.requests]).toEqual([]);
});

// With one entry in a row, the prompt has to show the step's own text. A second entry names what
// it has to show instead, such as the note that no file is stored.
test.each([
  ['Delete "invoice.pdf" from the upload list'],
  ['Open the upload page and download template.csv'],
  ['Click the memory key "M+"'],
  ['Continue without a file'],
  ['Upload "contract.pdf"', '[file] none is stored'],
  ['Enter the number from memory key "order"', 'only another plan can save it'],
])('in doubt the agent tries: "%s"', async (text, told = text) => {
  const runner = newRunner({ steps: [step(text)] });
  await runner.run();
  // The prompt is searched as JSON, where quotes are escaped, so the expected text goes through
  // JSON too and loses its outer quotes: Click "M+" is looked for as Click \"M+\".
  expect(JSON.stringify(runner.requests[0]?.prompt)).toContain(JSON.stringify(told).slice(1, -1));
});

// The text under test is always step 2: one step comes before it, 'Click "Buy"' unless the row
// names another, and further ones may follow.
test.each<[isCheck: boolean, text: string, before?: string, ...behind: string[]]>([
  [true, 'The total is €5'],
  [true, '"Thanks. Come again" is shown'],
  [true, 'Success message appears'],
  [true, 'Es wird eine Meldung angezeigt'],
  [true, "Un message d'erreur s'affiche."],
  [true, 'El carrito está vacío'],
  [false, 'The user goes on'],
  [false, 'Die Lampe in den Warenkorb legen'],
  [false, 'Open the page that shows it'],
  [false, 'Type This is fine into the field'],
  [false, 'The cart is empty, click "Pay"'],
  [false, 'The cart is empty. Open the shop'],
  [false, 'Once it is there, go back'],
  [true, 'The cart is empty', 'Open the cart', 'Do not pay'],
  // There it may be taken as given.
  [false, 'The cart is empty', 'Open the cart', 'Click "Buy"'],
  [false, 'The order is listed', 'Click "Buy" and make sure that "Thanks" appears'],
])(
  'what a plan says at its end, and checks nowhere else, is its check: %s, %s',
  async (isCheck, text, before = 'Click "Buy"', ...behind) => {
    // Every step goes in as an 'action', so a [VERIFY] in the prompt shows that the start itself
    // has taken the sentence for a check.
    const runner = newRunner({ steps: [before, text, ...behind].map(each => step(each)) });
    await runner.run();
    const told = textOf(runner.requests[0]!.prompt);
    // A sentence taken for a check is printed twice, as the step and as its first criterion.
    // Otherwise it stays a plain action.
    expect(told).toContain(isCheck ? `2. [VERIFY] ${text}\n   1. • ${text}` : `2. [ACTION] ${text}`);
  },
);

test('passwords that a plan spells out are in no diagnostics, also when nobody types them', async () => {
  const steps = [step('Log in as anna@shop.test, password: hunter2!x'), step('Enter "1234" as the password')];
  const runner = newRunner({ steps });
  await runner.run();
  const told = JSON.stringify(runner.sinkEvents);
  // Shows first that step texts do reach the diagnostics. Without this, the next line would also
  // hold if nothing had been recorded.
  expect(told).toContain('Log in as anna@shop.test');
  // The quote before 1234 belongs to the pattern, so that the same digits inside some longer
  // number do not fail the test.
  expect(told).not.toMatch(/hunter2|"1234/);
});

// Two passwords are stored, but only that of 'admin' is also a value the plan expects to read. So
// 'admin' alone may be listed as spelled out, and 'anna' stays hidden.
test('a stored password that the plan itself expects on a page is hidden on none', async () => {
  const criteria = [{ check: 'The heading names the event', expectedValue: 'Berlin2024' }];
  const runner = newRunner({ steps: [{ type: 'verify', text: 'Look at the heading', criteria }] });
  runner.store.credentials.set('admin', { secret: 'Berlin2024' }).set('anna', { secret: 'slow-mornings-7' });
  runner.script([callTool('signal_step', { stepIndex: 1 }), callTool('screenshot', { intent: 'Look' })]);
  await runner.run();
  const told = runner.app.requests.map(({ config }) => config.spelledOutCredentials);
  // The script leads to more than one request, and each has to carry the list. The count keeps the
  // comparison below from holding for an empty list.
  expect(told.length).toBeGreaterThan(1);
  expect(told).toEqual(told.map(() => ['admin']));
});

test('a plan without steps passes nothing', async () => {
  const runner = newRunner({ steps: [] });
  // The model stands ready to report a pass, so the blocked status shows that its word does not
  // count here.
  runner.script([callTool('run_complete', { status: 'passed', summary: 'Fine.', stepResults: [] })]);
  expect(await runner.run()).toMatchObject({ status: 'blocked', summary: expect.stringMatching(/no steps/) });
});

test('the run opens its own address, and nothing of its configuration stays in the session', async () => {
  const plan = newPlan(LAMP_STEPS, { config: { initialUrl: 'https://shop.test/lamp' } });
  const runner = newRunner({ plan });
  // A copy, taken before the run. Comparing with the session's own object would prove nothing if
  // the run had changed that object in place.
  const { config } = structuredClone(runner.store.session);
  await runner.run();
  expect(runner.app.requests[0]?.config).toMatchObject({
    initialUrl: 'https://shop.test/lamp',
    isTestPlanReplay: true,
  });
  expect(runner.store.session.config).toEqual(config);
});

// The third entry is the model's answer, undefined where it gives none. Without an answer a marked
// sign-in decides: with the login second, the plan begins signed out, while an unmarked 'Log in as
// "Ada"' begins signed in. In the last row the probe is left out of the count, so the login comes
// first and settles the matter before the answer 'user' could.
test.each<[what: string, steps: PlanStep[], said: string | undefined, begins: 'signed in' | 'signed out']>([
  ['signs in by itself, in whatever words', [step('Melde dich als "Ada" an')], 'visitor', 'signed out'],
  ['needs somebody', [step('Wyloguj się')], 'user', 'signed in'],
  ['signs out and in', [step('Log out'), step('Log in', { authRole: 'login' })], 'user', 'signed in'],
  ['has nothing to do with accounts', LAMP_STEPS, 'either', 'signed in'],
  ['nobody has read', [step('Log in as "Ada"')], undefined, 'signed in'],
  [
    'has its sign-in marked',
    [step('Open the shop'), step('Log in', { authRole: 'login' })],
    undefined,
    'signed out',
  ],
  [
    'only looks whether to sign in',
    [step('Look', { authRole: 'probe' }), step('Log in', { authRole: 'login' })],
    'user',
    'signed out',
  ],
])('a plan that %s begins %s', async (_what, steps, said, begins) => {
  const questions: string[] = [];
  const question: RunnerOptions['question'] = ({ prompt }) => {
    questions.push(textOf(prompt));
    return said ? callTool('return_answer', { begins: said }) : undefined;
  };
  const runner = newRunner({ steps, config: { persistBrowserProfile: true }, question });
  const cookie = { name: 'session', value: 'ada', domain: 'shop.test', path: '/' };
  // The project needs a kept sign-in, for without one the question is not asked at all. The cookie
  // then shows by its presence in the first request how the run began.
  runner.runtime.baseDeps.computerUseService.getProjectProfile = async () =>
    ({ cookies: [cookie], origins: [] }) as never;
  await runner.run();
  const { seedCookies } = runner.app.requests[0]!.config;
  expect(seedCookies).toEqual(begins === 'signed in' ? [cookie] : undefined);
  // Who comes second has to know that notices are closed already, and that somebody else may be signed in.
  const isTold = runner.runtime.systemPromptText?.includes('YOUR BROWSER HAS BEEN HERE BEFORE');
  expect(isTold).toBe(begins === 'signed in');
  // One question that quotes the first step, or none at all. The plan that opens with a probe is
  // the one whose first step has a role, and it is decided without asking.
  expect(questions.map(text => text.includes(steps[0]!.text))).toEqual(steps[0]!.authRole ? [] : [true]);
});

test('a slow model is waited for before a plan that signs in begins signed in', async () => {
  const question = () => callTool('return_answer', { begins: 'visitor' });
  const runner = newRunner({
    ...{ steps: [step('Melde dich als "Ada" an')], config: { persistBrowserProfile: true }, question },
    // Holds the answer back for 30 seconds, which is within the 45 that beginsSignedOut allows.
    // Had it given up sooner, this plan has no marked sign-in to fall back on and would begin with
    // the cookie.
    atMoment: name => name === 'question' && new Promise(resolve => setTimeout(resolve, 30_000)),
  });
  const cookie = { name: 'session', value: 'ada', domain: 'shop.test', path: '/' };
  runner.runtime.baseDeps.computerUseService.getProjectProfile = async () =>
    ({ cookies: [cookie], origins: [] }) as never;
  await withoutWaiting(() => runner.run());
  expect(runner.app.requests[0]!.config.seedCookies).toBeUndefined();
});

test('nobody is asked who has to be signed in where the project has kept no sign-in', async () => {
  const runner = newRunner({ steps: [step('Log in as "Ada"')], config: { persistBrowserProfile: true } });
  await runner.run();
  // These words come from the question in signedOutStart.ts. If they are reworded there, they have
  // to change here too, or this line holds whatever happens.
  expect(JSON.stringify(runner.requests)).not.toContain('Who has to sit');
});

test('a sign-in is skipped only where it tests nothing, and never for another account', async () => {
  const steps = [
    step('Look whether somebody is signed in', {
      type: 'setup',
      authRole: 'probe',
      authCheck: { kind: 'urlMatches', pattern: '.' },
    }),
    step('Log in', { type: 'setup', authRole: 'login' }),
    step('Click "Brass lamp"'),
  ];
  const cookie = { name: 'session', value: 'ada', domain: 'shop.test', path: '/' };
  // Starts the same plan anew for each answer. The kept cookie and a checkAuthState that says yes
  // make skipping the sign-in possible, so what differs between the calls is the model's answer
  // and the options.
  const beginWith = async (begins: string | undefined, options: StartRunOptions = {}) => {
    const plan = newPlan(steps, { authMode: 'precondition' });
    const question = () => (begins ? callTool('return_answer', { begins }) : undefined);
    const runner = newRunner({ plan, config: { persistBrowserProfile: true }, question });
    const { computerUseService } = runner.runtime.baseDeps;
    computerUseService.getProjectProfile = async () => ({ cookies: [cookie], origins: [] }) as never;
    computerUseService.checkAuthState = async () => true;
    let begun: Partial<PlanRun> = {};
    // The two flags are read while the model is being asked, when the start has decided them and
    // the run is still there to be read.
    runner.script(() => {
      const { beganSignedIn, mayKeepProfile } = runner.runtime.run!;
      begun = { beganSignedIn, mayKeepProfile };
      return say('Nothing to do.');
    });
    await runner.run(options);
    return begun;
  };
  // The sign-in is a mere precondition here, not part of a run of all steps, so "passing" does not
  // lead to a signed-out start.
  expect(await beginWith('passing')).toEqual({ beganSignedIn: true, mayKeepProfile: true });
  // "visitor" says that the sign-in is what is tested. With no answer the marked login decides,
  // and the result is the same.
  for (const begins of ['visitor', undefined]) {
    expect(await beginWith(begins)).toEqual({ beganSignedIn: false, mayKeepProfile: true });
  }
  // Counted from 0 over all steps, the probe included, so 1 is the login.
  const credentialRoleOverrides = [{ stepIndex: 1, credentialRole: 'Admin' }];
  // Nor does it leave its own sign-in behind.
  expect(await beginWith('passing', { credentialRoleOverrides })).toEqual({
    beganSignedIn: false,
    mayKeepProfile: false,
  });
});

// Whoever points the project's sign-in at another account wants the other plans tried with that one.
test('a plan that names nobody goes on as whoever has signed in last, whomever it has passed as', async () => {
  const question = () => callTool('return_answer', { begins: 'either' });
  // Both runs share one store, so the second finds what the first has left, including that the
  // plan has passed as "Standard".
  const store = new StoredWorld({ persistBrowserProfile: true });
  for (const name of ['Standard', 'Premium']) store.credentials.set(name, { secret: `slow-${name}-7` });
  for (const account of ['Standard', 'Premium']) {
    const runner = newRunner({ store, question });
    const cookie = { name: 'session', value: account, domain: 'shop.test', path: '/' };
    runner.runtime.baseDeps.computerUseService.getProjectProfile = async () =>
      ({ account, login: account, cookies: [cookie], origins: [] }) as never;
    runner.script(HONEST_RUN);
    expect(await runner.run()).toMatchObject({ status: 'passed' });
    // The cookie carries the account's name as its value. In the second round it has to be
    // "Premium", although the plan passed as "Standard" a moment before.
    expect(runner.app.requests[0]!.config.seedCookies).toEqual([expect.objectContaining({ value: account })]);
    expect(runner.runtime.systemPromptText).toContain(`signed in as "${account}"`);
  }
});

// ---- Time

test('a start that hangs ends after 45 seconds with the stage that hung, and what comes late is undone', async () => {
  vi.useFakeTimers();
  let answer = () => {};
  const runner = newRunner({
    atMoment: name => {
      if (name !== 'seedCredentials') return undefined;
      // The stage hangs until the test calls answer(), which lets it finish long after the run has
      // given up on it.
      return new Promise<void>(resolve => {
        answer = resolve;
      });
    },
  });
  // Gives the seeding something to do, so that there is a password that could arrive late.
  runner.store.credentials.set('Ada', { secret: 'slow-mornings-7' });
  const running = runner.run();
  // One second short of the limit nothing has been reported. The next second uses up the 45 that
  // the stages share.
  await vi.advanceTimersByTimeAsync(44_000);
  expect(runner.completed).toEqual([]);
  await vi.advanceTimersByTimeAsync(1000);
  const record = await running;
  const summary =
    'Saved test-plan startup failed before runner work began: credential seeding did not finish within 45s. No browser or LLM actions were attempted.';
  expect(record).toMatchObject({ status: 'error', summary, errorMessage: summary });
  expect(runner.errors).toMatchObject([{ error: summary }]);
  expect(record.messages?.at(-1)?.text).toBe(summary);

  // Giving up on a stage does not stop its work. Now it goes on, and the advance by 0 lets its
  // remaining steps run before the check that no password is left in the application.
  answer();
  await vi.advanceTimersByTimeAsync(0);
  expect(runner.app.secrets).toEqual(new Map());
});

test('a phone may take minutes to start', async () => {
  vi.useFakeTimers();
  const mobileMcpService = {
    async initializeSession() {
      // Three and a half minutes, far more than the 45 seconds that stages share. A stage with a
      // limit of its own moves the shared end back by the time it took, so the later stages lose
      // nothing.
      await new Promise(resolve => setTimeout(resolve, 210_000));
      return { screenSize: { width: 1, height: 1 }, screenshot: { base64: '' }, initWarnings: [] };
    },
    takeScreenshot: async () => ({ base64: '' }),
    getScreenSize: async () => ({ width: 1, height: 1 }),
    callTool: async () => ({ content: [] }),
  } as unknown as IMobileMcpService;
  const runner = newRunner({ config: { platform: 'mobile' }, deps: { mobileMcpService } });
  const running = runner.run();
  await vi.advanceTimersByTimeAsync(210_000);
  // Time is not advanced again, so whatever follows the phone's start has to finish without
  // another faked timer.
  await running;
  expect(runner.requests.length).toBeGreaterThan(0);
});

// ---- Runs that do not begin

test('nothing is left of a run whose record is refused', async () => {
  const runner = newRunner({
    atMoment: name => {
      // Fails at the one moment when the record is stored; all other moments pass untouched.
      if (name === 'runs.upsert') throw Object.assign(new Error('Taken'), { code: 'RUN_ID_CONFLICT' });
    },
  });
  const events: string[] = [];
  // The listeners are attached before the run, as an event sent during the start would otherwise
  // go unseen.
  for (const event of ['run:started', 'run:completed', 'message:added'] as const) {
    runner.runtime.on(event, () => void events.push(event));
  }
  await expect(runner.run({ runId: 'old', requireFreshRunId: true })).rejects.toThrow('Taken');
  expect(events).toEqual([]);
  // The runtime has to be free again, or the refused run would stand in the way of the next.
  expect(runner.runtime).toMatchObject({ isRunning: false, run: null });
});

test('another account is taken for this run alone, and the chat says so', async () => {
  const login = step('Log in', { type: 'setup', authRole: 'login', credentialRole: 'Buyer' });
  const runner = newRunner({ steps: [login, ...LAMP_STEPS] });
  // Takes the position of the step counted from 0, while the chat message below counts from 1: the
  // login at 0 is reported as step 1.
  const overrideFor = (stepIndex: number) => ({
    credentialRoleOverrides: [{ stepIndex, credentialRole: 'Admin' }],
  });
  // Position 1 is the first lamp step, which is no login. The refusal must leave the runner idle,
  // since the same one carries out the valid run below.
  await expect(runner.run(overrideFor(1))).rejects.toThrow('must target a login step');
  expect(runner.runtime.isRunning).toBe(false);

  runner.script(HONEST_RUN);
  await runner.run(overrideFor(0));
  expect(runner.store.messages.slice(0, 2)).toMatchObject([
    { role: 'user', text: 'Run test plan' },
    { text: 'This run: Admin', actionArgs: { stepIndex: 1, credentialRole: 'Admin', temporary: true } },
  ]);
  // The plan still names 'Buyer', so the next run without an override goes back to that account.
  expect(runner.plan.steps[0]).toEqual(login);
});

// ---- Values that are new in every run

test('runs side by side sign up with addresses and names of their own, and their checks know them', async () => {
  // Carries out one complete run with a runner of its own and returns its status and every text
  // that was typed, for comparison with the other runs.
  const sayTyped = async () => {
    const steps: PlanStep[] = [
      step('Enter {{unique-email}} and the name {{unique}} {{timestamp}}'),
      {
        type: 'verify',
        text: 'Look at the form',
        criteria: [{ check: 'It shows {{unique-email}}', expectedValue: '{{unique-email}}' }],
      },
    ];
    const runner = newRunner({
      steps,
      pages: { '/': { outline: '- textbox "E-mail"\n- textbox "Name"' } },
      deps: {
        emailPolicyResolver: async () =>
          createTestingEmailPolicy('qa@inbox.test', 'chat', { canCheckInbox: false }),
      },
    });
    // The scripted model types the placeholder itself, so the real address has to be filled in
    // between its call and the page.
    const mail = '{{unique-email}}';
    runner.script(() => {
      // Read from the page whenever the model is asked. It is empty at first; by the time of the
      // report it holds the address that was really typed, which the report quotes as its
      // evidence.
      const observed = runner.app.typed.get('E-mail') ?? '';
      // The reply is picked by how many requests so far offered signal_step, so other questions to
      // the model do not shift the script. The first such request gets entry 0 with three calls at
      // once, the fourth gets the final report.
      return [
        [
          ...callTool('signal_step', { stepIndex: 1 }),
          ...callTool('type_text_at', { label: 'E-mail', text: mail, intent: 'Enter the e-mail' }),
          ...callTool('type_text_at', {
            label: 'Name',
            text: '{{unique}} {{timestamp}}',
            intent: 'Enter it',
          }),
        ],
        callTool('signal_step', { stepIndex: 2 }),
        callTool('screenshot', { intent: 'Read the form' }),
        callTool('run_complete', {
          status: 'passed',
          summary: 'Fine.',
          stepResults: [
            { stepIndex: 1, status: 'passed', note: 'Entered.' },
            {
              stepIndex: 2,
              status: 'passed',
              criteriaResults: [
                {
                  stepIndex: 2,
                  criterionIndex: 1,
                  check: 'Mail',
                  passed: true,
                  note: `It shows "${observed}"`,
                  observed,
                },
              ],
            },
          ],
        }),
      ][runner.requests.filter(({ tools }) => tools?.some(({ name }) => name === 'signal_step')).length - 1]!;
    });
    const { status } = await runner.run();
    // Requests without a text argument add nothing to the list, so each run contributes its
    // address and its name.
    return { status, typed: runner.app.requests.flatMap(({ args }) => args.text ?? []) };
  };
  // The runs start together, so the time of day alone could not be relied on to keep their values
  // apart.
  const runs = await Promise.all([sayTyped(), sayTyped(), sayTyped()]);
  expect(runs.map(({ status }) => status)).toEqual(['passed', 'passed', 'passed']);
  // Three runs with two typed texts each make 6 different values. One address or name shared by
  // two runs would bring the count down to 5.
  expect(new Set(runs.flatMap(({ typed }) => typed)).size).toBe(6);
  // No placeholder may be left in what was typed; filled in with the same literal braces, the
  // texts would not be values at all.
  expect(JSON.stringify(runs)).not.toContain('{{');
});
