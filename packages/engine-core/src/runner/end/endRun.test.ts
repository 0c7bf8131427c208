/*
 * Plays whole runs on a fixture runner and checks what is left of them: the record, its step
 * results, the chat and the error events. The scripts stand for the model's answers. The atMoment
 * hook hears the name of each moment, such as "model" or "click_at", and can throw, stop the run
 * or hang right there. The tests of the concluding turn do without the loop: they begin a run, lay
 * out the clicks by hand, and then call attemptConcludingRunComplete and endRun in that order.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ClickRecord, RunLoopResult } from '../../contracts/loop.ts';
import { BrowserUnobservableError, CaptchaBlockError, SlowSiteError } from '../../errors/blockErrors.ts';
import { type Answer, callTool, HONEST_RUN, newRunner, say } from '../runner.fixture.ts';
import { attemptConcludingRunComplete } from './concludingTurn.ts';
import { endRun } from './endRun.ts';

beforeEach(() => {
  // Runs that fail on purpose would otherwise fill the test output with their logs.
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

afterEach(() => {
  // The test with the hanging moments switches to fake timers. Resetting them here also covers the
  // case that it fails halfway, after which later tests would wait on a clock that nobody moves.
  vi.useRealTimers();
});

const slowSite = new SlowSiteError({ url: 'https://shop.test', totalTimeoutMs: 9000, attemptCount: 2 });
const unseen = new BrowserUnobservableError({ url: 'https://shop.test', consecutiveCaptures: 3, limit: 3 });
const captcha = new CaptchaBlockError({ host: 'shop.test', provider: 'hCaptcha', evidence: '' });

// Each row gives what is thrown and the record it must lead to. The slow site is thrown as a plain
// string, so it has to be recognised by its text alone. The browser's own errors must lose their
// "page.goto:" prefix and the call log that follows.
test.each<[error: unknown, status: string, reason: string, summary: RegExp]>([
  // Only a stop is one.
  [new Error('GET /orders/cancelled was aborted'), 'error', 'error', /^GET \/orders\/cancelled was aborted$/],
  [new Error('{"error":{"message":"Model is busy"}}'), 'error', 'error', /^Model is busy$/],
  [new Error('page.goto: net::ERR_FAILED\nCall log:'), 'error', 'error', /^net::ERR_FAILED$/],
  [
    new Error('page.goto: net::ERR_CONNECTION_REFUSED at http://localhost:3000/cart'),
    'error',
    'error',
    /^localhost:3000 could not be reached \(ERR_CONNECTION_REFUSED\)/,
  ],
  [new Error('prompt is too long'), 'error', 'error', /^I collected partial evidence/],
  [unseen, 'blocked', 'browser_unobservable', /^The test browser stopped being observable/],
  [`Error: SlowSiteError: ${slowSite.message}`, 'blocked', 'supervisor_halted', /too slow to respond/],
  [captcha, 'blocked', 'supervisor_halted', /^shop\.test is gated by a hCaptcha/],
])('what ends a run is told for what it is: %s', async (error, status, terminationReason, summary) => {
  const runner = newRunner({
    atMoment: name => {
      if (name === 'model') throw error;
    },
  });
  const record = await runner.run();
  expect(record).toMatchObject({ status, terminationReason });
  expect(record.summary).toMatch(summary);
  // Only runs with the status "error" send an error event, exactly one, and with the same words as
  // the summary. Blocked runs send none.
  expect(runner.errors.map(event => event.error)).toEqual(status === 'error' ? [record.summary] : []);
});

test('a verdict stands, whatever fails after it', async () => {
  const runner = newRunner({
    atMoment: name => {
      // The failure waits until the verdict is booked, so it strikes only the writes that come
      // after. The run is null again once it has ended, hence the optional access.
      if (name === 'chat.updateSessionFields' && runner.runtime.run?.isDecided) throw new Error('Disk full');
    },
  });
  runner.script(HONEST_RUN);
  expect((await runner.run()).status).toBe('passed');
  expect(runner.errors).toEqual([]);
});

test.each<[how: string, stop: (runner: ReturnType<typeof newRunner>) => void, expected: object]>([
  [
    'given up from outside',
    ({ runtime }) => void runtime.failStalledRun('No progress for an hour.'),
    { status: 'error', terminationReason: 'error', errorMessage: 'No progress for an hour.' },
  ],
  [
    'stopped for a new message',
    ({ runtime }) => void runtime.stop('user_followup'),
    { status: 'cancelled', terminationReason: 'user_stopped' },
  ],
])('a run that is %s says so, and how far it came', async (_how, stop, expected) => {
  const runner = newRunner({
    atMoment: name => {
      // The hook returns nothing, so the click itself goes on and only the run around it is
      // stopped, with the third of four steps open.
      if (name === 'click_at' && runner.runtime.run?.currentStep?.index === 3) stop(runner);
    },
  });
  runner.script(HONEST_RUN);
  const record = await runner.run();
  expect(record).toMatchObject(expected);
  // Without a verdict, even the two finished steps count as skipped, but they are marked as
  // reached. The step that was open gets a warning, and the fourth was never reached.
  expect(record.stepResults?.map(({ status, reached }) => [status, reached])).toEqual([
    ['skipped', true],
    ['skipped', true],
    ['warning', true],
    ['skipped', undefined],
  ]);
});

test('a stop ends the run soon, whatever hangs at that moment', async () => {
  const newHonestRunner = (atMoment: (name: string) => unknown) => {
    const runner = newRunner({ atMoment });
    runner.store.credentials.set('Ada', { secret: 'slow-mornings-7' });
    runner.script(HONEST_RUN);
    return runner;
  };
  // The first run only collects the names of all moments. After that, each moment gets a run of
  // its own that hangs there, so 30 moments would make 31 runs.
  const moments: string[] = [];
  await newHonestRunner(name => void moments.push(name)).run();
  // Switched on only now, since the collecting run needs the real clock to get through.
  vi.useFakeTimers();
  for (const [struck, name] of moments.entries()) {
    let moment = 0;
    const runner = newHonestRunner(() => {
      // Counted by position, because the same name can come up more than once. With struck at 2,
      // the third moment hangs, and those after it pass again.
      if (moment++ !== struck) return undefined;
      void runner.runtime.stop('user_stopped');
      // Never settles, so the run can end only if it stops waiting for it.
      return new Promise(() => {});
    });
    // A flag, because awaiting a run that never ends would hang the test and not name the moment
    // at fault.
    let hasEnded = false;
    const running = runner.run().then(() => {
      hasEnded = true;
    });
    // One second more than the 5000 ms that endRun grants a single piece of its work. A second
    // full wait would bring it to 10000 ms and fail the test.
    await vi.advanceTimersByTimeAsync(6000);
    expect(hasEnded, `moment ${struck}: ${name}`).toBe(true);
    // The credential stored for these runs must be gone from the browser after the end, also when
    // the hang struck during the clean-up.
    expect(runner.app.secrets).toEqual(new Map());
    await running;
  }
});

test('a run whose agent only talks ends without a verdict', async () => {
  const runner = newRunner();
  runner.script([say('All fine, I would say.')]);
  expect(await runner.run()).toMatchObject({
    status: 'blocked',
    terminationReason: 'error',
    summary: expect.stringMatching(/^Run ended without a verdict/),
  });
});

test('a verdict in one sentence is asked for in the form of a report, whose words may be in capitals', async () => {
  const runner = newRunner();
  // The report is JSON text inside an answer that is turned into JSON again, so its quotes carry a
  // backslash, which the patterns have to match. The boolean true becomes the word "True", and the
  // status goes into capitals.
  const shout = (answer: Answer): Answer =>
    JSON.parse(
      JSON.stringify(answer)
        .replaceAll('\\"passed\\":true', '\\"passed\\":\\"True\\"')
        .replaceAll('\\"status\\":\\"passed\\"', '\\"status\\":\\"PASSED\\"'),
    );
  // The closing report of the honest run is held back and a mere sentence put in its place. The
  // report comes only as the next answer, once it has been asked for.
  runner.script([...HONEST_RUN.slice(0, -1), say('All 4 steps passed.'), shout(HONEST_RUN.at(-1)!)]);
  expect((await runner.run()).status).toBe('passed');
});

test('a run that uses up its iterations is no pass, and blames no step for it', async () => {
  const runner = newRunner({ config: { maxIterationsPerTurn: 3 } });
  runner.script(HONEST_RUN);
  const record = await runner.run();
  expect(record).toMatchObject({ status: 'blocked', terminationReason: 'supervisor_halted' });
  // The plan may have other steps tomorrow.
  expect(record.stepResults?.every(({ step }) => step?.text)).toBe(true);
  // The limit of 3 iterations is used up while the second of the four steps is under way, which
  // gives 2/4.
  expect(record.summary).toMatch(/^Run hit the iteration ceiling of 3 iterations .* 2\/4 steps reached/);
  // Here the open step is skipped like the others. After a stop from outside, it would carry a
  // warning.
  expect(record.stepResults?.map(({ status }) => status)).toEqual([
    'skipped',
    'skipped',
    'skipped',
    'skipped',
  ]);
  expect(runner.store.messages.at(-1)).toMatchObject({
    text: expect.stringMatching(/^Test run stopped: hit the maximum of 3 iterations/),
    actionArgs: { status: 'blocked', stepResults: record.stepResults },
  });
});

// ---- The concluding turn

const clickOn = (tag: string): ClickRecord => ({
  toolName: 'click_at',
  noObservedEffect: true,
  clickTarget: {
    tag,
    role: '',
    text: 'Pay',
    accessibleName: 'Pay',
    disabled: false,
    affordance: { inlineHandler: true, frameworkHandler: null, directListener: null, cursorPointer: true },
  },
});
/**
 * The kind is not "agent", since an agent that ended its run itself gets no concluding turn.
 */
