// How the first turn of a chat begins: with a look around the app, or with the one thing that the user wants tested.
import { beforeEach, expect, test, vi } from 'vitest';
import type { DiscoveredArea } from '../contracts/explorer.ts';
import type { Answer } from '../runtime/runtime.fixture.ts';
import { type CoordinatorOptions, callTool, newCoordinator, say, TESTED } from './coordinator.fixture.ts';
import { findingsIn } from './findings/card.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * The base for other areas: tests spread it and change the name, address or controls.
 */
const CART: DiscoveredArea = {
  name: 'Cart',
  url: 'https://shop.test/cart',
  description: 'Lists what is bought',
  interactive: ['Pay'],
  requires_auth: false,
};
/**
 * The details are spread last and so win: `reportOf({ status: 'blocked' })` is no longer 'done'.
 */
const reportOf = (details: object) =>
  callTool('assistant_v2_report', { status: 'done', summary: 'Two pages.', ...details });

/**
 * `label` is the classification that the small model returns. The other two answers name the task
 * and set its login mode. An option called `question` would replace all three, as the options are
 * spread after it.
 */
function newChat(label: string, options: CoordinatorOptions = {}) {
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say(label);
      if (prompt.includes('Name what is to be tested')) return say('Login Flow');
      if (prompt.includes('typed controls')) return say('{"authMode":"under_test"}');
      return undefined;
    },
    ...options,
  });
  // Errors of the session arrive as events and are not thrown, so they are gathered from the
  // start.
  const errors: string[] = [];
  chat.runtime.on('session:error', ({ error }) => errors.push(error));
  return {
    ...chat,
    errors,
    // The lead agent's messages only, without those of its children. Both helpers read the store
    // when called, so they also show what came after `newChat`.
    said: () =>
      chat.store.messages
        .filter(({ role, childAgent }) => role === 'model' && !childAgent)
        .map(({ text }) => text),
    // Each agent sent out leaves one such message, so the length and order of this list tell who
    // was sent and when.
    tasks: () =>
      chat.store.messages
        .filter(({ actionName }) => actionName === 'spawn_agent')
        .map(({ actionArgs }) => actionArgs),
  };
}

/**
 * The lead agent's scripted answer to a map: the cart as the one risky area, for which an agent is
 * then sent out.
 */
const SCOPE = callTool('present_checkpoint', {
  type: 'scope',
  title: 'Scope',
  data: { areas: [{ ...CART, risk: 'high' }] },
});
const mapped = () => [reportOf({ discoveredAreas: [CART] })];

test('the first look around leaves its address in the chat and tests what is risky, once', async () => {
  const chat = newChat('', { config: { initialUrl: 'shop.test' }, explorer: mapped });
  chat.script(SCOPE);
  // Not awaited, so that the second start meets the first one still at work. The empty promise
  // after it lets the first get going.
  const look = chat.runtime.startBootstrap(chat.store.session);
  await Promise.resolve();
  await chat.runtime.startBootstrap(chat.store.session);
  await look;
  // The second start resolves with an error event and changes nothing: the list below has one
  // discovery and one test, not two of each.
  expect(chat.errors).toEqual(['Already running']);
  // The chat was set up with "shop.test"; the message shows the address completed with its scheme.
  expect(chat.store.messages[0]).toMatchObject({ role: 'user', text: 'https://shop.test' });
  expect(chat.tasks().map(task => task?.childAgent)).toMatchObject([
    { label: 'Discovery' },
    { label: 'Cart' },
  ]);
  expect(findingsIn(chat)).toHaveLength(1);
  expect(chat.store.session.routingContext).toMatchObject({
    routingMode: 'mapper_then_coordinator',
    bootstrapCompletedAt: expect.any(Number),
  });
});

// In each row either an answer or an error is expected, never both. Only the blank page, where
// there is no address to talk about, ends in an error without a word in the chat.
test.each([
  ['about:blank', undefined, 'No target URL configured for welcome bootstrap'],
  ['ftp://shop.test', "doesn't look like a valid web address", undefined],
  ['file:///shop.html', 'Local file URLs', undefined],
  ['google.com', 'reply "run anyway"', undefined],
])('nobody looks around at %s', async (initialUrl, answer, error) => {
  const chat = newChat('', { config: { initialUrl } });
  await chat.runtime.startBootstrap(chat.store.session);
  expect(chat.said()).toEqual(answer ? [expect.stringContaining(answer)] : []);
  expect(chat.errors).toEqual(error ? [error] : []);
  // The refusal has to come before any browser is opened.
  expect(chat.browserActions).toEqual([]);
});

