// Whole turns of an Explorer, from the user's request to the result.
import { expect, test, vi } from 'vitest';
import type { AgentSessionEvents } from '../contracts/runtime.ts';
import { CaptchaBlockError } from '../errors/blockErrors.ts';
import { callTool, say } from '../runtime/runtime.fixture.ts';
import { newScriptedExplorer } from './scriptedExplorer.fixture.ts';

// These mocks hold for the whole file, so nothing that the code under test prints, not even in the
// turns that fail on purpose, reaches the test output.
vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'warn').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

/**
 * Two facts in one call, which is why the first test expects an observationCount of 2: facts are
 * counted, not calls.
 */
const observation = callTool('log_observation', {
  decision: 'capture',
  page: 'Cart',
  observations: [
    { fact: 'The cart is empty', purpose: 'context_only' },
    { fact: 'There are two products', purpose: 'context_only' },
  ],
});
/**
 * The agent's own verdict. Its status comes back from getResult as reportedStatus, apart from the
 * status that tells how the turn itself ended.
 */
const report = callTool('assistant_v2_report', {
  status: 'ok',
  summary: 'The cart works.',
  coverage: [],
  draftTestCase: {
    title: 'Open the cart',
    steps: [
      { type: 'action', text: 'Navigate to https://shop.test/cart' },
      { type: 'verify', text: 'The cart page is shown', criteria: [{ check: 'The cart page is shown' }] },
    ],
  },
});
const visit = callTool('navigate', {
  url: 'https://shop.test/cart',
  intent: 'Open the cart',
  screen: 'Home',
});
/**
 * The deeds of the result name this call by tool and label, as "click_at Pay".
 */
const pay = callTool('click_at', { label: 'Pay', intent: 'Try to pay', screen: 'Cart' });

test('an Explorer looks, notes what it sees, acts and reports', async () => {
  const { explorer, session, script, stored, notified, requests, sinkEvents } = newScriptedExplorer();
  const events: string[] = [];
  // Just these three events are recorded, so the list expected below also proves that
  // session:blocked was not emitted.
  for (const name of ['session:status-changed', 'session:blocked', 'session:coverage-requested'] as const) {
    explorer.on(name, () => events.push(name));
  }
  // Before anybody signs in there, the model tells whether the user wants that at the address.
  const mayWorkThere = callTool('return_answer', { work: [1] });
  // The model's answers are used in this order. The one to the sign-in question must stand right
  // after the navigation, since the question comes up between that and the click; elsewhere it
  // would be taken for the answer to another request.
  script(observation, visit, mayWorkThere, pay, report);
  await explorer.sendMessage(session, 'Test the cart of https://shop.test/');

  // Arrays must match in full here. So the click is the one deed, while the note and the
  // navigation are none, and the addresses visited are the one in the request followed by the one
  // that the agent opened.
  expect(explorer.getResult()).toMatchObject({
    status: 'completed',
    reportedStatus: 'ok',
    summary: 'The cart works.',
    deeds: ['click_at Pay'],
    observationCount: 2,
    visitedUrls: ['https://shop.test/', 'https://shop.test/cart'],
    draftTestCase: { title: 'Open the cart' },
  });
  // Searching the first prompt as one JSON string keeps the check independent of the part of the
  // prompt that holds the text.
  const opening = JSON.stringify(requests[0]?.prompt);
  expect(opening).toContain('User request:');
  expect(opening).toContain('Page snapshot:');
  // A message without an actionName shows up under its role. The answer about signing in is
  // missing from the list because that exchange leaves no message in the chat.
  expect(stored.messages.map(({ actionName, role }) => actionName ?? role)).toEqual([
    'user',
    'log_observation',
    'navigate',
    'click_at',
    'assistant_v2_report',
  ]);
  // The order counts: coverage is requested after both status changes.
  expect(events).toEqual(['session:status-changed', 'session:status-changed', 'session:coverage-requested']);
  expect(notified).toEqual(['complete']);
  expect(sinkEvents.find(({ kind }) => kind === 'session_end')).toMatchObject({ status: 'completed' });
});

// A plain answer ends the turn as completed and becomes its summary, but that tells nothing of the
// app: without the report tool there is no reportedStatus, and nobody is notified.
test('a turn that just ends is no success', async () => {
  const { explorer, session, script, notified } = newScriptedExplorer();
  script(say('All is fine.'), say('All is fine.'));
  await explorer.sendMessage(session, 'Test the cart');
  const result = explorer.getResult();
  expect(result).toMatchObject({ status: 'completed', summary: 'All is fine.', observationCount: 0 });
  // The key itself must be absent; one that holds undefined would fail here too.
  expect(result).not.toHaveProperty('reportedStatus');
  expect(notified).toEqual([]);

  // Nothing of an earlier turn may pass for an outcome of the next one.
  script(
    callTool('exploration_blocked', { attempted: 'Log in', obstacle: 'No account', question: 'Which?' }),
  );
  // This runs on the same explorer, so a status or summary left over from the first turn would
  // show up in the result. The list of notifications also spans both turns, and a single entry
  // means that the first added none.
  await explorer.sendMessage(session, 'Go on');
  expect(explorer.getResult()).toMatchObject({ status: 'blocked', summary: 'Blocked: No account' });
  expect(notified).toEqual(['blocked']);
});

