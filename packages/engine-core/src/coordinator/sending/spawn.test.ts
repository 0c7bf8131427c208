// What becomes of the model's own call for an agent.
import { afterEach, expect, test, vi } from 'vitest';
import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import type { PlanItem } from '../../contracts/checkpoints.ts';
import { fakeBrowser } from '../../runtime/runtime.fixture.ts';
import { callTool, newCoordinator, StoredWorld } from '../coordinator.fixture.ts';
import { buildChildPrompt } from './child/childPrompt.ts';
import { spawn } from './spawn.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

const cart = { type: 'explorer', label: 'Cart', prompt: 'Test the cart' } as const;

/**
 * Turns that newTurn has opened. They are ended after the test even if an expectation in it
 * failed.
 */
const ends: (() => Promise<void>)[] = [];
afterEach(async () => {
  // Taking them all out first leaves the list empty for the next test, so no turn is ended twice.
  for (const end of ends.splice(0)) await end();
});

/**
 * Opens a turn without running the lead's loop. Tests then answer single calls by answerTo, so the
 * requests they look at are those of the children.
 */
async function newTurn(options?: Parameters<typeof newCoordinator>[0]) {
  const chat = newCoordinator(options);
  ends.push(await chat.beginTurn());
  return chat;
}

test('an Explorer works under the chat, and everything that it says is stored there once', async () => {
  const chat = await newTurn();
  const heard: (string | undefined)[] = [];
  // Listens before the agent is sent out, as the steps are announced while it works.
  chat.runtime.on('message:added', ({ sessionId, childAgent, message }) => {
    if (sessionId === 'chat' && childAgent?.label === 'Cart') heard.push(message.actionName);
  });
  expect(await chat.answerTo('spawn_agent', cart)).toMatchObject({
    status: 'completed',
    summary: 'The cart works.',
  });
  const steps = ['log_observation', 'navigate', 'click_at', 'assistant_v2_report'];
  expect(heard).toEqual(steps);
  // The agent's steps stand between the call and its end, in the order in which they were made,
  // and none of them is stored twice.
  expect(chat.store.messages.map(({ actionName }) => actionName)).toEqual([
    'spawn_agent',
    ...steps,
    'child_completed',
  ]);
  expect(chat.store.messages.every(({ sessionId }) => sessionId === 'chat')).toBe(true);
  // The agent has a browser session of its own but no stored chat session.
  expect([...chat.store.sessions.keys()]).toEqual(['chat']);
});

// The catalog has to arrive in two places: the roles in the child's prompt, and the tool for
// choosing one among its tools.
test('an Explorer knows the account roles that an engine was given for the chat', async () => {
  const credentialRoleCatalog = { roles: ['Admin', 'Support'], seeded: ['Admin'], busy: ['Support'] };
  const chat = await newTurn({ config: { credentialRoleCatalog } });
  await chat.answerTo('spawn_agent', cart);
  const [request] = chat.requests;
  expect(JSON.stringify(request?.prompt)).toContain('ACCOUNT ROLES');
  expect(request?.tools?.map(({ name }) => name)).toContain('select_credential_role');
});

// The refusals build on each other: which calls were refused or carried out before decides what
// the next one gets, so their order matters.
test('calls that bring nothing are answered so that the model can do better', async () => {
  const store = new StoredWorld();
  store.appMap = {
    surfaces: [
      {
        id: 's1',
        name: 'Terms',
        url: 'https://shop.test/terms',
        kind: 'page',
        auth_required: false,
        entities: [],
      },
    ],
    entities: [],
    flows: [],
  };
  const chat = await newTurn({ store });
  const { turn } = chat.runtime;
  const refusal = async (args: object) => {
    // An answer without an error means that the agent was sent out, which reads as "none" below.
    const { error = 'none' } = await chat.answerTo('spawn_agent', { ...cart, ...args });
    return error;
  };
  // The explicit undefined overrides the prompt that comes from the shared arguments.
  expect(await refusal({ prompt: undefined })).toContain('prompt: is missing');
  expect(await refusal({ is_discovery: true })).toContain('AppMap already has 1 surfaces');
  // The marker in the goal lets a discovery through although the map already has a surface.
  turn.goal = 'Look at it all again !DISCOVERY!';
  expect(await refusal({ is_discovery: true })).toBe('none');

  // Now pages are known, and one that nobody saw is asked for.
  const madeUp = { scope: ['/cart-page'], prompt: 'Test the cart page' };
  // A page that nobody has seen is questioned once. The same call made again counts as meant and
  // is carried out, and only because it was carried out is the third one refused as a repetition.
  expect(await refusal(madeUp)).toContain('never observed during this session — /cart-page');
  expect(await refusal(madeUp)).toBe('none');
  expect(await refusal(madeUp)).toContain('already spawned an Explorer with this exact prompt');
  // An address counts as known if the user's goal names it, as here, or if the app map lists it,
  // as with the terms below.
  turn.goal = 'Test https://shop.test/sale';
  expect(await refusal({ scope: ['https://shop.test/sale'], prompt: 'Test the sale' })).toBe('none');
  expect(await refusal({ scope: ['https://shop.test/terms'], prompt: 'Read the terms' })).toBe('none');
  // An approved plan may lead behind a sign-in, and a reply may want the same again.
  const request = { session: chat.session, args: { ...cart, ...madeUp, scope: ['/never-seen'] } };
  // Calling spawn directly passes by the checks made on the model's own calls: neither the unseen
  // page nor the repeated task is refused.
  expect(await spawn(chat.runtime, request)).toMatchObject({ kind: 'ended' });
  expect(await spawn(chat.runtime, request)).toMatchObject({ kind: 'ended' });
});