test('with an account the pages behind the login are mapped, too', async () => {
  const login = { ...CART, name: 'Login', url: 'https://shop.test/login' };
  const orders = { ...CART, name: 'Orders', url: 'https://shop.test/orders' };
  const chat = newChat('QA_TASK_BROAD', {
    explorer(task) {
      // Asked first, so a task that holds both phrases gets the pages behind the login. The cart
      // is reported a second time on purpose, for the count at the end.
      if (task.includes('The browser is signed in')) return [reportOf({ discoveredAreas: [orders, CART] })];
      return task.includes('Click every') ? [reportOf({ discoveredAreas: [CART, login] })] : TESTED;
    },
  });
  chat.store.credentials.set('Anna', { secret: 'x', login: 'anna@shop.test' });
  chat.script(SCOPE);
  await chat.runtime.sendMessage(chat.store.session, 'Test the shop');
  // The order matters: the app is mapped, an agent signs in, and the second look is told which
  // pages are known, so that it can look for others.
  expect(chat.tasks().map(task => [task?.childAgent, task?.prompt])).toMatchObject([
    [{ label: 'Discovery' }, expect.any(String)],
    [{ label: 'Signing in' }, expect.stringContaining("stored credential 'Anna'")],
    [{ label: 'Behind the login' }, expect.stringContaining('- Cart https://shop.test/cart')],
    [{ label: 'Cart' }, expect.any(String)],
  ]);
  // Nobody is shown the plan of who only signs in, so none is asked for.
  const lackPlan = chat.requests
    .map(({ prompt }) => JSON.stringify(prompt))
    .filter(text => text.includes('missing_test_plan'));
  // Without this the next check would pass on an empty list and prove nothing.
  expect(lackPlan.length).toBeGreaterThan(0);
  expect(lackPlan.filter(text => text.includes('Log in using'))).toEqual([]);
  const [lead] = chat.requests.filter(({ tools }) =>
    tools?.some(({ name }) => name === 'present_checkpoint'),
  );
  const told = JSON.stringify(lead?.prompt);
  // The cart came from both looks and the orders from one. A list that kept the double would match
  // three times; merged, it gives two. The backslashes are there because the names stand in JSON
  // that was turned into JSON again.
  expect(told.match(/\\"name\\":\\"(?:Cart|Orders)\\"/g)).toHaveLength(2);
});

const NO_LOGIN = 'I found no login in the app, so nobody has signed in as Anna.';
const typed = callTool('type_project_credential_at', { label: 'Password', credentialName: 'Anna' });

// Each row holds the controls on the page, the calls before the report, and the verdict. Signing
// in is reported as blocked in all three. It is harmless only in the first, where there is no
// login control and the account was never typed. A "Log in" button or a typed password lowers the
// verdict to 'conditional_ship'.
test.each<[string, string[], Answer[], string]>([
  ['has no login', ['Pay'], [], 'ship'],
  ['shows one', ['Pay', 'Log in'], [], 'conditional_ship'],
  ['refuses the account', ['Pay'], [typed], 'conditional_ship'],
])('an account of an app that %s', async (_how, interactive, done, headline) => {
  const page = { ...CART, interactive };
  const chat = newChat('QA_TASK_BROAD', {
    explorer(task) {
      if (task.includes('Log in using'))
        return [...done, reportOf({ status: 'blocked', summary: 'I could not sign in.' })];
      return task.includes('Click every') ? [reportOf({ discoveredAreas: [page] })] : TESTED;
    },
  });
  chat.store.credentials.set('Anna', { secret: 'x', login: 'anna@shop.test' });
  chat.script(SCOPE);
  await chat.runtime.sendMessage(chat.store.session, 'Test the shop');
  expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual([headline]);
  // The sentence has to appear with 'ship' and must be absent otherwise, since a login was seen or
  // tried there.
  expect(chat.said().includes(NO_LOGIN)).toBe(headline === 'ship');
});

