/*
 * These tests drive plan runs through the tool calls a model would make, then check the answers,
 * the run's record and what reached the store or the app. Some take the calls one at a time:
 * `begin` opens a run, activates step 1 and hands back `call`. Others give the runner a `script`
 * of model answers and let `run` play it out to a verdict, which is how the endings of whole runs
 * are tested. In both, step numbers in calls count from 1 while `run.steps` counts from 0. Several
 * tests change the run between calls, setting accounts, files, issues or evidence, so those lines
 * must stay ahead of the call that reads them.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ISupervisorService } from '../../contracts/services.ts';
import {
  type Answer,
  callTool,
  HONEST_RUN,
  LAMP_SHOP,
  newRunner,
  type RunnerOptions,
} from '../runner.fixture.ts';
import { deedsIn } from './deeds.ts';
import { hasSentFiles } from './sentFiles.ts';

beforeEach(() => {
  // Only `Date` is faked, so real timers and promises go on working. The clock stands still until
  // a test moves it with `vi.setSystemTime`, which makes measured durations exact.
  vi.useFakeTimers({ toFake: ['Date'] });
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

// Without this, the time that one test has set would carry over into whatever runs after it.
afterEach(() => void vi.useRealTimers());

/** Its first step is the active one. */
async function begin(step: PlanStep, more: RunnerOptions = {}) {
  // The second step gives a test somewhere to go: signalling step 2 is how the first one is left.
  // Reports on such a run therefore carry results for two steps.
  const steps = [step, { type: 'action', text: 'Go on' } as const];
  // `more` is spread last, so a test that passes its own `steps` replaces both of these. It should
  // then repeat `step` as the first of them.
  const runner = newRunner({ steps, ...more });
  const run = runner.beginRun();
  // Supplies an `intent` to each call, which `args` may override, and unwraps the response, as
  // that is what the model would read.
  const call = async (name: string, args: object = {}) =>
    (await runner.call(name, { intent: 'Go on', ...args })).response;
  await call('signal_step', { stepIndex: 1 });
  return { ...runner, run, call };
}

// ---- Where in the plan the model is

test('a marker is brought into the plan, and no check is passed over unseen', async () => {
  // The plan has three steps, two of them checks. A marker of 0, -3 or "first" is answered as step
  // 1. A marker of 99 lies behind the end, but step 2 is a check that nobody has made yet, so the
  // answer is an error naming step 2, and step 2 becomes the current one instead of step 3.
  const verify = { type: 'verify', text: 'Check the price' } as const;
  const runner = newRunner({ steps: [{ type: 'action', text: 'Go on' }, verify, verify] });
  const run = runner.beginRun();
  const signal = async (stepIndex: unknown) => (await runner.call('signal_step', { stepIndex })).response;
  for (const wrong of [0, -3, 'first']) expect(await signal(wrong)).toEqual({ status: 'ok', stepIndex: 1 });
  expect(await signal(99)).toMatchObject({ status: 'error', error: expect.stringContaining('Step 2') });
  expect(run.currentStep?.index).toBe(2);
});

test('who goes in circles is stopped, also when each round begins its step anew', async () => {
  const { script, run, requests } = newRunner({ pages: { '/': { outline: '- button "Brass lamp"' } } });
  // `answered` counts the answers given so far, so the rounds signal 3, 1, 3, 1 and so on, each
  // followed by a click on a label that the page lacks. As the active step changes each time, a
  // guard that started afresh with each step would not notice the circle.
  script((_request, answered) => [
    ...callTool('signal_step', { stepIndex: answered % 2 ? 1 : 3 }),
    ...callTool('click_at', { label: 'Nowhere' }),
  ]);
  expect(await run()).toMatchObject({ status: 'blocked', terminationReason: 'supervisor_halted' });
  // The bound shows that the run was halted for going in circles well before it could go on at
  // length.
  expect(requests.length).toBeLessThan(30);
});