test('whoever gets a used browser is told, so that no plan begins with a full cart', async () => {
  const actions: BrowserActionRequest[] = [];
  const chat = await newTurn({
    deps: {
      computerUseService: {
        ...fakeBrowser(actions, async () => {}),
        // Fails until the browser has done something, as for a session that does not exist.
        // hasBrowser turns the rejection into "not open", so the first agent counts as having a
        // new browser.
        async getStorageState() {
          if (actions.length === 0) throw new Error('No such session');
          return { cookies: [], origins: [] };
        },
      },
    },
  });
  const isTold = async (prompt: string) => {
    await chat.answerTo('spawn_agent', { ...cart, prompt });
    return JSON.stringify(chat.requests.at(-1)?.prompt).includes('Other tests have used your browser');
  };
  // The first agent's own actions make the browser a used one, so the notice appears from the
  // second agent on.
  expect(await isTold('Test the cart')).toBe(false);
  expect(await isTold('Test the checkout')).toBe(true);
});

// A repeated prompt is refused only after an agent has really worked on it. One that failed does
// not count, or the model could never try again.
test('an agent that failed may be sent out again with the same task', async () => {
  let tries = 0;
  const chat = await newTurn({
    atMoment: name => {
      // Only the first question fails; the counter goes up for no other moment.
      if (name === 'explorer' && ++tries === 1) throw new Error('The model is overloaded');
    },
  });
  expect(await chat.answerTo('spawn_agent', cart)).toMatchObject({ status: 'failed' });
  expect(await chat.answerTo('spawn_agent', cart)).toMatchObject({ status: 'completed' });
});

// The missing inbox does not refuse the call. The agent is sent out and told about it, so that it
// can test everything before the mail.
test('a sign-up is tested without an inbox as far as the browser goes', async () => {
  const tasks: string[] = [];
  const chat = await newTurn({
    explorer: task => {
      tasks.push(task);
      return [callTool('assistant_v2_report', { status: 'ok', summary: 'Done.' })];
    },
  });
  const requiredCapabilities = { capabilities: ['email_verification'] };
  const signUp = { ...cart, label: 'Sign up', prompt: 'Test the sign-up', requiredCapabilities };
  expect(await chat.answerTo('spawn_agent', signUp)).toMatchObject({ status: 'completed' });
  const told = JSON.stringify(chat.requests.at(-1)?.prompt);
  expect(told).toContain('No inbox can be read in this session');
});

// The typed secret stands in both the prompt and the context, and both have to be cleared of it
// before anything is stored, sent to the model or announced.
test('secrets that the user typed stay out of tasks', async () => {
  const chat = await newTurn();
  chat.runtime.chat.typedSecrets.set('hunter2-hunter2', 'password');
  await chat.answerTo('spawn_agent', {
    ...cart,
    prompt: 'Sign in with hunter2-hunter2',
    context: 'hunter2-hunter2',
  });
  const everything = JSON.stringify([chat.store, chat.session, chat.requests, chat.sinkEvents]);
  expect(everything.includes('hunter2-hunter2')).toBe(false);
});