// A sample run first records the name of each moment at which the fixture calls back. The loop
// then repeats the same script with a fresh explorer for each moment and stops it there.
test('a stop at any moment ends the turn as interrupted, with what was found', async () => {
  const moments: string[] = [];
  const sample = newScriptedExplorer({ atMoment: name => moments.push(name) });
  sample.script(observation, visit, say('Done'));
  await sample.explorer.sendMessage(sample.session, 'Test');
  // The last model call is the last moment tried. Were it at index 7, the loop would make eight
  // runs, from 0 to 7.
  const lastModelCall = moments.lastIndexOf('model');

  for (let stopAt = 0; stopAt <= lastModelCall; stopAt++) {
    let count = 0;
    const { explorer, session, script, stored, notified } = newScriptedExplorer({
      atMoment: () => {
        // The count goes on through the second turn, so it equals stopAt just once and the
        // follow-up message is not stopped as well. The promise is not awaited, because this
        // callback runs in the midst of the turn that is being stopped.
        if (count++ === stopAt) void explorer.stop('user_stopped');
      },
    });
    script(observation, visit, say('Done'));
    await explorer.sendMessage(session, 'Test');
    // The names come from the sample run and fit this one because both follow the same script up
    // to the stop.
    const where = `stopped at ${stopAt}, ${moments[stopAt]}`;
    expect(explorer.getResult(), where).toMatchObject({ status: 'interrupted', summary: 'Stopped by user' });
    // That sentence belongs to a turn that failed, as the table below shows. A stop by the user
    // must not be told as an error, whatever the interrupted step threw.
    expect(JSON.stringify(stored.messages), where).not.toContain('I stopped unexpectedly');
    expect(notified, where).toEqual([]);

    // The stop must not outlive its turn: the same explorer takes the next message and its summary
    // is the new answer.
    script(say('Here I am again'), say('Here I am again'));
    await explorer.sendMessage(session, 'Go on');
    expect(explorer.getResult().summary, where).toBe('Here I am again');
  }
});

// Each row gives an error, the part of the result that it must lead to, how many session:error
// events it causes and words of the last chat message. A block causes no such event but a
// notification; an error does the opposite.
test.each([
  {
    name: 'a page that lets no test in',
    error: new CaptchaBlockError({ host: 'shop.test', provider: 'hCaptcha', evidence: 'frame' }),
    result: { status: 'blocked', blockKind: 'captcha' },
    errorEvents: 0,
    text: 'shop.test is gated by',
  },
  {
    name: 'the same as text from the other process',
    error: new Error(
      'Call failed: CredentialRejectedError: The credentials provided for shop.test were rejected',
    ),
    result: { status: 'blocked', blockKind: 'credentials' },
    errorEvents: 0,
    text: 'The credentials provided',
  },
  {
    name: 'a request that the browser aborted, though nobody stopped the agent',
    error: new Error('page.goto: net::ERR_ABORTED at https://shop.test/'),
    result: { status: 'error' },
    errorEvents: 1,
    text: 'I stopped unexpectedly due to an error: page.goto: net::ERR_ABORTED',
  },
  {
    name: 'a web address with the words of a phone in it',
    error: new Error('page.goto: net::ERR_CONNECTION_REFUSED at https://adb.test/server-not-running'),
    result: { status: 'error', summary: expect.stringContaining('/server-not-running') },
    errorEvents: 1,
    text: 'ERR_CONNECTION_REFUSED',
  },
  {
    name: 'a conversation that the model cannot take',
    error: new Error('prompt is too long'),
    result: { status: 'error' },
    errorEvents: 1,
    text: 'I collected partial evidence',
  },
])('a turn that fails: $name', async ({ error, result, errorEvents, text }) => {
  // Every error enters through the browser service, even the one about the length of the
  // conversation, and no model answer is scripted.
  const { explorer, session, stored, notified } = newScriptedExplorer({
    deps: { computerUseService: { invoke: () => Promise.reject(error), cleanupSession: async () => {} } },
  });
  const errors: AgentSessionEvents['session:error'][] = [];
  explorer.on('session:error', event => errors.push(event));
  await explorer.sendMessage(session, 'Test https://shop.test/');
  expect(explorer.getResult()).toMatchObject(result);
  // Guards the row whose web address contains "adb" and "server-not-running": words inside an
  // address must not be read as trouble with a device.
  expect(explorer.getLastDeviceInitError()).toBeUndefined();
  expect(errors).toHaveLength(errorEvents);
  expect(stored.messages.at(-1)?.text).toContain(text);
  expect(notified).toEqual(result.status === 'blocked' ? ['blocked'] : []);
  // A failed turn must release the explorer, or the next message would be refused as already
  // running.
  expect(explorer.isRunning).toBe(false);
});