test('errors count for the active step, each once and only the first ones', async () => {
  const { run, call } = await begin({ type: 'action', text: 'Wait for the lamp' });
  await call('click_at', { label: 'Nowhere' });
  // One failed click and nine failed waits make ten errors. Eight are kept: the click and the
  // first seven waits. The click must come first in the list, so it is the late errors that are
  // dropped and not the early ones.
  for (let waits = 0; waits < 9; waits += 1) await call('wait_for_element', { textContent: 'Nobody' });
  const [first, ...waits] = run.currentStep!.actionErrors;
  expect(first).toMatchObject({ actionName: 'click_at', error: expect.stringContaining('"Nowhere"') });
  expect(waits.map(({ actionName }) => actionName)).toEqual(Array(7).fill('wait_for_element'));
});

// ---- Texts of the user

const FORM = {
  '/': { outline: '- textbox "Name" [ref=e1]\n- textbox "Message" [ref=e2]\n- textbox "Subject" [ref=e3]' },
};
/**
 * Everything that a model tends to smooth over is in here: spaces at both ends, a double space,
 * curly quotes and a real line break. The app has to receive it character for character.
 */
const PIN = ' Where is  “my fern”?\nIt wilts. ';
/**
 * Without `fieldIdentity` the step has no `verbatimInputSource` at all, so the text can be
 * recognised only by what the agent writes and not by where it writes it.
 */
const pinned = (fieldIdentity?: string): PlanStep => ({
  type: 'action',
  text: 'Fill in the form',
  verbatimInput: PIN,
  ...(fieldIdentity && {
    verbatimInputSource: { sourceActionId: 'a', inputRole: 'user_supplied_payload', fieldIdentity },
  }),
});
/**
 * The same text as a model might hand it back: trimmed, with single spaces and straight quotes,
 * and with a backslash and an "n" where the line break was. It has to be matched to `PIN` in spite
 * of all four differences.
 */
const COPY = 'Where is "my fern"?\\nIt wilts.';

// Each row gives the field that the plan names, what the agent writes where, and what the app
// should hold afterwards. In the first row the named field is not on the page, so the copy itself
// is the clue, and "Ada" and "My fern" stay as written. In the second the field decides: "e2" is
// the ref of "Message" in `FORM`, and the agent's own words there give way to the pinned text.
test.each<[string, string | undefined, [field: object, text: string][], Record<string, string>]>([
  [
    'takes the place of its copy, in whatever field the agent writes that',
    'A field that the app has renamed since',
    [
      [{ label: 'Name' }, 'Ada'],
      [{ label: 'Message' }, COPY],
      [{ label: 'Subject' }, 'My fern'],
    ],
    { Name: 'Ada', Message: PIN, Subject: 'My fern' },
  ],
  [
    'goes into the field that the plan names, whatever the agent writes there',
    'Message',
    [
      [{ label: 'Name' }, 'Ada'],
      [{ ref: 'e2' }, 'My own words'],
    ],
    { Name: 'Ada', Message: PIN },
  ],
])('a pinned text %s', async (_about, field, writes, typed) => {
  const { app, call } = await begin(pinned(field), { pages: FORM });
  await call('screenshot');
  const notes: unknown[] = [];
  for (const [target, text] of writes) notes.push((await call('type_text_at', { ...target, text })).note);
  expect(Object.fromEntries(app.typed)).toEqual(typed);
  // Exactly one write per row is replaced, and just that one may tell the agent not to type the
  // text again. A note on the other fields would mislead it.
  expect(notes.filter(note => `${note}`.includes('do not re-type it'))).toHaveLength(1);
  // The strict comparison matters: an additional `note` would fail it. So a step whose text has
  // been entered is left without the reminder that the next test expects.
  expect(await call('signal_step', { stepIndex: 2 })).toEqual({ status: 'ok', stepIndex: 2 });
});