test('when the discovery fails the user reads why, and no scope is made up', async () => {
  const chat = newChat('QA_TASK_BROAD', {
    explorer() {
      throw new Error('The key is not valid');
    },
  });
  await chat.runtime.sendMessage(chat.store.session, 'Test the shop');
  // Compares the whole list, so any further message, such as a scope, would fail the test.
  expect(chat.said()).toEqual([
    `I couldn't look around at https://shop.test/: The key is not valid\n\nReply "continue" to retry.`,
  ]);
});

test('whoever stops the discovery reads how far it came', async () => {
  const chat = newChat('QA_TASK_BROAD', {
    explorer: mapped,
    // Stops the turn just as the first agent is at work. With `void` the callback returns no
    // promise, so the agent does not wait for the stop.
    atMoment: name => name === 'explorer' && void chat.runtime.stop('user_stopped'),
  });
  await chat.runtime.sendMessage(chat.store.session, 'Test the shop');
  expect(chat.said()).toEqual([
    expect.stringMatching(/^Discovery stopped while mapping https:\/\/shop.test\/\n/),
  ]);
});

test('an app that is known is not mapped again, unless the user insists', async () => {
  const chat = newChat('QA_TASK_BROAD', { explorer: mapped });
  chat.store.appMap = {
    surfaces: [{ id: 's1', name: 'Cart', kind: 'page', auth_required: false }],
    entities: [],
    flows: [],
  };
  const findings = { summary: 'The total is wrong.', scenarios: [], issues: [], areas: ['Cart'] };
  // Belongs to another chat, so the test shows that results are carried over between chats of a
  // project.
  chat.store.journal.push({ sessionId: 'another chat', goal: 'Test the cart', findings } as never);
  chat.script(say("I've tested this app before — what would you like?"));
  await chat.runtime.sendMessage(chat.store.session, 'Test the shop');
  // Having a map and an earlier result is enough here: no agent goes out, and the lead agent's
  // prompt holds the earlier finding.
  expect(chat.tasks()).toEqual([]);
  expect(JSON.stringify(chat.requests.at(-1)?.prompt)).toContain('The total is wrong.');

  chat.script(SCOPE);
  // The map is still stored, so the marker in the message is what sends agents out this time.
  await chat.runtime.sendMessage(chat.store.session, 'Test the shop !DISCOVERY!');
  expect(chat.tasks()).not.toEqual([]);
});

test("a focused task goes to one agent in the user's words, with what a small model makes of it", async () => {
  let underWay = 0;
  let most = 0;
  const chat = newChat('QA_TASK_SPECIFIC', {
    async atMoment(name) {
      if (name !== 'question') return;
      // Counts the questions open at the same moment. Each stays open for 5 ms, so those asked
      // together overlap; asked one after another, `most` would stay at 1.
      most = Math.max(most, ++underWay);
      await new Promise(resolve => setTimeout(resolve, 5));
      underWay -= 1;
    },
  });
  const task = 'Test the login with a wrong password';
  await chat.runtime.sendMessage(chat.store.session, task);
  // The prompt is the user's sentence unchanged. Only the label and the login mode come from the
  // small model.
  expect(chat.tasks()).toMatchObject([
    { childAgent: { label: 'Login Flow' }, prompt: task, authMode: 'under_test' },
  ]);
  expect(findingsIn(chat)).toMatchObject([
    { title: 'Login Flow', data: { verdict: { recommendation: 'ship' } } },
  ]);
  // What it wants, its name and how to approach it: the user waits once.
  expect(most).toBe(3);
  // Providers take fewer at a time, and everything waits for this one.
  expect(JSON.stringify(chat.requests[0]?.prompt)).toContain('exactly one token');
  // "Save that as a plan" needs more than the card's title.
  const told = JSON.stringify(chat.store.session.conversationTrace?.slice(1));
  // JSON writes line breaks as \n, so the whole trace is one line and `.*` can reach across it.
  // The three parts must come in this order.
  expect(told).toMatch(/CHILD_RESULT child-1 completed.*The cart works.*The user sees these findings/);
});