test('a phone that is out of reach says nothing of the app', async () => {
  const trouble = 'Device "R5" is locked, so no app can be seen.';
  // The error carries its class name and a technical cause in its text. The summary expected below
  // is the sentence between them, without either.
  const initializeSession = () =>
    Promise.reject(new Error(`PhoneUnreachableError: ${trouble} (adb: locked)`));
  const { explorer, session, stored } = newScriptedExplorer({
    deps: {
      mobileMcpService: { initializeSession, getActiveDevice: async () => ({}) } as never,
    },
  });
  stored.session.config.platform = 'mobile';
  await explorer.sendMessage(session, 'Test the cart');
  expect(explorer.getResult()).toMatchObject({ status: 'blocked', summary: trouble });
  expect(explorer.getLastDeviceInitError()).toMatchObject({ category: 'adb_device_offline' });
});

test('two turns never start at once, and a stop reaches a turn that is about to start', async () => {
  // Promises that the test settles by hand hold a turn in the stage before it begins, where the
  // second message and the stop have to meet it.
  const keyChecks = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()];
  let checks = 0;
  // Each check takes the next promise. The second message must be refused before it gets to a
  // check, since the third one relies on finding the second promise unused.
  const { explorer, session, script, stored } = newScriptedExplorer({
    deps: { llmAccessService: { hasApiKey: () => keyChecks[checks++]!.promise } },
  });
  // If the stop got lost, this answer would be used and the chat would no longer be empty.
  script(say('Done'));
  const first = explorer.sendMessage(session, 'One');
  await expect(explorer.sendMessage(session, 'Two')).rejects.toThrow('Session is already running');
  // The stop has to come before the key check is answered; afterwards it would meet a running
  // turn, which is another case.
  await explorer.stop('user_stopped');
  keyChecks[0]!.resolve(true);
  await first;
  expect(stored.messages).toEqual([]);
  expect(explorer.getResult().status).toBe('interrupted');

  // Not awaited yet, because it cannot settle before the next line answers its key check.
  const refused = explorer.sendMessage(session, 'Three');
  keyChecks[1]!.resolve(false);
  await expect(refused).rejects.toThrow('API key not configured');
  expect(stored.messages).toEqual([]);
});

// Unlike a missing key, a missing sign-in does not reject: sendMessage returns quietly, and the
// host learns of it from the event.
test('a user who is not signed in is asked to, and nothing else happens', async () => {
  const { explorer, session, stored } = newScriptedExplorer({
    deps: { authService: { isAuthRequired: () => true, ensureAuthenticated: async () => false } },
  });
  const asked = vi.fn();
  const started = vi.fn();
  explorer.on('auth:required', asked);
  explorer.on('session:status-changed', started);
  await explorer.sendMessage(session, 'Test');
  expect(asked).toHaveBeenCalledWith({ sessionId: session.id, action: 'send_message' });
  expect(started).not.toHaveBeenCalled();
  expect(stored.messages).toEqual([]);
});

test('a broken store costs neither the turn nor its report', async () => {
  const { explorer, session, script } = newScriptedExplorer({
    deps: { issuesRepo: { list: async () => [], upsert: () => Promise.reject(new Error('Disk full')) } },
  });
  const { chatRepo } = explorer.baseDeps;
  // Replaced on the very object that the explorer holds, and before the turn starts. With the
  // issues failing as well, neither kind of record can be stored.
  chatRepo.addMessage = () => Promise.reject(new Error('Disk full'));
  const issue = callTool('report_issue', {
    title: 'The total is wrong',
    description: 'The cart shows a total of 5 for two products of 3.',
    severity: 'high',
    category: 'logical',
    confidence: 0.9,
    reproSteps: ['Open the cart'],
  });
  // The issue comes early, so the failed write is followed by three more steps that have to go on
  // as usual.
  script(observation, issue, visit, pay, report);
  await explorer.sendMessage(session, 'Test the cart');
  expect(explorer.getResult()).toMatchObject({ status: 'completed', reportedStatus: 'ok' });
});

test.each([
  [[{ name: 'sid', value: '1', domain: 'shop.test', path: '/' }], true],
  [[], false],
])(
  'who begins with the cookies of an earlier test (%j) knows that its cart may show: %s',
  async (cookies, isTold) => {
    const { explorer, session, script, requests } = newScriptedExplorer();
    // The account is given in both rows. Without cookies its name must not reach the prompt
    // either, since the browser then starts signed out.
    const getProjectProfile = async () => ({ cookies, origins: [], account: 'Editor' });
    Object.assign(explorer.baseDeps.computerUseService!, { getProjectProfile });
    script(observation, visit, pay, report);
    await explorer.sendMessage(session, 'Test the cart of https://shop.test/');
    // In this JSON string the quotes around the account name are escaped, hence the backslashes in
    // the text that is searched for.
    const told = JSON.stringify(requests[0]?.prompt);
    expect(told.includes('Other tests have used your browser')).toBe(isTold);
    // Its plan may next be run after one of somebody else.
    expect(told.includes(String.raw`signed in as \"Editor\"`)).toBe(isTold);
  },
);