test('who leaves a step without having entered its text hears of it', async () => {
  const { call } = await begin(pinned(), { pages: FORM });
  // No field is named by the plan, and these words are no copy of the pinned text, so nothing is
  // put in their place and the text still counts as not entered.
  await call('type_text_at', { label: 'Message', text: 'My own words' });
  expect(await call('signal_step', { stepIndex: 2 })).toMatchObject({
    note: expect.stringContaining('text to enter of step 1'),
  });
});

test('a password that the plan spells out is in no diagnostics of what was done with it', async () => {
  const password = 'Tr0ub4dor-x';
  const { run, call, sinkEvents } = await begin({ type: 'setup', text: `Log in with "${password}"` });
  await call('type_text_at', { label: 'Password', text: password });
  // The password gets into the run by three ways: the typed text, the notes of the steps and the
  // summary. Each has to be masked before it reaches the sink.
  const stepResults = [1, 2].map(stepIndex => ({ stepIndex, status: 'failed', note: `I typed ${password}` }));
  await call('run_complete', { status: 'failed', summary: `It refuses ${password}`, stepResults });
  // These two checks keep the last one from passing for the wrong reason: the summary was
  // recorded, and events about the typing did reach the sink, so the password is missing from
  // something and not from nothing.
  expect(run.record.summary).toContain('It refuses');
  expect(sinkEvents.some(event => event.kind === 'user_action')).toBe(true);
  expect(JSON.stringify(sinkEvents)).not.toContain(password);
});

// ---- Accounts

const ACCOUNTS = [
  { name: 'Staff' },
  { name: 'Staff Manager', login: 'boss@shop.test' },
  { name: 'Guest', login: 'guest@shop.test' },
];

// Each row pairs what the model asks for with what the app is to receive. With only a step text, a
// mere "password" is resolved to the account the text names, while a real other account is
// respected. A `credentialRole` is stricter: it overrides "Guest", and does so whatever the case
// of its letters. The last row applies the same to a login typed as plain text, where the guest's
// address becomes that of Staff Manager.
test.each<[string, Partial<PlanStep>, string, object, object]>([
  [
    'a mere "password"',
    { text: 'Sign in as Staff Manager' },
    'type_project_credential_at',
    { credentialName: 'password' },
    { credentialName: 'Staff Manager' },
  ],
  [
    'another account on purpose',
    { text: 'Sign in as Staff Manager' },
    'type_project_credential_at',
    { credentialName: 'Guest' },
    { credentialName: 'Guest' },
  ],
  [
    'the role of the step',
    { authRole: 'login', credentialRole: 'staff manager' },
    'type_project_credential_at',
    { credentialName: 'Guest' },
    { credentialName: 'Staff Manager' },
  ],
  [
    'the role of the step, on a phone',
    { authRole: 'login', credentialRole: 'staff manager' },
    'mobile_type_credential',
    { credentialName: 'Guest' },
    { credentialName: 'Staff Manager' },
  ],
  [
    "another account's login",
    { authRole: 'login', credentialRole: 'Staff Manager' },
    'type_text_at',
    { text: 'guest@shop.test' },
    { text: 'boss@shop.test' },
  ],
])('the account of the step: %s', async (_about, step, name, args, typed) => {
  const { run, app, call } = await begin({ type: 'action', text: 'Sign in', ...step });
  run.accounts = ACCOUNTS;
  await call(name, { label: 'Login', ...args });
  // The last request that reached the app is checked, not the answer to the model, because the
  // account is swapped between the two.
  expect(app.requests.at(-1)!.args).toMatchObject(typed);
});

/** The app answers the latest password. */
function refuseSignIn({ loopEvidence }: Awaited<ReturnType<typeof begin>>['runtime']): void {
  // Has to be called after the credential was typed, since the evidence is a list in order and
  // this 401 stands for the app's reply to what went before.
  const refused = { method: 'POST', url: 'https://shop.test/sign-in', status: 401, durationMs: 1 };
  loopEvidence.recentActionsForEvidence.push({
    timestamp: 1,
    toolName: 'type_project_credential_at',
    events: { recentWrites: [refused] },
  });
}