const HALT: RunLoopResult = {
  reported: true,
  blocked: true,
  blockKind: 'loop',
  blockedReason: 'It clicks in circles.',
  lastIteration: 9,
};
/**
 * The steps are reported as failed whatever status is passed in, so a refused "PASSED" is refused
 * for the overall status alone.
 */
const report = (status: string): Answer =>
  callTool('run_complete', {
    status,
    summary: 'Paying does nothing.',
    reflection: '',
    stepResults: [1, 2, 3, 4].map(stepIndex => ({ stepIndex, status: 'failed', note: 'It does nothing.' })),
  });

// The last column counts the requests to the model. It is 0 where the clicks show no dead control,
// and 1 where the model was asked, also if its report was then refused.
test.each<[what: string, tag: string, answer: Answer, expected: object, asked: number]>([
  [
    'may judge a run that a dead control has halted',
    'div',
    report('failed'),
    { status: 'failed', terminationReason: 'control_unresponsive' },
    1,
  ],
  [
    'cannot pass it',
    'div',
    report('PASSED'),
    {
      status: 'blocked',
      terminationReason: 'control_unresponsive',
      summary: expect.stringMatching(/^A control on the page did not respond .* It clicks in circles\./),
    },
    1,
  ],
  [
    'is not given to an agent that lost its way',
    'p',
    report('failed'),
    { status: 'blocked', terminationReason: 'supervisor_halted', summary: 'It clicks in circles.' },
    0,
  ],
])('the last turn %s', async (_what, tag, answer, expected, asked) => {
  const runner = newRunner({ question: () => answer });
  const run = runner.beginRun();
  // For this row the list is emptied, so the tag serves only as a switch and no click on a
  // paragraph is ever recorded.
  if (tag === 'p') runner.runtime.loopEvidence.recentClickTargets = [];
  else runner.runtime.loopEvidence.recentClickTargets = [clickOn(tag), clickOn(tag)];
  // Has to come before endRun, which books the outcome of the halt as soon as it finds the run
  // undecided.
  await attemptConcludingRunComplete(run, HALT);
  await endRun(run, { loop: HALT, hasTouchedBrowser: true });
  expect(runner.store.runs.get('run')).toMatchObject(expected);
  expect(runner.requests).toHaveLength(asked);
});