test("the user's own account is signed in with its own password", async () => {
  const store = new StoredWorld({ userProvidedTestEmail: 'ann@shop.test' });
  store.credentials.set('user name', { secret: 'ann' });
  store.credentials.set('admin password', { secret: 'a', login: 'admin' });
  store.credentials.set('Ann', { secret: 'b', login: 'Ann@shop.test' });
  const chat = await newTurn({ store });
  const orders = {
    ...cart,
    label: 'Orders',
    prompt: 'Test the orders',
    authMode: 'precondition',
    background: true,
  };
  // In the foreground all the same, so that the next children find the account signed in.
  expect(await chat.answerTo('spawn_agent', orders)).toMatchObject({ status: 'completed' });
  // The prompt is searched as JSON, where quotation marks are escaped; hence the backslashes in
  // the expected text.
  const told = JSON.stringify(chat.requests.at(-1)?.prompt);
  expect(told).toContain('credentialName \\"Ann\\"');

  // The same order on a phone needs the phone's tool for typing credentials.
  const config = { ...store.session.config, platform: 'mobile' as const };
  const intent = { authSurfaceKind: 'authenticated_area' };
  const onPhone = { ...orders, intent, session: { ...store.session, config } };
  const prompt = await buildChildPrompt(chat.runtime, onPhone as never, { sessionId: 'phone' });
  expect(prompt).toContain('"mobile_type_credential" with credentialName "Ann"');
  // Tools for the browser end in "_at", and a phone has none of them, so no such name may be
  // offered.
  expect(prompt).not.toMatch(/\w_at"/);
});

// In the first row only the numbered entry belongs to the address, so it is used directly. In the
// second, Ann has the matching login and comes first, while the numbered entry is named as a
// single second try.
test.each([
  ['has registered', { password: {}, 'ann@shop.test (2)': {} }, /credentialName \\"ann@shop\.test \(2\)/],
  [
    'may have changed',
    { Ann: { login: 'ann@shop.test' }, 'ann@shop.test (2)': {} },
    /credentialName \\"Ann\\".*If the password is refused, try \\"ann@shop\.test \(2\)\\" once/,
  ],
])('an account whose password a test %s is signed in with it', async (_, accounts, order) => {
  const store = new StoredWorld({ userProvidedTestEmail: 'ann@shop.test' });
  // Each secret is simply the name of its entry; a login is there only where the row gives one.
  for (const [name, account] of Object.entries(accounts))
    store.credentials.set(name, { secret: name, ...account });
  const chat = await newTurn({ store });
  await chat.answerTo('spawn_agent', { ...cart, authMode: 'precondition' });
  const told = JSON.stringify(chat.requests.at(-1)?.prompt);
  expect(told).toMatch(order);
  // The number belongs to the name of the entry. As part of the address to sign in with it would
  // be wrong.
  expect(told).not.toContain('sign in as \\"ann@shop.test (2)');
});

// The first agent finds itself signed in and reports that it is blocked. The browser is then reset
// and a second one sent out with a task that says "logged-out", all within the one call of the
// model.
test('a login page that opened signed in is tested again signed out, and that result counts', async () => {
  let isSignedIn = true;
  const chat = await newTurn({
    deps: {
      computerUseService: {
        // Actions without an address get the login page, so the snapshot depends on nothing but
        // whether somebody is signed in.
        async invoke({ args }) {
          const { url = 'https://shop.test/login' } = args as { url?: string };
          return {
            screenshot: 'UE5H',
            url,
            aiSnapshot: isSignedIn ? '- button "Log out"' : '- textbox "Name"',
          };
        },
        async cleanupSession(id) {
          // Only cleaning up the shared browser signs out; the end of another session changes
          // nothing.
          if (id === 'chat:child-browser') isSignedIn = false;
        },
      },
    },
    // The wording of the task decides which of the two agents this is.
    explorer: task => [
      callTool('navigate', { url: 'https://shop.test/login', intent: 'Open the login page' }),
      callTool('click_at', { label: 'Log in', intent: 'Try the login' }),
      task.includes('logged-out')
        ? callTool('assistant_v2_report', { status: 'ok', summary: 'The login works.' })
        : callTool('exploration_blocked', {
            attempted: 'Sign in',
            obstacle: 'Signed in',
            question: 'And now?',
          }),
    ],
  });
  const login = { type: 'explorer', label: 'Entrance', prompt: 'Test /login', scope: ['/login'] };
  expect(await chat.answerTo('spawn_agent', login)).toMatchObject({
    status: 'completed',
    summary: 'The login works.',
  });
  // Both attempts stay in the turn, although the model's call was answered with the second alone.
  expect([...chat.runtime.turn.childStates.values()]).toMatchObject([
    { label: 'Entrance', status: 'blocked' },
    { label: 'Entrance', status: 'completed' },
  ]);
});

// The query in the address selects the variant. Going straight to /cart would lose it, so the
// browser opens the configured address and the prompt tells the agent how it got in.
test('an address that opens a variant of the app comes before the one of the task', async () => {
  const initialUrl = 'https://shop.test/?preview=7';
  const actions: BrowserActionRequest[] = [];
  const computerUseService = fakeBrowser(actions, async () => {});
  const chat = await newTurn({ config: { initialUrl }, deps: { computerUseService } });
  await chat.answerTo('spawn_agent', { ...cart, scope: ['/cart'] });
  expect(actions[0]?.config.initialUrl).toBe(initialUrl);
  expect(JSON.stringify(chat.requests.at(-1)?.prompt)).toContain(`enters the app by ${initialUrl}`);
});

test('what the user has forbidden at the beginning of a long chat holds for every agent', async () => {
  const limit = 'Never place an order';
  const store = new StoredWorld();
  // Ids and times follow the length of the list: the limit becomes m0 at time 1, and the answers
  // after it run from m1 to m150.
  const add = (role: 'user' | 'model', text: string) =>
    store.messages.push({
      ...{ id: `m${store.messages.length}`, sessionId: 'chat', role, text },
      timestamp: store.messages.length + 1,
    });
  add('user', limit);
  for (let turn = 0; turn < 150; turn += 1) add('model', 'Done.');
  // Not newTurn, because each agent gets a turn of its own here, and the limit has to hold in the
  // second as well.
  const chat = newCoordinator({ store });
  for (const prompt of ['Test the cart', 'Test the search']) {
    const end = await chat.beginTurn();
    await chat.answerTo('spawn_agent', { ...cart, prompt });
    await end();
    expect(JSON.stringify(chat.requests.at(-1)?.prompt)).toContain(limit);
  }
});

// The model alone cannot choose a foreign site. Its call is refused until a message of the user
// names the host.
test('an agent is sent to a foreign site only when the user has named it', async () => {
  const chat = await newTurn();
  const elsewhere = { ...cart, scope: ['https://evil.test/login'] };
  const { error } = await chat.answerTo('spawn_agent', elsewhere);
  expect(error).toContain('the user has not named it');
  // A plan of a scope goes there by the app, if at all.
  await spawn(chat.runtime, { session: chat.session, args: elsewhere });
  // A set, since only the addresses matter and not how many actions there were. The foreign one
  // must not be among them.
  expect(new Set(chat.browserActions.map(({ config }) => config.initialUrl))).toEqual(
    new Set(['https://shop.test/']),
  );
  // The bare host within a sentence is enough; the user need not type a whole address.
  chat.store.messages.push({
    id: 'm',
    sessionId: 'chat',
    role: 'user',
    timestamp: 1,
    text: 'Try evil.test, too',
  });
  // Has a prompt of its own, because the earlier one has been carried out by now and a repetition
  // may be refused.
  expect(await chat.answerTo('spawn_agent', { ...elsewhere, prompt: 'Test it' })).toMatchObject({
    status: 'completed',
  });
});

// The last column is the exact number of calls carried out. Without approved areas 20 of the 300
// go through and 280 fail; three approved areas bring it down to 6.
test.each([
  ['without a scope', 0, 20],
  ['with a scope of three areas', 3, 6],
])('of 300 calls for an agent, few are carried out: %s', async (_, areas, most) => {
  const chat = await newTurn({
    explorer: () => [callTool('assistant_v2_report', { status: 'ok', summary: 'Done.' })],
  });
  const { turn, chat: known } = chat.runtime;
  const approved = Array.from({ length: areas }, (_, area) => ({ plan: { area: `${area}` } as PlanItem }));
  // Approved since the beginning of this very turn, so the areas count as its scope.
  known.unfinished = { children: [], approved, approvedSince: turn.startedAt };
  const answers: unknown[] = [];
  // Each prompt is different, so no call fails merely for repeating another.
  for (let call = 1; call <= 300; call++)
    answers.push((await chat.answerTo('spawn_agent', { ...cart, prompt: `Test ${call}` })).status);
  expect(answers.filter(status => status !== 'failed')).toHaveLength(most);
});