test.each<[string, string, Partial<PlanStep>]>([
  ['exploration_blocked', 'awaiting_user_guidance', { text: 'Sign in as Staff Manager' }],
  ['run_complete', 'ok', { text: 'Sign in', authRole: 'login', credentialRole: 'staff manager' }],
])(
  'a refused sign-in is no defect while the account of the step is untried: %s',
  async (end, status, step) => {
    const { run, runtime, call } = await begin({ type: 'action', text: '', ...step });
    run.accounts = [...ACCOUNTS, { name: 'boss@shop.test (2)' }];
    // The step asks for Staff Manager, but Guest is entered, so the refusal that follows says
    // nothing about the account of the step.
    await call('type_project_credential_at', { label: 'Password', credentialName: 'Guest' });
    refuseSignIn(runtime);
    const block = { stepIndex: 1, attempted: 'To sign in', obstacle: 'It says 401', question: 'What now?' };
    const stepResults = [
      { stepIndex: 1, status: 'failed', note: 'It says 401' },
      { stepIndex: 2, status: 'skipped' },
    ];
    // One object serves both endings: `exploration_blocked` is given its obstacle and question,
    // `run_complete` its status, summary and a result for each of the two steps.
    const report = { ...block, status: 'failed', stepResults, summary: 'Staff Manager cannot sign in' };
    // The first attempt to end comes back with a reason and leaves the run going. The same report
    // sent again is accepted, so the agent is held up once and cannot get stuck here.
    expect(await call(end, report)).toMatchObject({ reason: 'step_credential_untried' });
    expect(run.record.status).toBe('running');
    expect(await call(end, report)).toEqual({ status });
  },
);

test.each([
  ['a password that another test has changed', 'Guest', 'Staff Manager', 'report_deflected'],
  [
    'an app that forgets a new password',
    'boss@shop.test (2)',
    'boss@shop.test (2)',
    'awaiting_user_guidance',
  ],
])('a refused sign-in may be due to %s', async (_about, first, second, status) => {
  const fillIn = { type: 'action', text: 'Fill in the password' } as const;
  const signIn = { type: 'action', text: 'Sign in as Staff Manager' } as const;
  const { run, runtime, call } = await begin(fillIn, { steps: [fillIn, signIn] });
  run.accounts = [...ACCOUNTS, { name: 'boss@shop.test (2)' }];
  await call('type_project_credential_at', { label: 'Password', credentialName: first });
  await call('signal_step', { stepIndex: 2 });
  await call('type_project_credential_at', { label: 'Password', credentialName: second });
  refuseSignIn(runtime);
  const block = { stepIndex: 2, attempted: 'To sign in', obstacle: 'It says 401', question: 'What now?' };
  expect(await call('exploration_blocked', block)).toMatchObject({ status });
});

// ---- Files

test.each([
  ['Upload your CV', ['cv.pdf'], true],
  ['Upload your CV', [], false],
  ['Upload cv.pdf and letter.pdf', ['cv.pdf'], false],
])('"%s" is done after an upload of %j: %s', async (text, sent, isDone) => {
  const { run, call } = await begin({ type: 'action', text });
  // Both files belong to the step in all three rows, so it is the wording that decides. "Your CV"
  // is satisfied by one upload, while a text that names two files needs both.
  run.currentStep!.files = ['/files/cv.pdf', '/files/letter.pdf'];
  // Gives the step a deed that is no upload. In the row without uploads, the step must still count
  // as not having sent its files.
  await call('click_at', { label: 'Brass lamp' });
  for (const name of sent) await call('upload_file', { filePaths: [`/files/${name}`] });
  expect(hasSentFiles(run, run.steps[0]!)).toBe(isDone);
});

test('a file that the plan uploads twice is uploaded twice, and sent once for each', async () => {
  const texts = ['Upload note.txt', 'Click "Upload"', 'Upload note.txt again', 'Click "Upload"'];
  const steps = texts.map(text => ({ type: 'action', text }) as const);
  const pages = { '/': { outline: '- button "Upload"', clicks: { Upload: () => {} } } };
  const runner = newRunner({ steps, pages });
  const run = runner.beginRun();
  for (const step of run.steps) step.files = ['/files/note.txt'];
  // Does one step and then asks about step 3 each time, whichever step was done. The upload in
  // step 1 has the same path, yet must not count for step 3, so the answers are false, false and,
  // after the second upload, true.
  const doStep = async (stepIndex: number, name: string, args: object) => {
    await runner.call('signal_step', { stepIndex });
    await runner.call(name, { ...args, intent: 'Go on' });
    return hasSentFiles(run, run.steps[2]!);
  };
  const upload = { filePaths: ['/files/note.txt'] };
  expect(await doStep(1, 'upload_file', upload)).toBe(false);
  expect(await doStep(2, 'click_at', { label: 'Upload' })).toBe(false);
  expect(await doStep(3, 'upload_file', upload)).toBe(true);
});

// ---- Reports

test.each([
  [undefined, 'supervisor_halted'],
  ['environment', 'supervisor_halted'],
  ['logical', 'blocked_by_issue'],
  ['content', 'supervisor_halted', 'low'],
  ['visual', 'supervisor_halted', 'medium'],
] as const)(
  'a block ends the run with the time that was measured; after a %s issue: %s',
  async (category, reason, severity?: 'low' | 'medium') => {
    // The clock moves 65 seconds while step 1 is active and 22 more after step 2 was signalled.
    // Hence "22s on step 2" and 65 + 22 = 87 seconds, "1m 27s into the run". The step's time
    // starts at its signal, the run's time at its beginning.
    const { run, store, call } = await begin({ type: 'action', text: 'Pay' });
    const words = {
      title: 'Paying fails',
      description: 'Nothing happens.',
      severity: severity ?? ('high' as const),
    };
    const issue = { ...words, id: 'issue', repro_steps: [], hasScreenshot: false };
    // The row without a category reports no issue. Of the others, only the logical one of high
    // severity turns the block into a failure; its title is then put in front of the summary.
    if (category) run.reportedIssues.push({ ...issue, category });
    vi.setSystemTime(Date.now() + 65_000);
    await call('signal_step', { stepIndex: 2 });
    vi.setSystemTime(Date.now() + 22_000);
    await call('exploration_blocked', { obstacle: 'The card is refused', question: 'Which card?' });
    const isFailed = reason === 'blocked_by_issue';
    const summary =
      'The card is refused. Which card? Measured on this attempt: 22s on step 2, 1m 27s into the run.';
    expect(store.runs.get(run.record.id)).toMatchObject({
      status: isFailed ? 'failed' : 'blocked',
      terminationReason: reason,
      summary: isFailed ? `Paying fails. ${summary}` : summary,
    });
  },
);

const PROPOSAL = { reason: 'It moved', stepIndex: 4, action: 'delete' };

test.each<[string, Answer | undefined]>([
  [
    'a question',
    callTool('exploration_blocked', { stepIndex: 4, obstacle: 'It wants a code', question: 'Which?' }),
  ],
  ['a proposal', callTool('propose_update', PROPOSAL)],
  ['its limit', undefined],
])('a defect that was reported is the verdict of a run that ends with %s', async (_, end) => {
  // The scripted answers are all but the last two of `HONEST_RUN` plus `report`, which makes
  // `HONEST_RUN.length - 1`. The limit is the same number, so in the row without an `end` the
  // defect is reported in the very last answer allowed.
  const runner = newRunner({ config: { maxIterationsPerTurn: HONEST_RUN.length - 1 } });
  // Runs when its turn in the script comes, because `runtime.run` has to exist before an issue can
  // be put on it.
  const report = () => {
    const words = { title: 'The lamp costs €999.00', description: '', severity: 'high', category: 'logical' };
    runner.runtime.run!.reportedIssues.push({ ...words, id: 'issue', stepIndex: 2 } as never);
    return end ?? callTool('snapshot', { intent: 'Look again' });
  };
  const todo = [...HONEST_RUN.slice(0, -2), report];
  runner.script((_request, answered) => {
    const next = todo[answered] ?? callTool('snapshot', { intent: 'Look again' });
    return typeof next === 'function' ? next() : next;
  });
  const { status, stepResults } = await runner.run();
  expect(status).toBe('failed');
  // The defect names step 2, so that one fails, and steps 1 and 3 are not claimed as passed. What
  // step 4 is called may differ between the three endings, but it must not be "passed".
  expect(stepResults?.map(row => row.status)).toEqual([
    'skipped',
    'failed',
    'skipped',
    expect.not.stringMatching('passed'),
  ]);
  expect(stepResults?.[1]?.note).toBe('The lamp costs €999.00.');
});

test('who has seen the app fail has a verdict, also where the rest of the plan needs the user', async () => {
  const runner = newRunner();
  const failedSteps = [{ stepIndex: 2, note: 'It costs €999.00' }];
  const blocked = { stepIndex: 4, attempted: 'To pay', obstacle: 'It wants a code', question: 'Which code?' };
  // The same block is scripted twice, so that there is an answer left should the first be sent
  // back. The failure of step 2 travels in `failedSteps`, beside a question about step 4, and both
  // have to show up in the record.
  const block = () => callTool('exploration_blocked', { ...blocked, failedSteps });
  runner.script([...HONEST_RUN.slice(0, -1), block(), block()]);
  const record = await runner.run();
  expect(record.status).toBe('failed');
  expect(record.stepResults?.[1]).toMatchObject({ status: 'failed', note: 'It costs €999.00' });
  expect(record.summary).toContain('Which code?');
  expect(record.summary).not.toContain('even after a retry');
  expect(record.stepResults?.[3]).toMatchObject({ status: 'skipped', note: 'It wants a code' });
});

test.each<[string, object, string]>([
  ['still holds', { failedSteps: [{ stepIndex: 2, note: 'It costs €999.00' }] }, 'failed'],
  ['does not hold any more', {}, 'blocked'],
])(
  'a failure in a report that came back is not forgotten over a question: it %s',
  async (_, more, status) => {
    const runner = newRunner();
    const failed = { status: 'failed', note: 'It costs too much' };
    // Step 2 fails with a failed criterion and the rest are skipped. This report does not end the
    // run, and the agent then turns to a question that no longer mentions the failure.
    const stepResults = [1, 2, 3, 4].map(stepIndex => ({
      stepIndex,
      ...(stepIndex === 2
        ? { ...failed, criteriaResults: [{ criterionIndex: 1, check: 'The price', passed: false }] }
        : { status: 'skipped' }),
    }));
    const question = {
      stepIndex: 4,
      attempted: 'To pay',
      obstacle: 'It wants a code',
      question: 'Which code?',
    };
    const told: string[] = [];
    const end = [
      callTool('run_complete', { status: 'failed', summary: '', reflection: '', stepResults }),
      callTool('exploration_blocked', question),
      callTool('exploration_blocked', { ...question, ...more }),
    ];
    // The first block is met with a reminder of the failed step. The second decides: with
    // `failedSteps` the run fails, without them it is merely blocked. The repeats at the end keep
    // the script from running dry.
    const script = [...HONEST_RUN.slice(0, -1), ...end, end.at(-1)!, end.at(-1)!];
    runner.script(({ prompt }, answered) => {
      told.push(JSON.stringify(prompt.at(-1)));
      return script[answered]!;
    });
    expect((await runner.run()).status).toBe(status);
    expect(told.join()).toContain('your run_complete has failed step(s) 2');
  },
);

test('an issue tells of its run, and a stalled network gets a second try', async () => {
  const { run, runtime, store, call } = await begin({ type: 'action', text: 'Save the order' });
  // Puts a timed-out request into the evidence at the current time. It is called anew before each
  // report, so that the second attempt has a stall of its own to show.
  const stall = () =>
    runtime.loopEvidence.recentActionsForEvidence.push({
      timestamp: Date.now(),
      toolName: 'click_at',
      url: 'https://shop.test/',
      error: 'Timed out',
      pageSnapshot: 'The whole page',
      events: {
        failedRequests: [{ method: 'GET', url: 'https://shop.test/api', error: 'net::ERR_TIMED_OUT' }],
      },
    });
  const issue = {
    title: 'The order cannot be saved',
    description: 'It loads for ever.',
    severity: 'high',
    category: 'logical',
    confidence: 0.9,
    reproSteps: ['Save the order'],
  };
  // The first report is sent back for a retry and the second is stored. By then the stall has
  // happened twice, so the issue is filed under "environment", and the "logical" that the agent
  // chose survives only as `originalCategory`.
  stall();
  expect(await call('report_issue', issue)).toMatchObject({ reason: 'transient_environment_retry' });
  vi.setSystemTime(Date.now() + 1000);
  stall();
  expect(await call('report_issue', issue)).toMatchObject({ status: 'reported' });
  const [stored] = [...store.issues.values()];
  expect(stored).toMatchObject({
    category: 'environment',
    description: 'It loads for ever.\n\nReproduced on retry — 2 attempts.',
    detectedInRunId: run.record.id,
    relatedStepIndex: 1,
    evidence: { retry: { attempts: 2, originalCategory: 'logical' }, measuredElapsed: { stepIndex: 1 } },
  });
  // The evidence held a snapshot of the page, which must not be copied into the stored issue.
  expect(JSON.stringify(stored)).not.toContain('The whole page');
  expect(run.reportedIssues).toMatchObject([{ category: 'environment', stepIndex: 1 }]);
});

test.each([
  [true, 'issue_rejected'],
  [false, 'reported'],
])('a voucher that an earlier run has redeemed is no issue: %s', async (hasRunBefore, expected) => {
  const { run, call } = await begin(
    { type: 'action', text: 'Redeem the voucher' },
    {
      pages: { '/': { outline: '- heading "Checkout"\n- status: This voucher was redeemed already' } },
      deps: { supervisorService: {} as ISupervisorService },
      // Stands in for the model that judges the issue, and tells the questions apart by their
      // wording. It answers "refuted" to the one about an earlier run and otherwise lets the issue
      // stand, so the result hangs on `hasRunBefore`. The `fact` repeats a line of the page word
      // for word.
      question: ({ prompt }) => {
        const text = JSON.stringify(prompt);
        if (text.includes('Can it be right all the same?'))
          return callTool('return_answer', { defence: '', verdict: 'is refuted' });
        const verdict = text.includes('an earlier run of this very test') ? 'refuted' : 'stands';
        const fact = '- status: This voucher was redeemed already';
        return callTool('return_answer', {
          defence: '',
          fact,
          reason: 'It was redeemed yesterday.',
          verdict,
        });
      },
    },
  );
  run.hasRunBefore = hasRunBefore;
  await call('screenshot');
  const issue = {
    title: 'The voucher is refused',
    description: 'The checkout takes no voucher, and the price stays as it is.',
    ...{ severity: 'high', category: 'logical', confidence: 0.9, reproSteps: ['Redeem the voucher'] },
  };
  expect((await call('report_issue', issue)).status).toBe(expected);
});

test('a run does not end before its agent has read why an issue was refused', async () => {
  const { run, script, requests } = newRunner();
  const issue = callTool('report_issue', {
    title: 'The cart stays empty',
    description: 'The "Brass lamp" is missing from the cart.',
    ...{ severity: 'high', category: 'logical', confidence: 0.9, reproSteps: ['Add the lamp to the cart'] },
  });
  const last = HONEST_RUN.at(-1)!;
  const untold = callTool('report_issue', { title: '', description: '' });
  // Both answers put a `report_issue` and the final call side by side. If the final call were
  // simply obeyed, the run would be over before the agent could read the refusal.
  script([...HONEST_RUN.slice(0, -1), [...untold, ...last], [...issue, ...last]]);
  expect((await run()).status).toBe('passed');
  expect(JSON.stringify(requests.at(-1)?.prompt)).toContain('issue_refused');
});

test('a saved value is there for later steps and plans', async () => {
  const onMemoryUpdate = vi.fn();
  const runner = newRunner({ steps: [{ type: 'action', text: 'Get the number of the order' }] });
  const run = runner.beginRun({ initialMemory: { old: '1' }, onMemoryUpdate });
  await runner.call('signal_step', { stepIndex: 1 });
  // A value without a key and a key without a value are both errors, and neither may count as a
  // deed of the step.
  for (const half of [{ value: '7' }, { key: 'order' }]) {
    expect((await runner.call('save_to_memory', half)).response).toMatchObject({ status: 'error' });
  }
  expect(deedsIn(run)).toEqual([]);
  await runner.call('save_to_memory', { key: ' order ', value: '7' });
  // The key is trimmed, and the callback receives the whole memory, with the "old" entry that the
  // run began with, not just the new pair.
  expect(onMemoryUpdate).toHaveBeenCalledExactlyOnceWith({ old: '1', order: '7' });
  expect(deedsIn(run)).toHaveLength(1);
});

test('in a batch, an issue is judged by the pages of its own plan and shown in its chat', async () => {
  const cart = { outline: '- heading "Cart"\n- paragraph: "Total €400.00"' };
  const pages: typeof LAMP_SHOP = { ...LAMP_SHOP, '/cart': cart };
  // The run has the id "batch", whereas its messages belong to the session "chat". Looking for
  // evidence under the wrong one of the two would miss the page of the lamp.
  const { store, call } = await begin({ type: 'action', text: 'Buy the lamp' }, { id: 'batch', pages });
  await call('click_at', { label: 'Brass lamp' });
  const seen = { a11ySnapshotText: pages['/lamp']!.outline };
  // The issue compares two pages, but only the cart is open when it is reported. The price on the
  // lamp's page can be confirmed from this earlier snapshot alone.
  store.messages.push({ id: 'm', sessionId: 'chat', role: 'model', text: '', timestamp: 1, ...seen });
  await call('click_at', { label: 'Add to cart' });
  const issue = {
    title: 'The total in the cart is wrong',
    description: 'The page of the lamp shows €435.00, but the cart shows a total of €400.00.',
    severity: 'high',
    category: 'logical',
    confidence: 0.9,
    reproSteps: ['Add the lamp to the cart'],
  };
  expect(await call('report_issue', issue)).toMatchObject({ status: 'reported' });
  expect(store.messages.at(-1)).toMatchObject({ sessionId: 'chat', actionName: 'report_issue' });
});

test('a store that fails answers the model, and the run goes on', async () => {
  // Throws at the one moment when an issue is written, so everything before it in the call goes as
  // usual. The error has to come back as the answer of the tool, with its message, and the run has
  // to stay "running".
  const atMoment = (name: string) => {
    if (name === 'issues.upsert') throw new Error('The disk is full');
  };
  const { run, call } = await begin({ type: 'action', text: 'Buy the lamp' }, { atMoment });
  const issue = { title: 'Hard to read', description: '', severity: 'low', category: 'ux', confidence: 1 };
  expect(await call('report_issue', issue)).toMatchObject({
    error: expect.stringContaining('The disk is full'),
  });
  expect(run.record.status).toBe('running');
});
