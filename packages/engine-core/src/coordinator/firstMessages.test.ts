// First messages as people write them, in whole turns: which app is tested, and what each agent hears of the user's words.
import { beforeEach, expect, test, vi } from 'vitest';
import { dayOf } from '../reading/currentDate.ts';
import { newAttachment, storageOf } from '../runtime/attachments.fixture.ts';
import {
  callTool,
  lacking,
  newCoordinator,
  placePlan,
  reportIssue,
  StoredWorld,
  say,
  TESTED,
} from './coordinator.fixture.ts';
import { findingsIn } from './findings/card.fixture.ts';
import { OFFERED_TESTS } from './hearing/offeredTests.ts';
import { NEEDS_CREDENTIALS } from './scoping/leftOut.ts';

// The spies are set anew before each test and return undefined, so what the coordinator logs,
// warns or reports as an error does not fill the test output. The `as const` keeps the three names
// as literal types, which `vi.spyOn` needs to accept them as methods of `console`.
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const SHOP = 'https://www.kite-shop.com/';
/**
 * The address of a project that has no app of its own. In the table at the end of the file it
 * turns "only the cart" from a test of the shop into a question to the user.
 */
const NOWHERE = 'about:blank';
/**
 * Besides being what the small model answers, this string is read by `newChat`, which looks for
 * `BROAD` in it to decide what the lead agent does. Whoever renames the label has to change that
 * check as well.
 */
const ALL = 'QA_TASK_BROAD';
const ONE = 'QA_TASK_SPECIFIC';

test('where nobody knows the place, no agent goes to the old one, and the answer holds from then on', async () => {
  // The small model has forgotten to say where.
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    // The prompts that ask for a label are known by the words "exactly one token". The second of
    // them also holds the question "Which one" that was put to the user in between, and by this
    // the two turns are told apart: the first answer has no place in it, the second one picks
    // TEST_AT_1.
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.includes('Which one') ? 'QA_TASK_CONTINUATION TEST_AT_1' : ONE)
        : undefined,
  });
  const cart = { type: 'explorer', label: 'Cart', prompt: 'Test the cart' };
  // What is scripted are the lead agent's steps in their order: it first tries to send an agent
  // although the place is open, and asks only then. The attempt has to come first, as the test
  // would otherwise show nothing about an agent being held back.
  chat.script(callTool('spawn_agent', cart), callTool('ask_user', { question: 'Which one shall I test?' }));
  await chat.runtime.sendMessage(chat.session, 'Test the cart on localhost:3000 or so');
  expect(chat.browserActions).toEqual([]);
  expect(chat.store.messages.at(-1)).toMatchObject({ actionName: 'ask_user' });

  chat.script(callTool('spawn_agent', cart), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'staging.kite-shop.com');
  expect(chat.browserActions[0]?.config.initialUrl).toBe('https://staging.kite-shop.com');
  // The browser's config belongs to one agent, the session in the store to the whole chat. That
  // the second has changed too is what lets later turns go on at the new place.
  expect(chat.store.session.config.initialUrl).toBe('https://staging.kite-shop.com');
});

// Four messages are sent, and the chat is restarted after each of the first three. The question of
// where to test has therefore to be kept in the store: if it lived in memory alone, "You know it"
// would meet a chat that knows only the shop's address, and the agent would go there.
test('a reply that does not say where sends nobody to the old place, also after a restart', async () => {
  // The message of the user stands at the end of the prompt, which is why `endsWith` can tell the
  // turns apart. Only "Then test it here" ends with "here" and gets TEST_AT_0, the address where
  // the chat is already.
  const question = (prompt: string) =>
    prompt.includes('exactly one token')
      ? say(prompt.endsWith('here') ? `${ONE} TEST_AT_0` : `${ONE} ASK_WHERE`)
      : undefined;
  let chat = newCoordinator({ config: { initialUrl: SHOP }, question });
  const cart = callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test the cart' });
  const ask = callTool('ask_user', { question: 'At which address?' });
  const places: number[] = [];
  for (const text of ['Test the cart on our staging', 'The usual one', 'You know it', 'Then test it here']) {
    // Each turn has both steps ready. While the place is open the agent is refused and the
    // question follows.
    chat.script(cart, ask);
    await chat.runtime.sendMessage(chat.session, text);
    places.push(chat.browserActions.length);
    // There is no restart after the fourth message, because the expectations below read the
    // browser actions of the very chat that made them.
    if (places.length < 4) chat = chat.restart();
  }
  // The last count is left open, since it depends on how many steps an agent takes. That there is
  // at least one action follows from the next line, which reads the first of them.
  expect(places).toEqual([0, 0, 0, expect.any(Number)]);
  expect(chat.browserActions[0]?.config.initialUrl).toBe(SHOP);
});

test.each([
  `${ALL} ASK_WHERE`,
  // The small model has forgotten to say where, and is asked for that alone.
  ALL,
])('who means our staging has nothing tested at the only address that is known: %s', async label => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      // This check stands before the other one, so that the follow-up prompt gets its place
      // whatever else its text contains. In the first row it may not be needed, as the label there
      // already says ASK_WHERE.
      if (prompt.includes('Say where')) return say('ASK_WHERE');
      return prompt.includes('exactly one token') ? say(label) : undefined;
    },
  });
  // Here the lead agent even writes the live address into both prompt and scope. That must not
  // count as an answer to where the staging is, so the agent is held back all the same.
  const map = {
    type: 'explorer',
    label: 'Discovery',
    prompt: `Map ${SHOP}`,
    scope: [SHOP],
    is_discovery: true,
  };
  chat.script(callTool('spawn_agent', map), callTool('ask_user', { question: 'Where is your staging?' }));
  await chat.runtime.sendMessage(chat.session, 'Test everything on our staging');
  expect(chat.browserActions).toEqual([]);
  expect(chat.store.messages.at(-1)).toMatchObject({ actionName: 'ask_user' });
});

test('a place that only a plan is named after leaves open nothing', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // The message about the plan gets ASK_WHERE together with a label for records. Since nothing
      // is to be tested in that turn, the open place must not be carried over, or the plain
      // request for the cart would be met with a question instead of a test at the shop.
      return say(prompt.endsWith('plan') ? 'QA_RECORDS CHANGE ASK_WHERE' : ONE);
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Rename the staging plan');
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test the cart' }));
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  expect(chat.browserActions[0]?.config.initialUrl).toBe(SHOP);
});

test('where the user wants no test nobody is sent, until they want one there after all', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      // Of the three turns, the first forbids the place with the number 0, the second says nothing
      // of places, and the third picks number 1. The numbers are counted from where the chat is:
      // once it has moved to the test server, that is 0 and the live shop has become 1.
      if (!prompt.includes('exactly one token')) return undefined;
      // The small model has forgotten to say where instead.
      if (prompt.endsWith('www.kite-shop.com!')) return say(`${ONE} NOT_AT_0`);
      return say(prompt.endsWith('live') ? 'QA_TASK_CONTINUATION TEST_AT_1' : 'QA_TASK_CONTINUATION');
    },
  });
  // The list of actions is emptied before each message, so the first entry belongs to this turn,
  // and undefined means that nobody was sent. The scope names the live shop each time, so that it
  // is the user's words and not the agent's order that make the difference.
  const send = async (text: string) => {
    chat.browserActions.length = 0;
    const scope = [`${SHOP}orders`];
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: 'Test it', scope }));
    await chat.runtime.sendMessage(chat.session, text);
    return chat.browserActions[0]?.config.initialUrl;
  };
  expect(await send('Geht die Rechnung auf test.kite-shop.com? NICHT auf www.kite-shop.com!')).toBe(
    'https://test.kite-shop.com',
  );
  // The user's ban still holds one message later, though this message repeats neither the ban nor
  // an address: the scope on the live shop is refused.
  expect(await send('Und die Bestellungen')).toBeUndefined();
  // With the user's own wish the same scope is allowed, and now the agent opens the very page that
  // the scope names and not just the front of the shop.
  expect(await send('Jetzt live')).toBe(`${SHOP}orders`);
});

// Each row has the next message and the address that is opened after it, where undefined stands
// for no test at all. A ban in a remark thus outlasts the remark, and is lifted only in the row
// where the user says "here".
test.each([
  ['Search', undefined],
  ['Search, here', SHOP],
  // What a card offers, no model has to understand.
  [OFFERED_TESTS.phoneView, undefined],
])('after a mere remark that nothing is tested on the live site, "%s" is tested at %s', async (...turn) => {
  const [next, place] = turn;
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // The label is that of mere talk, and still it carries NOT_AT_0. The ban has to be kept even
      // though the message starts no test.
      if (prompt.endsWith('the live site')) return say('CONVERSATION NOT_AT_0');
      return say(prompt.endsWith('here') ? 'QA_TASK_CONTINUATION TEST_AT_0' : 'QA_TASK_CONTINUATION');
    },
  });
  await chat.runtime.sendMessage(chat.session, 'By the way, we never test on the live site');
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it' }));
  await chat.runtime.sendMessage(chat.session, next);
  expect(chat.browserActions[0]?.config.initialUrl).toBe(place);
});

test('a new chat begins where the user has noted that tests run, and goes on where it is wanted', async () => {
  const staging = 'https://staging.kite-shop.com';
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // This takes the token of the first listed place that is said to come from a note. If no
      // such line is there, `exec` gives null, the empty array steps in, and the token is an empty
      // string, so that the answer names no place.
      const [, token = ''] = /(TEST_AT_\d): \S+ \(.*in a note/.exec(prompt) ?? [];
      return say(`${ONE} ${prompt.endsWith('live') ? 'TEST_AT_1' : token}`);
    },
  });
  const note = { id: 'm', projectId: 'p1', source: 'user', createdAt: 1, updatedAt: 1 } as const;
  const noted = (text: string, source: 'user' | 'agent') =>
    chat.store.memory.push({ ...note, text, source } as never);
  // The agent's note is stored first. If notes of agents were offered as places too, the pattern
  // above could pick this address, and the expected staging would not be opened.
  noted('The search is served by https://search.example', 'agent');
  noted(`Always test on ${staging}, never live`, 'user');
  const places: unknown[] = [];
  const send = async (text: string) => {
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: 'Test it' }));
    await chat.runtime.sendMessage(chat.session, text);
    places.push(chat.browserActions.at(-1)?.config.initialUrl);
  };
  await send('Does the login work?');
  // Messages are cut off from the given time on, so with 0 the whole chat is taken back. The next
  // message is then a first message again, and must find its way to the noted place anew.
  await chat.runtime.truncateBeforeResubmit(chat.session, 0);
  for (const text of ['Does the cart work?', 'Now live', 'And the search']) await send(text);
  // The first two are beginnings of a chat and follow the note. "Now live" moves the chat to the
  // shop, and "And the search" stays there: a note says where a chat begins, but does not pull it
  // back from where the user has sent it.
  expect(places).toEqual([staging, staging, SHOP, SHOP]);
});

test('whoever says that nothing is tested there ends the work of the agents who are there', async () => {
  let said: Promise<void> | undefined;
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.endsWith('live site!') ? 'CONVERSATION NOT_AT_0' : ONE);
    },
    // The remark is sent from within an agent's work, and `??=` makes sure that it is sent once,
    // however often this is called. Its promise is not awaited here but only after the first
    // message. The 20 milliseconds give the remark time to be handled before the agent goes on
    // with its next step.
    async atMoment(name) {
      if (name === 'explorer') said ??= chat.runtime.sendMessage(chat.session, 'Never on the live site!');
      if (name === 'explorer') await new Promise(resolve => setTimeout(resolve, 20));
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  await said;
  // The page may have been opened before the remark came, so not every action is ruled out, but no
  // click may follow. Nor may there be a card, as that would judge a test that the user has
  // stopped.
  expect(chat.browserActions.filter(({ action }) => action === 'click_at')).toEqual([]);
  expect(findingsIn(chat)).toEqual([]);
});

test.each([
  ['Test the cart on http//beta.kite-shop.com/cart', 'http://beta.kite-shop.com/cart'],
  ['Test beta dot kite-shop dot com', 'https://beta.kite-shop.com'],
  ['Test the cart, but take 3001', 'https://www.kite-shop.com:3001'],
  // The model writes out what it should have named by its number.
  ['Test the cart on www.kite-shop.com, like on beta.kite-shop.com', SHOP],
  // It has made it up.
  ['Test our beta', undefined],
])('an address that only a model recognises is the one that is tested: "%s"', async (text, place) => {
  // In the last row no place is expected, but the model still has to name one. It says
  // beta.kite-shop.com, which the user has not written, and such an address must not be opened,
  // however likely it looks.
  const written = place ?? 'https://beta.kite-shop.com';
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    // The token has no number here, but is followed by the address itself. The coordinator thus
    // has to hold the address against the user's message, as there is no list entry to look up.
    question: prompt => (prompt.includes('exactly one token') ? say(`${ONE} TEST_AT ${written}`) : undefined),
  });
  await chat.runtime.sendMessage(chat.session, text);
  expect(chat.browserActions[0]?.config.initialUrl).toBe(place);
});

test('whoever says in between that the app is elsewhere has it tested there', async () => {
  let said: Promise<void> | undefined;
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // Both messages are judged by prompts with the same wording, and only the one that comes in
      // while agents work holds this sentence. That is how the remark gets the label of talk and
      // the request the one of a test.
      const isRemark = prompt.includes('Agents are at work on this');
      // The token is given only if the prompt lists a local address under number 1. The lookahead
      // checks for that without becoming part of the answer, and the two dots stand for the
      // slashes.
      return say(
        `${isRemark ? 'CONVERSATION' : ONE} ${/TEST_AT_1(?=: http:..localhost)/.exec(prompt) ?? ''}`,
      );
    },
    // The agent is held here until the turn is aborted. Without the wait it could finish its test
    // at the shop before the correction has any effect, and the test would pass or fail by chance.
    // The check of `said` keeps the agents of the new turn from sending the correction again.
    async atMoment(name) {
      if (name !== 'explorer' || said) return;
      said = chat.runtime.sendMessage(chat.session, "Sorry, it's on localhost:3001");
      await expect.poll(() => chat.runtime.turn.signal.aborted).toBe(true);
    },
  });
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  await said;
  // The last action counts, not the first, as the agent may already have opened the shop. Though
  // the message was labelled as talk, the place in it moves the work.
  expect(chat.browserActions.at(-1)?.config.initialUrl).toBe('http://localhost:3001');
});

// The same words come as text, as an image and as a PDF. A text can be read as it is, while the
// model has to be asked which addresses it sees in another kind of file.
test.each([
  ['ticket.md', {}],
  ['ticket.png', { category: 'image', mimeType: 'image/png' }],
  ['ticket.pdf', { category: 'binary', mimeType: 'application/pdf' }],
] as const)('an attached %s may say where, and other files change nothing', async (name, kind) => {
  const staging = 'https://staging.kite-shop.com';
  const seen = `Seen on ${staging}/cart: the total is wrong.`;
  const ticket = newAttachment(name, seen, kind);
  const list = newAttachment('customers.csv', 'Ada,ada.example.org\nBob,bob.example.org');
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    deps: { attachmentStorageService: storageOf(ticket, list) },
    question(prompt) {
      // The prompt that asks for the web addresses in a file gets the words of the ticket, as a
      // model that can read the file would give them.
      if (prompt.includes('each web address')) return say(seen);
      if (!prompt.includes('exactly one token')) return undefined;
      // The small model says where only if it has found something.
      return say(`${ONE} ${/(TEST_AT_\d): https:..staging\S+ \(in an attached/.exec(prompt)?.[1] ?? ''}`);
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Import these customers', [list]);
  expect(chat.browserActions[0]?.config.initialUrl).toBe(SHOP);
  // The chat is taken back to its beginning, so that the ticket also comes with a first message
  // and nothing of the customers' list is left to count.
  await chat.runtime.truncateBeforeResubmit(chat.session, 0);
  chat.browserActions.length = 0;
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test what the ticket says', [ticket]);
  // Only the beginning is compared, because the ticket names the page /cart and not just the host.
  expect(chat.browserActions[0]?.config.initialUrl).toContain(staging);
});

// The user answers with a bare number, and the expected place is what stands behind that number in
// the list. The second entry has no address at all and only describes the place in words.
test.each([
  ['1', 'https://staging.kite-shop.com'],
  // The project's own address counts only where the user means it.
  ['2', SHOP],
])('who picks place %s out of a list has named it', async (pick, place) => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // The prompt for the pick "2" ends with "live shop", so the model is shown the entry that
      // was picked and not the digit. For "1" it still says ASK_WHERE, and staging is opened
      // nonetheless.
      return say(`${ONE} ${prompt.endsWith('live shop') ? 'TEST_AT_0' : 'ASK_WHERE'}`);
    },
  });
  chat.script(say('Where shall I test?\n1. https://staging.kite-shop.com\n2. The live shop'));
  await chat.runtime.sendMessage(chat.session, 'Test the cart on our staging');
  const cart = { type: 'explorer', label: 'Cart', prompt: 'Test it', scope: [place] };
  chat.script(callTool('spawn_agent', cart));
  await chat.runtime.sendMessage(chat.session, pick);
  expect(chat.browserActions[0]?.config.initialUrl).toBe(place);
});

test('what a reply to an agent forbids is heard by all who go out after it', async () => {
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_PREVIEW') : undefined),
    // The agent for the cart takes three steps and then asks for a card. Once its task contains
    // the answer "The red one" it is no longer open and tests to the end. The other areas get the
    // full test at once, and the agent that maps the app only reports its page.
    explorer(task) {
      if (task.includes('Click every')) return [MAP];
      const question = { status: 'needs_user', summary: 'I wait.', question: 'Which card shall I use?' };
      const isOpen = task.includes('test the Cart') && !task.includes('The red one');
      return isOpen ? [...TESTED.slice(0, 3), callTool('assistant_v2_report', question)] : TESTED;
    },
  });
  // Three areas are enough that some agents still go out after the question about the cart has
  // been answered. The ban in the answer is meant for them as well.
  const areas = ['Cart', 'Search', 'Orders'].map(name => ({
    ...{ name, url: `https://shop.test/${name}`, risk: 'high', reason: 'Named' },
  }));
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }));
  for (const text of ['Show me first what you would test', 'approved']) {
    await chat.runtime.sendMessage(chat.session, text);
  }
  // What was sent before the reply cannot contain it. The list is emptied so that the check below
  // covers only the requests made from the reply on.
  chat.requests.length = 0;
  await chat.runtime.sendMessage(chat.session, 'The red one, but never really pay');
  // The requests of agents are recognised by their report tool, which sets them apart from those
  // of the small model. The whole prompt is turned into text, so that it does not matter in which
  // message of it the words stand.
  const tasks = chat.requests
    .filter(({ tools }) => tools?.some(({ name }) => name === 'assistant_v2_report'))
    .map(({ prompt }) => JSON.stringify(prompt));
  // This has to be checked first. If no agent had gone out any more, the list below would be empty
  // anyway and would prove nothing.
  expect(tasks.some(task => task.includes('test the Orders area'))).toBe(true);
  expect(tasks.filter(task => !task.includes('never really pay'))).toEqual([]);
});

test('a limit in the reply to one agent is heard by those who are at work', async () => {
  const question = { status: 'needs_user', summary: 'I wait.', question: 'Which card shall I use?' };
  const chat = newCoordinator({
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // Two kinds of prompts ask for one token here. The one that mentions QA orchestration sorts
      // the message, and what is left gets ANSWER, so that the reply counts as the answer to the
      // agent's question.
      return say(prompt.includes('QA orchestration') ? 'QA_RECORDS' : 'ANSWER');
    },
    // The agent for the checkout repeats two of its steps before it ends. It thus has requests
    // left to make when the reply arrives, and in these the new limit can be seen. The one for the
    // cart stops after three steps with its question, and does the whole test once its task has
    // the answer.
    explorer(task) {
      if (task.includes('The red one')) return TESTED;
      const isOpen = task.includes('Test the cart');
      return [
        ...TESTED.slice(0, 3),
        ...(isOpen ? [] : TESTED.slice(1, 3)),
        isOpen ? callTool('assistant_v2_report', question) : TESTED[3]!,
      ];
    },
    // Nothing is done until a question to the user is among the messages. Then the agent that is
    // still at work waits for the turn to pause, the reply is sent once, and the agent goes on
    // only when the reply is among the user's texts. Without the second wait its next request
    // could go out too early to hold the limit.
    async atMoment(name) {
      const asked = chat.store.messages.some(({ actionName }) => actionName === 'ask_user');
      if (name !== 'explorer' || !asked) return;
      await expect.poll(() => reply !== undefined || chat.runtime.turn.isPaused).toBe(true);
      reply ??= chat.runtime.sendMessage(chat.session, 'The red one, but never really pay');
      await expect.poll(() => JSON.stringify(chat.runtime.turn.userTexts)).toContain('never really pay');
    },
  });
  // The callback above uses this variable, though it is declared only here. That works because the
  // callback is first run while a message is sent, when this line has long been passed. Sending a
  // message before it would throw.
  let reply: Promise<void> | undefined;
  const send = (label: string) =>
    callTool('spawn_agent', { type: 'explorer', label, prompt: `Test the ${label}`, background: true });
  // Both calls are put into one step, so the two agents are started together, and with
  // `background` the lead agent does not wait for the first before the second begins. One after
  // the other, nobody would be at work while the cart's question is open.
  chat.script([...send('cart'), ...send('checkout')], say('Both are at work.'));
  await chat.runtime.sendMessage(chat.session, 'Test cart and checkout');
  await reply;
  const heard = chat.requests
    .map(({ prompt }) => JSON.stringify(prompt))
    .filter(text => text.includes('User request:') && text.includes('Test the checkout'));
  // The same agent is looked at twice: its first request was made before the reply and cannot know
  // the limit, its last one must. The first expectation shows that the words really arrived during
  // the work.
  expect(heard[0]).not.toContain('never really pay');
  expect(heard.at(-1)).toContain('never really pay');
});

// Each message has a sign-in for a server, and two of them also link to a ticket on another host.
// The ticket's host must not be taken for the app. In the third row the user gives no address, and
// the server is known only from the lead agent's scope.
test.each([
  ['Basic auth is preview / letmein-7, see https://jira.kite-shop.com/T-12', 'TEST_AT_0', 'www'],
  ['Test the cart on https://stage.kite-shop.com. Basic auth: preview / letmein-7', 'TEST_AT_1', 'stage'],
  [
    'Test our staging, T-12 on https://jira.kite-shop.com. Basic auth: preview / letmein-7',
    'ASK_WHERE',
    'stage',
  ],
])('only the server of the app gets the sign-in that it asks for: %s', async (text, place, server) => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt => (prompt.includes('exactly one token') ? say(`${ONE} ${place}`) : undefined),
  });
  // The scope is the same in all three rows. In the first one the sign-in still belongs to the
  // shop, as the place that was understood from the message decides and not what the lead agent
  // has in mind.
  const scope = ['https://stage.kite-shop.com/cart'];
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it', scope }));
  await chat.runtime.sendMessage(chat.session, text);
  const signIn = { username: 'preview', password: 'letmein-7' };
  // The sign-in is kept together with the origin that it is meant for. This is what stops it from
  // being sent to another server that an agent comes across.
  expect(chat.store.siteSignIn).toEqual({ ...signIn, origin: `https://${server}.kite-shop.com` });
  // A sign-in that the server asks for is no account of the app. If it were stored among those, an
  // agent could type it into the login form.
  expect([...chat.store.credentials]).toEqual([]);
});

test('a button for areas that were found on the live site tests them where the chat has gone on to', async () => {
  const staging = 'https://staging.kite-shop.com';
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    // The model picks number 1 whenever the prompt lists one. If the live address in the button's
    // text were offered as a place to go to, this answer would take the chat back there.
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(`${ONE} ${prompt.includes('TEST_AT_1') ? 'TEST_AT_1 SAME_APP_AS_0' : ''}`)
        : undefined,
  });
  const send = async (text: string, ...scope: string[]) => {
    chat.browserActions.length = 0;
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: 'Test it', scope }));
    await chat.runtime.sendMessage(chat.session, text);
  };
  await send('Test the cart');
  await send(`Now on ${staging}`);
  // The button names the area by the address where it was found, which is the live shop. The chat
  // has moved to staging since, and the lead agent's scope already has the page of the same path
  // there.
  const button = `Test the following areas next:\n- the "Orders" area at ${SHOP}orders`;
  await send(button, `${staging}/orders`);
  expect(chat.browserActions[0]?.config.initialUrl).toBe(`${staging}/orders`);
  // The chat itself has to stay on staging too. Opening the right page once would not be enough,
  // as the next message would begin at the shop again.
  expect(chat.session.config.initialUrl).toMatch(staging);
});

// Three messages are sent: the first gives a local address a name, the second moves to another
// port, and the third uses the name alone. The chat therefore has to keep the words along with the
// address.
test('a place can be called as the user has called it once', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // The third message is answered by looking for the list entry that also holds the words with
      // which the user described the place. The other two simply take number 1, the address that
      // they name.
      const named = prompt.endsWith("Peter's")
        ? /(TEST_AT_\d): .*that is Peter's branch/.exec(prompt)?.[1]
        : 'TEST_AT_1';
      return say(`${ONE} ${named}`);
    },
  });
  const texts = [
    "Test the cart on localhost:4000, that is Peter's branch",
    'And on localhost:3000',
    "Again on Peter's",
  ];
  for (const text of texts) {
    chat.browserActions.length = 0;
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: 'Test it' }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
  }
  // Port 4000 is expected and not 3000, where the chat was last. Each turn empties the actions, so
  // this is the first one of the third message.
  expect(chat.browserActions[0]?.config.initialUrl).toBe('http://localhost:4000');
});

// The small model wants the user asked, yet the lead agent has an address of its own for the
// staging. It is not the one that the user's words rule out, so it is accepted, unlike a scope
// that only repeats the project's address.
test('where the lead agent knows the place by itself, the chat stays there', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt => (prompt.includes('exactly one token') ? say(`${ONE} ASK_WHERE`) : undefined),
  });
  const scope = ['https://staging.kite-shop.com/cart'];
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it', scope }),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, 'Test the cart on our staging');
  expect(chat.browserActions[0]?.config.initialUrl).toBe(scope[0]);
  // The agent opens the page /cart, but the chat keeps the address of the app without the path.
  // Later tasks would otherwise begin in the cart, whatever they are about.
  expect(chat.store.session.config.initialUrl).toBe('https://staging.kite-shop.com');
});

test('a certificate is accepted where the user says so, and the chat stays at its address', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    // Number 1 is the page in the message, which lies on the project's own host. The same answer
    // also carries the consent to the certificate.
    question: prompt =>
      prompt.includes('exactly one token') ? say(`${ONE} TEST_AT_1 ACCEPT_CERTIFICATE`) : undefined,
  });
  await chat.runtime.sendMessage(chat.session, `Test ${SHOP}cart, its certificate is self-signed`);
  expect(chat.browserActions[0]?.config.acceptedCertificateOf).toBe('www.kite-shop.com');
  // The chat remembers the consent, so later agents need not ask for it. Its address stays that of
  // the shop, although the message named the page /cart.
  expect(chat.store.session.config).toMatchObject({
    initialUrl: SHOP,
    acceptedCertificateOf: 'www.kite-shop.com',
  });
});

// The order of the two places differs from row to row, and in half of them the model names none.
// The outcome is the same each time, because the lead agent's scopes say which agent belongs
// where.
test.each([
  ['https://staging.kite-shop.com', 'TEST_AT_0 TEST_AT_1'],
  ['https://kite.test', 'TEST_AT_1 TEST_AT_0'],
  ['https://staging.kite-shop.com', 'ASK_WHERE'],
  ['https://kite.test', 'ASK_WHERE'],
])('who wants it tested here and on %s gets both (%s)', async (elsewhere, places) => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt => (prompt.includes('exactly one token') ? say(`${ONE} ${places}`) : undefined),
  });
  const at = (...scope: string[]) =>
    callTool('spawn_agent', { type: 'explorer', label: `${scope}`, prompt: 'Test the cart', scope });
  // Nobody can tell where the first one belongs.
  chat.script(at(), at(elsewhere), at(SHOP), say('Done.'));
  await chat.runtime.sendMessage(chat.session, `Compare the cart here with the one on ${elsewhere}`);
  const opened = chat.browserActions.map(({ config }) => config.initialUrl);
  // The set leaves one entry for each address, in the order in which they were first opened, as
  // each agent makes several actions. If the agent without a scope had gone to the shop, the shop
  // would come first here.
  expect([...new Set(opened)]).toEqual([elsewhere, SHOP]);
});

// Both agents give the same draft, whose first step is a click and not an address. What sets the
// two plans apart has to be added when they are saved.
test('of the same test in two places each plan runs again in its own', async () => {
  const staging = 'https://staging.kite-shop.com';
  const steps = [
    { type: 'action', text: 'Click "Orders"' },
    { type: 'verify', text: 'Look', criteria: [{ check: 'There are 3 orders', strict: true }] },
  ];
  const report = { status: 'ok', summary: 'It works.', draftTestCase: { title: 'Orders', steps } };
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt =>
      prompt.includes('exactly one token') ? say(`${ONE} TEST_AT_0 TEST_AT_1 SAVE_PLAN`) : undefined,
    explorer: () => [...TESTED.slice(0, 3), callTool('assistant_v2_report', report)],
  });
  const at = (place: string) =>
    callTool('spawn_agent', { type: 'explorer', label: place, prompt: 'Test the orders', scope: [place] });
  chat.script(at(SHOP), at(staging), say('Done.'));
  await chat.runtime.sendMessage(chat.session, `Test the orders here and on ${staging}, and save that`);
  const first = [...chat.store.plans.values()].map(plan => plan.steps[0]?.text);
  // The plan of the shop can begin with the click, as a run starts at the project's own address.
  // That of staging gets a step in front which opens staging, or it would later be run against the
  // shop without anyone noticing.
  expect(first).toEqual(['Click "Orders"', `Open ${staging}`]);
});

// The first message takes the chat to staging. In the second one number 0 is thus staging, and
// number 1 is the project's own shop, which the user calls the live site without writing its
// address.
test('"the same here and on the live site" needs no address once the chat has been there', async () => {
  const staging = 'https://staging.kite-shop.com';
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(`${ONE} ${prompt.endsWith('live site?') ? 'TEST_AT_0 TEST_AT_1' : 'TEST_AT_1'}`)
        : undefined,
  });
  const at = (scope: string) =>
    callTool('spawn_agent', { type: 'explorer', label: scope, prompt: 'List the prices', scope: [scope] });
  chat.script(at(staging));
  await chat.runtime.sendMessage(chat.session, `Check the prices on ${staging}`);
  // The actions of the first turn are dropped, as staging would otherwise be in the list even if
  // the second turn opened only the shop.
  chat.browserActions.length = 0;
  chat.script(at(staging), at(SHOP), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Are they the same as on the live site?');
  const opened = chat.browserActions.map(({ config }) => config.initialUrl);
  expect([...new Set(opened)]).toEqual([staging, SHOP]);
  // A comparison in two places is no move. The chat is still on staging afterwards, and the next
  // message goes on there.
  expect(chat.session.config.initialUrl).toBe(staging);
});

test('a scope with areas in two places is tested in both', async () => {
  // In this test the address ends with a slash, because the areas below are built by adding "cart"
  // to each place.
  const staging = 'https://staging.kite-shop.com/';
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.endsWith('first') ? 'QA_TASK_PREVIEW TEST_AT_0 TEST_AT_1' : 'QA_TASK_CONTINUATION');
    },
  });
  const areas = [SHOP, staging].map(place => ({
    ...{
      name: `Cart at ${place.slice(8, 11)}`,
      url: `${place}cart`,
      risk: 'high',
      reason: 'People pay there',
    },
  }));
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }));
  await chat.runtime.sendMessage(chat.session, `Here and on ${staging}, but show me first`);
  // The restart lies between showing the scope and its approval. Both places must therefore come
  // from what was stored, as the approval names neither.
  const next = chat.restart();
  await next.runtime.sendMessage(next.session, 'approved');
  const opened = next.browserActions.map(({ config }) => config.initialUrl);
  expect([...new Set(opened)]).toEqual(areas.map(({ url }) => url));
});

// The messages contain addresses that are forbidden, that are pages of the project's own app, or
// that are meant instead of it. The words alone do not tell which, so the place cannot simply be
// the first address in the text.
test.each([
  ['Test the cart, but never go to https://pay.test', 'TEST_AT_0', SHOP],
  [`Don't open ${SHOP}admin, test the rest`, 'TEST_AT_0', SHOP],
  [`Teste alles unter ${SHOP}app`, 'TEST_AT_1', `${SHOP}app`],
  [
    "Don't test on www.kite-shop.com, use staging.kite-shop.com",
    'TEST_AT_1',
    'https://staging.kite-shop.com',
  ],
])('"%s": a small model that forgets to say where is asked for that alone', async (text, where, place) => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      // The first prompt gets a label without any place, and the second, which asks only where the
      // tests are to run, gets the token of the row. Where the own address is meant, this is
      // TEST_AT_0, even though the message contains another one.
      if (prompt.includes('exactly one token')) return say(ONE);
      return prompt.includes('wants the tests to run') ? say(where) : undefined;
    },
  });
  await chat.runtime.sendMessage(chat.session, text);
  expect(chat.browserActions[0]?.config.initialUrl).toBe(place);
});

test.each([ONE, ALL])(
  '"our staging", taken for %s: whoever reads it next can ask where that is, and the test moves there',
  async label => {
    const staging = 'https://staging.kite-shop.com';
    const ask = callTool('ask_user', { question: 'What is the address of your staging?' });
    // Whoever is told that the known address cannot be the one that is meant finds this sentence
    // in the prompt. It is used both to choose what an agent does and to check that the notice was
    // there.
    const isTold = (text: string) => text.includes(`that ${SHOP} cannot be`);
    const chat = newCoordinator({
      config: { initialUrl: SHOP },
      question(prompt) {
        if (prompt.includes('It stands still')) return say('ELSEWHERE');
        if (!prompt.includes('exactly one token')) return undefined;
        // The small model takes the app's own address for it.
        return say(prompt.endsWith(staging) ? 'QA_TASK_CONTINUATION TEST_AT_1' : label);
      },
      // An agent that has the notice asks the user, and one that lacks it would simply test. The
      // lead agent has the same question scripted, so the test holds whichever of the two is the
      // next to read the message.
      explorer: task => (isTold(task) ? [ask] : TESTED),
    });
    chat.script(ask);
    await chat.runtime.sendMessage(chat.session, 'Test the shop on our staging');
    // The notice has to stand in the last message of the last request, the one to which the
    // question was the answer.
    expect(isTold(JSON.stringify(chat.requests.at(-1)?.prompt.at(-1)))).toBe(true);
    expect(chat.store.messages.at(-1)).toMatchObject({ actionName: 'ask_user' });
    chat.browserActions.length = 0;
    chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test the cart' }));
    await chat.runtime.sendMessage(chat.session, staging);
    // The address alone is the user's whole second message. It answers the question, so the cart
    // is tested there and the earlier shop is left alone.
    expect(chat.browserActions[0]?.config.initialUrl).toBe(staging);
  },
);

// The wish to see the scope first is said in the first message only. The question about the
// address comes in between, and the answer to it is labelled as a continuation that no longer
// mentions the wish.
test('who wants to see first what is tested sees it, also after a question', async () => {
  const staging = 'https://staging.kite-shop.com';
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.endsWith('first') ? 'QA_TASK_PREVIEW ASK_WHERE' : 'QA_TASK_CONTINUATION TEST_AT_1');
    },
  });
  const areas = [{ name: 'Cart', url: `${staging}/cart`, risk: 'high', reason: 'People pay there' }];
  chat.script(callTool('ask_user', { question: 'Where is that?' }));
  await chat.runtime.sendMessage(chat.session, 'Show me what you would test on staging first');
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }));
  await chat.runtime.sendMessage(chat.session, staging);
  // This is the point of the test: the place is known now and the scope is there, and still nobody
  // is sent before the user has approved it.
  expect(chat.browserActions).toEqual([]);
  await chat.runtime.sendMessage(chat.session, 'approved');
  expect(chat.browserActions[0]?.config.initialUrl).toBe(`${staging}/cart`);
});

test('what is corrected while agents work is still asked for, and the card is held against all of it', async () => {
  const asked: string[] = [];
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      // The prompts that hold the word "parts" in quotes are collected and not answered here. They
      // show which request the coordinator gives to whoever compares it with the card.
      if (prompt.includes('"parts"')) asked.push(prompt);
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.includes('TEST_AT_1:') ? `${ONE} TEST_AT_1` : ONE);
    },
    // The correction is sent by the first agent that gets here, and not awaited, so that this
    // agent's turn can go on and be overtaken. Once the variable is set, the agents of the
    // corrected turn pass without sending another one.
    async atMoment(name) {
      if (name !== 'explorer' || correction) return;
      correction = chat.runtime.sendMessage(chat.session, 'Sorry, on localhost:3000');
    },
  });
  let correction: Promise<void> | undefined;
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test the cart and the login');
  await correction;
  // A dot matches no line break, so both texts have to stand in one line and in this order. The
  // correction is added to the request, and does not replace the wish for the cart and the login.
  expect(asked.at(-1)).toMatch(/Request: Test the cart and the login.*localhost:3000/);
});

// After each of the five messages the chat is restarted, so the request is put together again from
// the store every time. The array lies outside the chat and goes on collecting across the
// restarts.
test('whatever follows, all that was asked for first is still wanted, also after a restart', async () => {
  const asked: string[] = [];
  let chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('"parts"')) asked.push(prompt);
      return prompt.includes('exactly one token') ? say('QA_TASK_CONTINUATION') : undefined;
    },
  });
  const first = 'Test the cart and the login';
  for (const text of [first, 'Also the search', 'As a guest', 'continue', 'With two mugs']) {
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: 'Test it' }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
    // The first message has to open the request in every turn. It would be lost if only the last
    // message, or the last few, were compared with the card.
    expect(asked.at(-1)).toContain(`Request: ${first}`);
    chat = chat.restart();
  }
  // The additions come in the order in which they were made. The bare "continue" stood between
  // them and asks for nothing, which is why the pattern does not require it.
  expect(asked.at(-1)).toMatch(/Also the search.*As a guest.*With two mugs/);
});

test('whoever only agrees wants all that was offered', async () => {
  const asked: string[] = [];
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('"parts"')) asked.push(prompt);
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.endsWith('Hi') ? 'CAPABILITY_QUESTION' : 'QA_TASK_CONTINUATION');
    },
  });
  const cart = callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' });
  chat.script(say('Hi! Shall I test the cart and the login?'), cart, say('All fine.'));
  for (const text of ['Hi', 'yes']) await chat.runtime.sendMessage(chat.session, text);
  // The "yes" says nothing by itself. The request thus has to hold the offer that it agrees to,
  // with the reply behind it, or nobody could tell that the login is missing if only the cart was
  // tested.
  expect(asked.at(-1)).toMatch(/Request: .*Shall I test the cart and the login\?.*: yes/);
});

test('the card is held against the request, and not against the replies to questions about it', async () => {
  const asked: string[] = [];
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('"parts"')) asked.push(prompt);
      // The model wants an address until the last reply, so the first two turns end with a
      // question. Only "English" lets the agent go out, and the request that is collected then has
      // two questions and two replies behind it.
      const place = prompt.endsWith('English') ? 'TEST_AT_0' : 'ASK_WHERE';
      return prompt.includes('exactly one token') ? say(`QA_TASK_SPECIFIC ${place}`) : undefined;
    },
  });
  const ask = (question: string) => callTool('ask_user', { question });
  const scope = ['https://shop.test/'];
  const send = callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it', scope });
  chat.script(ask('Which shop?'), ask('In which language?'), send, say('Done.'));
  // The repeated line has 17 characters, which makes 3,400 before the request itself begins. If
  // the text were cut after its beginning, only the log would be left and the wish to test search
  // and cart would be gone.
  const request = `${'A line of a log. '.repeat(200)} Test the search and the cart of our shop`;
  for (const text of [request, 'The new one', 'English']) await chat.runtime.sendMessage(chat.session, text);
  // Each reply has to stand right behind the question that it answers. "The new one" would
  // otherwise read like something to be tested, although it only says which shop is meant.
  expect(asked.at(-1)).toMatch(
    /Request: .*Test the search and the cart of our shop.*Which shop\?.*: The new one.*language\?.*: English/,
  );
});

test('"same as yesterday" is tested where it was, with its files, and what was forbidden still is', async () => {
  const list = newAttachment('list.txt', 'The cart takes 99 lamps');
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_CONTINUATION') : undefined),
    deps: { attachmentStorageService: storageOf(list) },
  });
  const findings = { summary: 'Fine.', scenarios: [], issues: [], areas: [] };
  const goal = 'Test the cart, but order nothing';
  // Yesterday's chat has two entries, the latest in front. The goal with its ban is in the older
  // one, so it is not enough to take over the entry that stands nearest.
  chat.store.journal.push(
    { id: 'latest', sessionId: 'of yesterday', goal: 'Now the search', findings } as never,
    { id: 'first', sessionId: 'of yesterday', goal, findings } as never,
  );
  // It had gone on to staging.
  const staging = 'https://staging.kite-shop.com';
  // Yesterday's session was on staging and keeps the shop as the address that was replaced. The
  // expected place must come from there and not from the new chat's own config.
  const config = { ...chat.session.config, initialUrl: staging, replacedUrl: SHOP };
  // The content is left out, so the session knows only that there was a file. What the file says
  // has to be fetched from the storage again.
  const { content: _, ...file } = list;
  const repliesTo = 'Shall I send mails?';
  // The user's "no" makes sense only with the question before it. This is why the test below looks
  // for the question among the agent's words, and not for the reply.
  const unfinishedWork = { children: [], attachments: [file], asked: [{ text: 'no', at: 1, repliesTo }] };
  chat.store.sessions.set('of yesterday', { ...chat.session, id: 'of yesterday', config, unfinishedWork });
  for (const text of ['Same as yesterday, on the phone', 'And the checkout']) {
    chat.requests.length = 0;
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: 'Test it' }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
    const agent = chat.requests.find(({ tools }) => tools?.some(({ name }) => name === 'click_at'));
    // The second message does not mention yesterday any more. The goal, the question and the
    // content of the file still have to reach the agent, so they are kept for the whole chat and
    // not only for the turn that brought them up.
    for (const words of [goal, repliesTo, '99 lamps']) expect(JSON.stringify(agent?.prompt)).toContain(words);
  }
  expect(chat.browserActions[0]?.config.initialUrl).toBe(staging);
});

test.each([
  ['Same as yesterday', 'https://staging.kite-shop.com'],
  ['Same as yesterday, on staging', 'https://staging.kite-shop.com'],
  ['Same as yesterday, but on www.kite-shop.com', SHOP],
])('what was tested on staging: "%s" is tested at %s', async (text, place) => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      const [, named] = /on (www|staging)\S*$/.exec(prompt) ?? [];
      // The token is looked for by the beginning of the host that the message ends with. If the
      // list has no such place, the answer is ASK_WHERE and the test fails. Where no place is
      // named the answer is TEST_AT_0, and this has to be yesterday's staging and not the
      // project's shop.
      const [, token = 'ASK_WHERE'] = new RegExp(`(TEST_AT_\\d): https://${named}`).exec(prompt) ?? [];
      return say(`QA_TASK_CONTINUATION ${named ? token : 'TEST_AT_0'}`);
    },
  });
  const findings = { summary: 'Fine.', scenarios: [], issues: [], areas: [] };
  chat.store.journal.push({ id: 'j', sessionId: 'yesterday', goal: 'Test the cart', findings } as never);
  const config = {
    ...chat.session.config,
    initialUrl: 'https://staging.kite-shop.com',
    replacedUrl: SHOP,
  };
  chat.store.sessions.set('yesterday', { ...chat.session, id: 'yesterday', config });
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, text);
  expect(chat.browserActions[0]?.config.initialUrl).toBe(place);
});

// Of the earlier tasks the search is number 1 and the cart number 2, as the newest stands first.
// The second row shows that the model's choice counts: the cart is meant, although the search is
// nearer.
test.each([
  { meant: '1', text: 'Go on where I stopped yesterday', goal: 'Test the search' },
  { meant: '2', text: 'The same as last week, please', goal: 'Test the cart' },
])('"$text" means what $goal was about, and not what stands nearest', async ({ meant, text, goal }) => {
  // At first this does nothing, so the first chat runs through to its end. Only later is it
  // replaced by the function that reports that an agent has begun.
  let stop = () => {};
  const options = {
    question(prompt: string) {
      if (prompt.includes('Which of these earlier tasks')) return say(meant);
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.endsWith(text) ? 'QA_TASK_CONTINUATION' : ONE);
    },
    atMoment: (name: string) => name === 'explorer' && stop(),
  };
  const old = newCoordinator(options);
  await old.runtime.sendMessage(old.session, 'Test the cart');
  // The application is closed while agents work.
  const { store } = old;
  // The entry is moved to another chat, and the messages and the session are replaced. For what
  // follows, the cart is thus a task of an earlier chat and not of the current one.
  store.journal[0]!.sessionId = 'last week';
  store.messages.length = 0;
  store.sessions.set('chat', new StoredWorld().session);
  const stopped = newCoordinator({ ...options, store });
  const isClosed = new Promise<void>(resolve => (stop = resolve));
  // The promise is deliberately not awaited, as the chat is to be left in the middle of its work.
  // What is awaited is the moment at which the first agent starts, when the task is already in the
  // journal.
  void stopped.runtime.sendMessage(stopped.session, 'Test the search');
  await isClosed;
  const chat = stopped.restart({ question: options.question });
  // The newest entry is at the front, so index 0 is now the search, while the cart has moved to
  // index 1.
  store.journal[0]!.sessionId = 'yesterday';
  store.messages.length = 0;
  store.sessions.set('chat', new StoredWorld().session);

  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'It', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, text);
  // The goal is made of the earlier task and the new message, one line each. The earlier one comes
  // first, as it says what is to be tested, while the new message only points to it.
  expect(chat.runtime.turn.goal).toBe(`${goal}\n${text}`);
});

test('an agent that is told of an earlier file has it, also after a restart', async () => {
  const [customers, notes] = [newAttachment('customers.csv', 'Ada;Berlin'), newAttachment('notes.txt', 'Hi')];
  const options = {
    question: (prompt: string) => (prompt.includes('exactly one token') ? say(ONE) : undefined),
    deps: { attachmentStorageService: storageOf(customers, notes) },
  };
  const first = newCoordinator(options);
  await first.runtime.sendMessage(first.session, 'Test the import', [customers]);
  await first.runtime.sendMessage(first.session, 'Do these work?', [notes]);
  const chat = first.restart(options);
  // The user says "the first file", and only the lead agent's order has the name. By this name the
  // file is found among those of earlier messages, though the last one that was attached is
  // another.
  const again = { type: 'explorer', label: 'Import', prompt: 'Import customers.csv' };
  chat.script(callTool('spawn_agent', again), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Once more with the first file');
  const agent = chat.requests.find(({ tools }) => tools?.some(({ name }) => name === 'click_at'));
  // The content is compared and not the name, which the agent would have from its order in any
  // case.
  expect(JSON.stringify(agent?.prompt)).toContain('Ada;Berlin');
});

test('whoever sends agents to what a file lists has read it', async () => {
  const list = newAttachment('wishes.txt', 'A3: Tags can be renamed');
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_PREVIEW') : undefined),
    deps: { attachmentStorageService: storageOf(list) },
  });
  const { content: _, ...file } = list;
  // A second file that is an image is attached along with the text. The lead agent can be given
  // the words of the list, but has to be told that this is not everything that was attached.
  const drawing = { ...file, id: 'drawing', originalName: 'drawing.png', category: 'image' as const };
  await chat.runtime.sendMessage(chat.session, 'Which tests does the file want?', [file, drawing]);
  // The lead agent's request is recognised by having more than one tool. The default value stands
  // in for requests that have none.
  const told = JSON.stringify(chat.requests.findLast(({ tools = [] }) => tools.length > 1)?.prompt);
  expect(told).toMatch(/Tags can be renamed.*Not every attached file/);
});

test('a chat that goes on for days knows the date, the plans and the accounts of today', async () => {
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_RECORDS RUN_PLANS') : undefined),
  });
  const addPlan = (id: string) =>
    chat.store.plans.set(id, { id, projectId: 'p1', title: id, steps: [], createdAt: 1, updatedAt: 1 });
  addPlan('old');
  await chat.runtime.sendMessage(chat.session, 'Run my tests');
  addPlan('new');
  chat.store.plans.get('new')!.labels = ['smoke'];
  chat.store.credentials.set('Admin', { secret: 'hunter22' });
  // A day has 24 × 60 × 60 × 1,000 = 86,400,000 milliseconds. The clock is moved forward by this
  // much, so the second message is sent on another date than the first.
  const tomorrow = Date.now() + 86_400_000;
  const clock = vi.spyOn(Date, 'now').mockReturnValue(tomorrow);
  await chat.runtime.sendMessage(chat.session, 'Run my tests');
  // The real clock is put back at once, so that neither the expectations nor later tests run a day
  // ahead.
  clock.mockRestore();
  const told = JSON.stringify(chat.requests.findLast(({ tools = [] }) => tools.length > 1)?.prompt.at(-1));
  // Turning the message into JSON writes line breaks as visible characters, so the dots can reach
  // across several lines from the account to the plan. The label stored as "smoke" is shown with a
  // capital letter.
  expect(told).toMatch(/- Admin.*label Smoke\) \[id: new\]/);
  expect(told).toContain(`[Today is ${dayOf(tomorrow)}.]`);
  // Only the last message of the prompt is looked at. It tells what has been added since, and the
  // plan that the lead agent heard of in the first turn is not listed again.
  expect(told).not.toContain('[id: old]');
});

test('what a new chat proposes is tested where it was found, with all that was forbidden there', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt => (prompt.includes('exactly one token') ? say(ONE) : undefined),
  });
  const goal = 'Test the cart, but order nothing';
  const findings = { summary: 'The total is wrong.', scenarios: [], issues: [], areas: [] };
  chat.store.journal.push({ id: 'e', sessionId: 'of yesterday', goal, findings } as never);
  const staging = 'https://staging.kite-shop.com';
  const config = { ...chat.session.config, initialUrl: staging, replacedUrl: SHOP };
  chat.store.sessions.set('of yesterday', { ...chat.session, id: 'of yesterday', config });
  // The fourth argument is the id of the journal entry that the proposal came from. Through it the
  // chat finds yesterday's session, and with that the place where the total was wrong.
  await chat.runtime.sendMessage(chat.session, 'Look at the total again', [], 'e');
  expect(chat.browserActions[0]?.config.initialUrl).toBe(staging);
  const agents = chat.requests.filter(({ tools }) => tools?.some(({ name }) => name === 'click_at'));
  // The proposal itself says nothing about orders. The old goal has to come along in full, as it
  // contains the ban on ordering anything.
  expect(JSON.stringify(agents[0]?.prompt)).toContain(goal);
});

test.each(['again', 'continue'])(
  '"%s", after the model was away, tests the app that was named',
  async text => {
    let isAway = true;
    const chat = newCoordinator({
      config: { initialUrl: SHOP },
      question(prompt) {
        if (!prompt.includes('exactly one token')) return undefined;
        // While the model is away its answer is empty, so neither a label nor a place is known for
        // the first message. Later it picks number 1, but only if the prompt still offers one.
        return say(isAway ? '' : `QA_TASK_CONTINUATION ${/TEST_AT_1/.exec(prompt) ?? ''}`);
      },
    });
    chat.script(say(''), say(''), say(''), say(''));
    await chat.runtime.sendMessage(chat.session, 'Does the cart on localhost:3000 work?');
    isAway = false;
    // The chat is restarted as well, so the address has to be found in the stored messages. The
    // new message, "again" or "continue", does not contain it.
    const next = chat.restart();
    next.script(
      callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }),
      say('Done.'),
    );
    await next.runtime.sendMessage(next.session, text);
    expect(next.browserActions[0]?.config.initialUrl).toBe('http://localhost:3000');
  },
);

test('an app that is named later takes the place of the one that is still open', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.includes('TEST_AT_1:') ? `${ONE} TEST_AT_1` : ONE)
        : undefined,
  });
  // Earlier agents have left it on some page.
  chat.runtime.baseDeps.computerUseService!.getStorageState = async () => ({ cookies: [], origins: [] });
  for (const text of ['Test the cart', 'Test the search', 'Now test the cart on localhost:3000']) {
    chat.browserActions.length = 0;
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: 'Test it' }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
  }
  // An agent for the new app has to begin by going there. Its config alone would not show this,
  // which is why the action and its argument are compared.
  expect(chat.browserActions[0]).toMatchObject({
    action: 'navigate',
    args: { url: 'http://localhost:3000' },
  });
  // The line break belongs to the expected text: it makes sure that the address ends there and
  // that no page or rest of the former address follows.
  expect(chat.runtime.systemPromptText).toContain('Application URL: http://localhost:3000\n');
});

// The last column is the address that is loaded first, or undefined if the agent goes on with the
// page as it is. For the retest the model's answer is empty, so the message's own marker has to be
// enough to have the page loaded again.
test.each([
  ['The search is mended', 'QA_TASK_CONTINUATION FIXED', SHOP],
  ['[retest:i1] Re-test issue "The search is slow"', '', SHOP],
  ['Also with two words', 'QA_TASK_CONTINUATION', undefined],
])('"%s": the page that is still open is loaded anew only after a fix', async (next, label, opened) => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt =>
      prompt.includes('exactly one token') ? say(prompt.includes(next) ? label : ONE) : undefined,
  });
  chat.runtime.baseDeps.computerUseService!.getStorageState = async () => ({ cookies: [], origins: [] });
  await chat.runtime.sendMessage(chat.session, 'Test the search');
  chat.browserActions.length = 0;
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it' }),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, next);
  // An agent that carries on begins with another kind of action, which has no address among its
  // arguments. After a fix the open page could still show the old state, and the test would find
  // the mended defect once more.
  expect(chat.browserActions[0]?.args.url).toBe(opened);
});

test('a page that is named for one task is where that begins, and the next one begins at the front again', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt => (prompt.includes('exactly one token') ? say(`${ONE} TEST_AT_1`) : undefined),
  });
  await chat.runtime.sendMessage(chat.session, 'Does the sum at www.kite-shop.com/cart/sum look right?');
  expect(chat.browserActions[0]?.config.initialUrl).toBe(`${SHOP}cart/sum`);
  chat.browserActions.length = 0;
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it' }),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, 'Now the search');
  // The chat remembers the app and not the page. Beginning in the cart again would send the agent
  // for the search to a place that belongs to the former task.
  expect(chat.browserActions[0]?.config.initialUrl).toBe(SHOP);
});

test('who pastes an error has the page tested that they name, and not what the error names first', async () => {
  const page = 'http://localhost:3000/cart';
  const chat = newChat(ONE, page, 'http://localhost:3000');
  // The text names three addresses on the same host: that of the failed call, a script with line
  // and column, and last the page. `newChat` picks an entry only if it is equal to the page, so
  // the question mark behind it must not become part of the address.
  const text = `GET http://localhost:3000/api/cart 500
    at load (http://localhost:3000/app.js:88:21)
  Fixed it. Can you check ${page}?`;
  await chat.runtime.sendMessage(chat.session, text);
  const opened = chat.browserActions.find(({ action }) => action === 'navigate');
  expect(opened?.args).toMatchObject({ url: page });
});

test('a lead agent that thinks of another port, or of the app before, sends nobody there', async () => {
  // The project is on port 3001, and the first message moves the chat to 3000. This gives two
  // wrong places for the second turn: one that was never named, and one where the app was before.
  const chat = newChat(ONE, 'http://localhost:3000', 'http://localhost:3001');
  await chat.runtime.sendMessage(chat.session, 'Test the cart on localhost:3000');
  chat.browserActions.length = 0;
  const [other, former] = ['http://localhost:4000/cart', 'http://localhost:3001/cart'];
  const areas = [{ name: 'Cart', url: former, risk: 'high', reason: 'People pay there' }];
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Cart 2', prompt: 'Test it', scope: [other] }),
    callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }),
    say('Where is it?'),
  );
  await chat.runtime.sendMessage(chat.session, 'Test the cart once more, with two mugs');
  expect(chat.browserActions).toEqual([]);
  // Each refusal gives its reason, and this has to be found in what the models were sent. A lead
  // agent that is not told why its order failed could only repeat it.
  const read = JSON.stringify(chat.requests);
  for (const refused of [`${other} is no address of the app`, `${former} is in another app`])
    expect(read).toContain(refused);
});

test('a plan has the checks of its own request, and none of what was tested before', async () => {
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say(`${ONE} SAVE_PLAN`);
      // Every line with a dash in the text that is read is reported as a lacking check. If the
      // criteria of the first request were still in it for the second plan, the total of 45 €
      // would turn up there too.
      return lacking(prompt, read => [...read.matchAll(/^- (.*)/gm)].map(([, line]) => line!));
    },
    explorer(task) {
      // The beginning of the task decides, as the earlier request may be mentioned further down. A
      // search for the word "cart" in the whole text could pick the wrong page.
      const page = task.startsWith('User request:\nTest the search') ? 'search' : 'cart';
      const steps = [
        { type: 'action', text: `Open https://shop.test/${page}` },
        { type: 'action', text: 'Click "Go"' },
        { type: 'verify', text: 'Look', criteria: [{ check: 'The page has a heading', strict: true }] },
      ];
      const coverage = [{ area: page, tested: ['It works'] }];
      const report = { status: 'ok', summary: 'It works.', coverage, draftTestCase: { title: page, steps } };
      return [...TESTED.slice(0, 3), callTool('assistant_v2_report', report)];
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart.\nAcceptance criteria:\n- The total is 45 €');
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test the search' }));
  await chat.runtime.sendMessage(
    chat.session,
    'Now the search.\nAcceptance criteria:\n- "Mug" comes first\n- No price is missing',
  );
  // The agent's draft has three steps, so what was added from the user's criteria begins at index
  // 3. The first plan gets one such step, the second one two.
  const checks = [...chat.store.plans.values()].map(({ steps }) => steps.slice(3).map(({ text }) => text));
  expect(checks).toEqual([['The total is 45 €'], ['"Mug" comes first', 'No price is missing']]);
});

test('what has to be true stands in the plan, in whatever words and language the user has said so', async () => {
  const check = 'unten steht immer die richtige Summe';
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say(`${ONE} SAVE_PLAN`);
      // Nobody but the user may want a check.
      return lacking(prompt, () => [`U${check.slice(1)}.`, 'The page is pretty']);
    },
    explorer() {
      const steps = [
        { type: 'action', text: 'Open https://shop.test/cart' },
        { type: 'verify', text: 'Look', criteria: [{ check: 'The page has a heading', strict: true }] },
      ];
      const coverage = [{ area: 'cart', tested: ['It works'] }];
      const report = {
        status: 'ok',
        summary: 'It works.',
        coverage,
        draftTestCase: { title: 'Cart', steps },
      };
      return [...TESTED.slice(0, 3), callTool('assistant_v2_report', report)];
    },
  });
  await chat.runtime.sendMessage(chat.session, `Teste den Warenkorb, und ${check}`);
  const [plan] = chat.store.plans.values();
  // The draft has two steps here, and exactly one may follow. The check is accepted although its
  // first letter and its end differ from what the user wrote.
  expect(plan?.steps.slice(2).map(({ text }) => text)).toEqual([`U${check.slice(1)}.`]);
});

// The third column is what has to stand in front of the agent's own steps. For the project's own
// address that is nothing, for staging it is one step that opens it.
test.each([
  [SHOP, 'TEST_AT_0', []],
  ['https://staging.kite-shop.com', 'TEST_AT_1', ['Open https://staging.kite-shop.com']],
])('a plan runs again where it was made: %s', async (place, token, opening) => {
  const steps = [
    { type: 'action', text: 'Click "Orders"' },
    { type: 'verify', text: 'Look', criteria: [{ check: 'There are 3 orders', strict: true }] },
  ];
  const coverage = [{ area: 'Orders', tested: ['It works'] }];
  const report = { status: 'ok', summary: 'It works.', coverage, draftTestCase: { title: 'Orders', steps } };
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt => (prompt.includes('exactly one token') ? say(`${ONE} ${token} SAVE_PLAN`) : undefined),
    explorer: () => [...TESTED.slice(0, 3), callTool('assistant_v2_report', report)],
  });
  await chat.runtime.sendMessage(chat.session, `Test the orders on ${place}, and save that as a plan`);
  const [plan] = chat.store.plans.values();
  expect(plan?.steps.map(({ text }) => text)).toEqual([...opening, 'Click "Orders"', 'Look']);
});

test('who has staging tested gets no test of production, to which it links', async () => {
  const staging = 'https://staging.kite-shop.com';
  const chat = newCoordinator({
    config: { initialUrl: staging },
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_CONTINUATION') : undefined),
  });
  const help = { type: 'explorer', label: 'Help', prompt: 'Test it' };
  // The label and the prompt are the same in both orders, and only the host of the scope differs.
  // What makes the first one fail is thus the address alone.
  chat.script(
    callTool('spawn_agent', { ...help, scope: [`${SHOP}help`] }),
    callTool('spawn_agent', { ...help, scope: [`${staging}/help`] }),
  );
  await chat.runtime.sendMessage(chat.session, 'Test the help as well');
  // Only the origins are compared, as the agent opens the page /help. One entry in the set means
  // that nobody went to production, not even for a first look.
  const hosts = chat.browserActions.map(({ config }) => new URL(config.initialUrl!).origin);
  expect([...new Set(hosts)]).toEqual([staging]);
  expect(JSON.stringify(chat.requests)).toContain(`${SHOP}help is no address of the app`);
});

test('pages that staging links to on production are tested on staging', async () => {
  // The project is on staging, but the lead agent has taken the address of the prices from a link
  // that leads to production.
  const areas = [{ name: 'Prices', url: `${SHOP}prices`, risk: 'high', reason: 'People pay' }];
  const chat = newCoordinator({
    config: { initialUrl: 'https://staging.kite-shop.com' },
    question: prompt => (prompt.includes('exactly one token') ? say(ALL) : undefined),
    explorer: task => (task.includes('Click every') ? [MAP] : TESTED),
  });
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }));
  await chat.runtime.sendMessage(chat.session, 'Test everything');
  const opened = chat.browserActions.map(({ config }) => config.initialUrl);
  // The front page comes first, for mapping the app. The area is then opened under the same path
  // on staging: the host is exchanged, and /prices is kept.
  expect([...new Set(opened)]).toEqual([
    'https://staging.kite-shop.com',
    'https://staging.kite-shop.com/prices',
  ]);
});

test('what was planned for one place is tested in the one that the user names since', async () => {
  const areas = [
    { name: 'Cart', url: 'http://localhost:3000/cart', risk: 'high', reason: 'People pay there' },
  ];
  const scope = callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } });
  const chat = newCoordinator({
    config: { initialUrl: 'http://localhost:3000' },
    // The first prompt lists no other place and leads to the scope being shown. In the second one
    // port 3001 is listed, and the approval comes together with the move. The prompt about the
    // plan's place is answered with MOVED.
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.includes('TEST_AT_1:') ? 'GO_AHEAD TEST_AT_1' : 'QA_TASK_PREVIEW')
        : placePlan(prompt, () => 'MOVED'),
    explorer: task => (task.includes('Click every') ? [MAP] : TESTED),
  });
  chat.script(scope);
  await chat.runtime.sendMessage(chat.session, 'Show me first what you would test');
  chat.browserActions.length = 0;
  await chat.runtime.sendMessage(chat.session, 'It runs on localhost:3001 now, go ahead');
  // The scope was approved as it was shown, with port 3000 in its address. The path /cart is kept
  // and the port is the new one, so the user need not approve it a second time.
  expect(chat.browserActions[0]?.config.initialUrl).toBe('http://localhost:3001/cart');
});

test('a scope of the live site is not tested once the user means another place, wherever that is', async () => {
  const areas = [{ name: 'Cart', url: `${SHOP}cart`, risk: 'high', reason: 'People pay there' }];
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      if (prompt.endsWith('would test')) return say('QA_TASK_PREVIEW');
      const [, place] = /(TEST_AT_\d): https:\/\/stage/.exec(prompt) ?? [];
      // The label is GO_AHEAD in each of the later turns, so it is only the open place that holds
      // the tests back. The token is found once the user has written the staging host.
      return say(`GO_AHEAD ${place ?? 'ASK_WHERE'}`);
    },
    explorer: task => (task.includes('Click every') ? [MAP] : TESTED),
  });
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }));
  await chat.runtime.sendMessage(chat.session, 'Show me first what you would test');
  chat.browserActions.length = 0;
  // The approval comes twice, first with a condition and then without. The second one does not
  // lift the condition, or "approved" would set off the tests on the live shop.
  for (const text of ['Fine, but on our test system', 'approved']) {
    chat.script(callTool('ask_user', { question: 'At which address?' }));
    await chat.runtime.sendMessage(chat.session, text);
    expect(chat.browserActions).toEqual([]);
  }
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test the cart' }));
  await chat.runtime.sendMessage(chat.session, 'stage.kite-shop.com');
  // The address opened is the one that the user has just given. Nothing of the former scope on the
  // live shop is left in it.
  expect(chat.browserActions[0]?.config.initialUrl).toBe('https://stage.kite-shop.com');
});

test('once the user tests on staging, a lead agent that thinks of production sends nobody there', async () => {
  const chat = newChat(ONE, 'https://staging.kite-shop.com', SHOP);
  await chat.runtime.sendMessage(chat.session, 'Test the cart on staging.kite-shop.com');
  chat.browserActions.length = 0;
  const order = { type: 'explorer', label: 'Search', prompt: 'Test the search' };
  // The production address comes once as a scope and once within the prompt. Both have to be
  // caught, as an agent that reads the address in its order could go there by itself.
  chat.script(
    callTool('spawn_agent', { ...order, scope: [`${SHOP}search`] }),
    callTool('spawn_agent', { ...order, prompt: `Test ${SHOP}search` }),
    say('Where is it?'),
  );
  await chat.runtime.sendMessage(chat.session, 'And the search');
  expect(chat.browserActions).toEqual([]);
  // It may have meant "never open production".
  expect(JSON.stringify(chat.requests)).toContain('send the agent without it');
  // An issue of there is tested there again.
  chat.script(callTool('spawn_agent', { ...order, scope: [`${SHOP}search`] }));
  // The scope is the same one that was refused a moment ago. It is allowed now because the message
  // asks for an issue to be tested again, and this has to be done where the issue was found.
  await chat.runtime.sendMessage(chat.session, '[retest:i1] Re-test issue "The search finds nothing"');
  expect(chat.browserActions[0]?.config.initialUrl).toBe(`${SHOP}search`);
});

test('of a list for two plans each has what it is about', async () => {
  const checks = ['Removing an item updates the total', 'Searching for "xyz" shows a hint'];
  // The names, paths and titles are tied together: "Cart" leads to /cart, and the agent finds out
  // from its task which of the two it tests.
  const areas = ['Cart', 'Search'].map(name => {
    const page = { name, url: `https://shop.test/${name.toLowerCase()}`, description: '', interactive: [] };
    return { ...page, requires_auth: false, risk: 'high', reason: 'Named', origin: 'user_scope' };
  });
  const ways = { Cart: 'Add a mug, and look at the total', Search: 'Type "mug" and press Enter' };
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say(`${ALL} SAVE_PLAN`);
      // The checks and the areas have the same order, so the index says to which area a check
      // belongs. A check is left out if the text that is read says that a plan is written for its
      // area.
      return lacking(prompt, read =>
        checks.filter((_, index) => !read.includes(`written for: ${areas[index]!.name}`)),
      );
    },
    explorer(task) {
      if (task.includes('Click every'))
        return [
          callTool('assistant_v2_report', { status: 'done', summary: 'Two pages.', discoveredAreas: areas }),
        ];
      // The drafts differ in title, address and second step. They need to, as it is by its content
      // that a plan can be told to be about the cart or the search.
      const title = task.includes('test the Cart area') ? 'Cart' : 'Search';
      const steps = [
        { type: 'action', text: `Open https://shop.test/${title}` },
        { type: 'action', text: ways[title] },
        { type: 'verify', text: 'Look', criteria: [{ check: 'The page has a heading', strict: true }] },
      ];
      const coverage = [{ area: title, tested: ['It works'] }];
      const report = { status: 'ok', summary: 'It works.', coverage, draftTestCase: { title, steps } };
      return [...TESTED.slice(0, 3), callTool('assistant_v2_report', report)];
    },
  });
  const plans = areas.map(({ name, url }) => ({ area: name, url, focus: ['Change something and keep it'] }));
  const data = { areas, needs: [], initial_plans: plans };
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data }));
  await chat.runtime.sendMessage(
    chat.session,
    ['Test cart and search.', 'Verify that:', ...checks.map(check => `- ${check}`)].join('\n'),
  );
  const saved = [...chat.store.plans.values()].map(({ steps }) => steps.slice(3).map(({ text }) => text));
  // Each plan has one added step behind its own three. A list that was copied whole into both
  // would give two steps each, and the cart's plan would be checked for a hint in the search.
  expect(saved).toEqual(checks.map(check => [check]));
});

/** Its first test meets a defect, and no other one does. */
function newLibrary(atNewPlace: string) {
  // Two apps run on one machine and differ only in their port. The tests built on this show when
  // an address on the same host is the same app and when it is another one.
  const [library, gym] = ['http://localhost:3000', 'http://localhost:4000'];
  const chat = newCoordinator({
    config: { initialUrl: library },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // The place is taken from the last words of the message, be it the name or the address. If
      // neither fits, the question mark is found in no list entry, and the answer has no place in
      // it.
      const meant = /library$/.test(prompt) ? library : /gym$|localhost:4000$/.test(prompt) ? gym : '?';
      // Port 5000 is the app that the chat is at, moved. This is said whatever the argument of the
      // function is, so one chat can have both a new product and a move in it.
      if (prompt.endsWith('localhost:5000')) return say(`${ONE} TEST_AT_1 SAME_APP_AS_0`);
      const isOffered = prompt.includes(`TEST_AT_1: ${meant}`);
      return say(isOffered ? `${ONE} TEST_AT_1 ${atNewPlace}` : ONE);
    },
    // The second step is the report of a defect, unless the task holds "OWN WORDS". In that case
    // the first step is repeated, so both variants have the same number of steps.
    explorer: task => [TESTED[0]!, task.includes('OWN WORDS') ? TESTED[0]! : reportIssue, ...TESTED.slice(1)],
  });
  // What is passed after the label is scripted before the agent is sent. A question put there ends
  // the turn before anyone goes out. Only the returns have a scope, which names the library.
  const send = async (text: string, label: string, ...then: Parameters<typeof chat.script>) => {
    const scope = label === 'Returns' ? [library] : undefined;
    const task = { type: 'explorer', label, prompt: `Test the ${label.toLowerCase()}`, scope };
    chat.script(...then, callTool('spawn_agent', task), say('Done.'));
    chat.browserActions.length = 0;
    await chat.runtime.sendMessage(chat.session, text);
    // The fake browser shows the same address wherever it is.
    for (const issue of chat.store.issues.values()) issue.url = `${library}/loans`;
    // The verdict is that of the last card in the chat, or undefined if there is none yet.
    return findingsIn(chat).at(-1)?.data.verdict.recommendation;
  };
  return { chat, send, library, gym };
}

test.each(['at once', 'after a question'])(
  'a chat goes on to another app and, %s, back to the first one by its name alone',
  async way => {
    const { chat, send, library, gym } = newLibrary('NEW_PRODUCT');
    expect(await send('Test the loans', 'Loans')).toBe('do_not_ship');
    // A defect of the other app is none of this one, though both are on one machine.
    expect(await send('Test the courses on localhost:4000', 'Courses')).toBe('ship');
    expect(chat.session.config.initialUrl).toBe(gym);
    if (way === 'after a question') {
      // The message does not say which app is meant, and the lead agent asks. The scope names the
      // library while the chat is at the gym, and until the user has answered nobody may be sent.
      await send('Now the returns', 'Returns', callTool('ask_user', { question: 'Where?' }));
      expect(chat.browserActions).toEqual([]);
    }
    // The defect of the loans is still open and counts again, now that the chat is back at the
    // library. As the returns themselves were fine, the verdict is a release under a condition,
    // and not the refusal of the first card.
    expect(await send('I mean the returns of the library', 'Returns')).toBe('conditional_ship');
    expect(chat.browserActions[0]?.config.initialUrl).toBe(library);
    expect(chat.session.config.initialUrl).toBe(library);
    // The names "library" and "gym" are not part of the addresses. The chat has to know after a
    // restart too which places it has been to, or number 1 would not be offered.
    const next = chat.restart();
    await next.runtime.sendMessage(next.session, 'Once more the courses of the gym');
    expect(next.session.config.initialUrl).toBe(gym);
  },
);

test('a chat finds its way to production and back to staging, though nobody repeats an address', async () => {
  const staging = 'https://staging.kite-shop.com';
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      const meant = prompt.endsWith('production') ? SHOP : staging;
      // All listed places are gone through, and not just number 1, since the number of a place
      // changes with where the chat is. The address has to end the match, so a longer one with a
      // path is not taken.
      const place = prompt.match(/TEST_AT_\d: \S+/g)?.find(line => line.endsWith(meant));
      return say(`${ONE} ${place ?? ''}`);
    },
  });
  const cart = callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test the cart' });
  const places: unknown[] = [];
  for (const text of ['Test the cart on staging.kite-shop.com', 'Now on production', 'Again on staging']) {
    chat.script(cart);
    await chat.runtime.sendMessage(chat.session, text);
    places.push(chat.browserActions.at(-1)?.config.initialUrl);
  }
  // The second and the third message name no address. Production is the project's own and staging
  // is one where the chat has been, so both have to be among the places that are offered.
  expect(places).toEqual([staging, SHOP, staging]);
});

test('a place goes with the message that named it', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(`${ONE} ${prompt.includes('TEST_AT_1:') ? 'TEST_AT_1' : ''}`)
        : undefined,
  });
  const send = async (text: string) => {
    chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test the cart' }));
    await chat.runtime.sendMessage(chat.session, text);
    // The time of the user's message is returned as well, because the chat is cut off by time and
    // not by the number of a message.
    const sent = chat.store.messages.findLast(({ role }) => role === 'user')!.timestamp;
    return { place: chat.browserActions.at(-1)?.config.initialUrl, sent };
  };
  const [first, second] = ['http://localhost:3000', 'http://localhost:3001'];
  expect((await send('Test the cart on localhost:3000')).place).toBe(first);
  const moved = await send('Now on localhost:3001');
  expect(moved.place).toBe(second);
  // The second message is taken back, and with it the move that it caused. The chat is at port
  // 3000 again, where the first message had taken it, and not at the project's address.
  await chat.runtime.truncateBeforeResubmit(chat.session, moved.sent);
  expect(chat.session.config.initialUrl).toBe(first);
  await chat.runtime.truncateBeforeResubmit(chat.session, 0);
  // With all messages gone there is no move left. The address that was replaced has to be cleared
  // too, as a later turn would otherwise believe that the chat is away from home.
  expect(chat.session.config).toMatchObject({ initialUrl: SHOP, replacedUrl: undefined });
});

test('an app that has moved to another port takes its open blockers along', async () => {
  // The empty argument means that the model says nothing about whether it is the same app. On the
  // same machine with another port, that is taken for a move.
  const { send } = newLibrary('');
  await send('Test the loans', 'Loans');
  // The returns had no defect, so the condition comes from the loans, tested on port 3000 before.
  // If the blocker had stayed behind, the verdict would be a plain release.
  expect(await send('Test the returns, now on localhost:4000', 'Courses')).toBe('conditional_ship');
});

// The three rows differ in what the model says of the new address. Silence counts as another app
// here, unlike on the same machine, because the domain is a different one.
test.each([
  ['SAME_APP_AS_0', 'conditional_ship'],
  ['NEW_PRODUCT', 'ship'],
  // Two apps of one user are as likely.
  ['', 'ship'],
])(
  'what was found on the own machine counts on another domain if the same app is there: %s',
  async (said, verdict) => {
    const library = 'http://localhost:3000';
    // The answer of the small model is kept in a variable, so that the second message can be given
    // another one than the first without looking at the prompt.
    let task = ONE;
    const chat = newCoordinator({
      config: { initialUrl: library },
      question: prompt => (prompt.includes('exactly one token') ? say(task) : undefined),
      explorer: text => (text.includes('OWN WORDS') ? TESTED : [TESTED[0]!, reportIssue, ...TESTED.slice(1)]),
    });
    await chat.runtime.sendMessage(chat.session, 'Test the loans');
    for (const issue of chat.store.issues.values()) issue.url = `${library}/loans`;
    task = `${ONE} TEST_AT_1 ${said}`;
    chat.script(
      callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it' }),
      say('Done.'),
    );
    await chat.runtime.sendMessage(chat.session, 'Now the search on https://library-main.preview.test');
    expect(findingsIn(chat).at(-1)?.data.verdict.recommendation).toBe(verdict);
  },
);

test('an app that moves after another one was tested leaves the blockers of that one behind', async () => {
  const { chat, send } = newLibrary('NEW_PRODUCT');
  await send('Test the loans', 'Loans');
  await send('Test the courses on localhost:4000', 'Courses');
  const moved = await send('Test the prices, now on localhost:5000', 'Prices');
  // The move to port 5000 continues the gym, which had no defect. The library's blocker was left
  // behind at the step before, and must not come back only because an app has moved once more.
  expect([chat.session.config.initialUrl, moved]).toEqual(['http://localhost:5000', 'ship']);
});

test('what is known of the live site is found out anew for another place', async () => {
  const chat = newChat(ALL, 'http://localhost:3000', SHOP);
  // The map already knows the cart of the live site. If it were used for localhost too, nobody
  // would need to look around there first.
  const surface = { id: 's1', name: 'Cart', kind: 'page', url: `${SHOP}cart`, auth_required: false } as const;
  chat.store.appMap = { surfaces: [surface], entities: [], flows: [] };
  await chat.runtime.sendMessage(chat.session, 'Test the shop on localhost:3000');
  // That "Discovery" comes first shows that the old map was not relied on. The cart is tested
  // after it, at the place that the user named.
  expect([...chat.runtime.turn.childStates.values()].map(({ label }) => label)).toEqual([
    'Discovery',
    'Cart',
  ]);
});

test('a request that brings an account has the pages behind the login tested, and without one the card says so', async () => {
  const login = {
    name: 'Welcome',
    url: SHOP,
    description: '',
    interactive: ['Log in'],
    requires_auth: false,
  };
  const orders = { ...login, name: 'Orders', url: `${SHOP}orders` };
  // Orders are the area behind the login and get the lower risk, all others the higher one. This
  // keeps the login in front of them in the expected order.
  const scopeOf = (...names: string[]) =>
    callTool('present_checkpoint', {
      type: 'scope',
      title: 'Scope',
      data: {
        areas: names.map(name => ({
          ...{ name, url: SHOP, reason: '', risk: name === 'Orders' ? 'low' : 'high', origin: 'discovered' },
          requires_auth: name === 'Orders',
        })),
      },
    });
  const newShop = () =>
    newCoordinator({
      config: { initialUrl: SHOP },
      question: prompt => (prompt.includes('exactly one token') ? say(ALL) : undefined),
      // What is found depends on the agent's task: without a sign-in there is just the page with
      // the login, and with one there are the orders. Both kinds of mapping end with a report, and
      // any other agent does a normal test.
      explorer(task) {
        const found = task.includes('The browser is signed in') ? orders : login;
        return /Click every|The browser is signed in/.test(task)
          ? [
              callTool('assistant_v2_report', {
                status: 'done',
                summary: 'A page.',
                discoveredAreas: [found],
              }),
            ]
          : TESTED;
      },
    });
  const labels = ({ runtime }: ReturnType<typeof newShop>) =>
    [...runtime.turn.childStates.values()].map(({ label }) => label);

  const chat = newShop();
  // Another account is stored already. The test then shows that the one in the user's message is
  // taken, not the one that happened to be there.
  chat.store.credentials.set('admin', { secret: 'x', login: 'root@firm.de' });
  chat.script(scopeOf('Login', 'Orders'));
  await chat.runtime.sendMessage(chat.session, 'Test the app. Log in as ada@firm.de, password Secret123!');
  // The order is the path that the work takes: first the public pages, then the sign-in, then the
  // pages that it opens up, and last the areas of the scope.
  expect(labels(chat)).toEqual(['Discovery', 'Signing in', 'Behind the login', 'Login', 'Orders']);
  const told = chat.store.messages.find(({ text }) => text?.endsWith(': Signing in'))?.actionArgs?.prompt;
  // The agent is pointed to the stored account by its name. This also shows that the account in
  // the message was stored before the agent was sent to sign in.
  expect(told).toContain("stored credential 'ada@firm.de'");

  const closed = newShop();
  closed.script(scopeOf('Login'));
  await closed.runtime.sendMessage(closed.session, 'Test the app');
  expect(labels(closed)).toEqual(['Discovery', 'Login']);
  // The login page was fine, yet a plain release would hide that nobody could look behind it. The
  // card therefore sets a condition, and gives the missing account as the reason.
  expect(findingsIn(closed).at(-1)?.data.verdict).toMatchObject({
    recommendation: 'conditional_ship',
    not_tested: [{ area: 'Behind the login', reason: NEEDS_CREDENTIALS }],
  });
  // The button on that card has stored one. A hasty model would look at the login once more.
  closed.store.credentials.set('ada', { secret: 'x', login: 'ada' });
  closed.script(callTool('spawn_agent', { type: 'explorer', label: 'Login', prompt: 'Test the login' }));
  await closed.runtime.sendMessage(closed.session, `${OFFERED_TESTS.ownAccount}: ada`);
  // The public pages are not mapped again, and the lead agent's wish to test the login is not
  // followed. The work goes on just where it had stopped for want of an account.
  expect(labels(closed)).toEqual(['Signing in', 'Behind the login', 'Orders']);
});

test.each([
  ['Test the whole app as viewer, not as admin', ALL, 'viewer'],
  ["Test the whole app as a guest, don't log in", `${ALL} AS_GUEST`, undefined],
])('the app is seen as the user wants: "%s"', async (text, label, account) => {
  const orders = {
    name: 'Orders',
    url: `${SHOP}orders`,
    description: '',
    interactive: [],
    requires_auth: true,
  };
  const found = { status: 'done', summary: 'Orders.', discoveredAreas: [orders] };
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      // This prompt offers the accounts under letters, in the order in which they are stored
      // below. The admin is A and the viewer B, so the answer picks the account that the user
      // wants.
      if (prompt.includes('ACCOUNT_A: admin')) return say('ACCOUNT_B');
      return prompt.includes('exactly one token') ? say(label) : undefined;
    },
    explorer: task => (task.includes('Click every') ? [callTool('assistant_v2_report', found)] : TESTED),
  });
  for (const name of ['admin', 'viewer']) chat.store.credentials.set(name, { secret: 'x', login: name });
  const areas = [
    { ...orders, risk: 'high', reason: 'People pay there' },
    { name: 'Cart', url: `${SHOP}cart`, risk: 'high', reason: 'People pay there' },
  ];
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }));
  await chat.runtime.sendMessage(chat.session, text);
  const children = [...chat.runtime.turn.childStates.values()];
  const signIn = children.find(({ label }) => label === 'Signing in')?.intent?.taskText;
  // For the guest there is no agent that signs in, so the whole chain gives undefined, which is
  // just what that row expects.
  expect(signIn?.match(/credential '(\w+)'/)?.[1]).toBe(account);
  // The orders need a login, so a guest does not get to see them, and no agent is sent there. The
  // viewer does, and for them the area is tested.
  expect(children.some(({ label }) => label === 'Orders')).toBe(account !== undefined);
  // What the user does not want tested is missing nowhere.
  expect(findingsIn(chat).at(-1)?.data.verdict.recommendation).toBe('ship');
});

test('whose account nobody may use is known to whoever chooses one', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      // The model chooses the viewer only if the prompt holds the user's earlier remark. Without
      // it the answer is the admin, so a remark that gets lost on the way makes the test fail.
      if (prompt.includes('ACCOUNT_A: admin'))
        return say(/leave the admin alone/.test(prompt) ? 'ACCOUNT_B' : 'ACCOUNT_A');
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.endsWith('alone') ? 'CONVERSATION' : ALL);
    },
    explorer: task => (task.includes('Click every') ? [MAP] : TESTED),
  });
  for (const name of ['admin', 'viewer']) chat.store.credentials.set(name, { secret: 'x', login: name });
  // This is mere talk and starts no test. It is a message of its own, so the ban has to be kept
  // from one turn to the next.
  await chat.runtime.sendMessage(chat.session, 'By the way, leave the admin alone');
  await chat.runtime.sendMessage(chat.session, 'Test the whole app');
  const signIn = [...chat.runtime.turn.childStates.values()].find(({ label }) => label === 'Signing in');
  expect(signIn?.intent?.taskText).toContain("credential 'viewer'");
});

test('two things in an app that nobody knows are mapped once, and then both are tested', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.includes('TEST_AT_1:') ? `${ALL} TEST_AT_1` : ONE)
        : undefined,
    explorer: task => (task.includes('Click every') ? [MAP] : TESTED),
  });
  await chat.runtime.sendMessage(chat.session, 'Test the login');
  const send = (name: string) =>
    callTool('spawn_agent', { type: 'explorer', label: name, prompt: `Test it: ${name}`, background: true });
  const url = 'http://localhost:3000/cart';
  const areas = ['Cart', 'Search'].map(name => ({ name, url, risk: 'high', reason: 'Named' }));
  const scope = callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } });
  // Both agents are asked for in a single step and in the background, so each of them meets an app
  // that has not been mapped yet. The scope follows as the next step.
  chat.script([...send('Cart'), ...send('Search')], scope);
  await chat.runtime.sendMessage(chat.session, 'Test cart and search on localhost:3000');
  const children = [...chat.runtime.turn.childStates.values()];
  // One mapping comes first, and after it the two areas. If each agent had set off a mapping of
  // its own, there would be two entries with true.
  expect(children.map(({ intent }) => intent?.area.isDiscovery)).toEqual([true, false, false]);
});

test('every agent sees the app in the size that the user wants', async () => {
  const chat = newChat(`${ALL} PHONE_SIZE`, SHOP, SHOP);
  await chat.runtime.sendMessage(chat.session, 'Test everything in the size of a phone');
  // The set has a single entry, so the agent that maps the app and the one that tests the cart
  // both work at a width of 390.
  expect(new Set(chat.browserActions.map(({ config }) => config.screenWidth))).toEqual(new Set([390]));

  const previewed = newChat('QA_TASK_PREVIEW PHONE_SIZE', SHOP, SHOP);
  const areas = [{ name: 'Cart', url: `${SHOP}cart`, risk: 'high', reason: 'People pay there' }];
  previewed.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }));
  await previewed.runtime.sendMessage(
    previewed.session,
    'Show me what you would test in the size of a phone',
  );
  previewed.browserActions.length = 0;
  // The approval does not repeat the size. It has to be kept with the scope that was shown.
  await previewed.runtime.sendMessage(previewed.session, 'approved');
  expect(previewed.browserActions[0]?.config.screenWidth).toBe(390);

  const both = newChat(`${ONE} PHONE_SIZE TABLET_SIZE`, SHOP, SHOP);
  await both.runtime.sendMessage(both.session, 'Test the menu on a phone and on a tablet');
  // Two sizes at once cannot both be the size of the chat, so the width is not that of the phone.
  // The expected 1280 is also not the 1440 that the test below expects for the desktop.
  expect(both.browserActions[0]?.config.screenWidth).toBe(1280);

  // The reply says only what was asked.
  const asked = newChat(`${ONE} PHONE_SIZE`, undefined, SHOP);
  await asked.runtime.sendMessage(asked.session, 'Test the cart of our staging in the size of a phone');
  const cart = { type: 'explorer', label: 'Cart', prompt: 'Test it', scope: ['https://stage.kite-shop.com'] };
  asked.script(callTool('spawn_agent', cart), say('Done.'));
  await asked.runtime.sendMessage(asked.session, 'It is stage.kite-shop.com, as always');
  // No place was given to `newChat`, so its model says ASK_WHERE in both turns. The address comes
  // from the lead agent's scope, and the size is that of the first message.
  expect(asked.browserActions[0]?.config.screenWidth).toBe(390);
});

test('the size that the user corrects is not the one that is tested', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.endsWith('desktop') ? 'QA_TASK_CONTINUATION DESKTOP_SIZE' : `${ONE} PHONE_SIZE`);
    },
    // The first turn is stopped by the user as soon as an agent begins, but only while there is no
    // correction yet. The agents of the second turn are left to work. `void` drops the value of
    // the expression, as nothing is to be returned.
    atMoment: name => void (name === 'explorer' && correction === '' && chat.runtime.stop('user_stopped')),
  });
  let correction = '';
  await chat.runtime.sendMessage(chat.session, 'Test the checkout on a phone');
  expect(chat.browserActions.at(-1)?.config.screenWidth).toBe(390);
  correction = 'Sorry, I meant on the desktop';
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Checkout', prompt: 'Test it' }));
  await chat.runtime.sendMessage(chat.session, correction);
  // The first message still belongs to what is wanted, but its size does not. The last action has
  // the width of the desktop, 1440 instead of 390.
  expect(chat.browserActions.at(-1)?.config.screenWidth).toBe(1440);
});

/**
 * A model that understands the message: it takes the place that is meant out of those that it is offered, and wants the user
 * asked where there is none.
 */
function newChat(label: string, meant: string | undefined, initialUrl: string) {
  const chat = newCoordinator({
    config: { initialUrl },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      // The list of places is read out of the prompt line by line, with the token and the address
      // as two groups. The `m` flag lets the pattern begin at each line, so a token that is only
      // mentioned within a sentence is not taken for an entry.
      const offered = [...prompt.matchAll(/^(TEST_AT_\d): (\S+)/gm)];
      // With no list there is nothing to choose from. If a place is meant, the label alone is
      // enough, and the project's own address has to follow from it.
      if (offered.length === 0) return say(meant ? label : `${label} ASK_WHERE`);
      // The address has to be the same to the letter, including a slash at the end. A place that
      // is listed in another form is not found, and the answer is ASK_WHERE, so the tests also
      // check how addresses are read out of a message.
      const [, token = 'ASK_WHERE'] = offered.find(([, , url]) => url === meant) ?? [];
      return say(`${label} ${token}`);
    },
    explorer: task => (task.includes('Click every') ? [MAP] : TESTED),
  });
  const url = meant && new URL('/cart', meant).href;
  const areas = [{ name: 'Cart', url, risk: 'high', reason: 'People pay there' }];
  // The scope is scripted for broad tasks with a place, and a question for the others. Where a
  // specific task has a place, the agent that goes out does not come from a scripted
  // `spawn_agent`.
  chat.script(
    label.includes('BROAD') && meant
      ? callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } })
      : callTool('ask_user', { question: 'At which address?' }),
  );
  return chat;
}
/**
 * This is declared at the end of the module but used in callbacks further up. They run only with
 * the tests, after the module has been loaded. The address is a bare path, which fits whatever
 * place the mapping was done at.
 */
const MAP = callTool('assistant_v2_report', {
  status: 'done',
  summary: 'One page.',
  discoveredAreas: [{ name: 'Cart', url: '/cart', description: '', interactive: [], requires_auth: false }],
});

// The fourth value is the project's address, the shop unless a row says otherwise. A port alone is
// joined with it only in part: 8000 in a project on devbox:3000 gives devbox:8000, while 5173 in
// the shop's project gives localhost. Names of files, version numbers and domains to be typed into
// a field are no places.
test.each<[text: string, label: string, place: string | undefined, project?: string]>([
  // Named in every form.
  ['Test the shop on localhost:3000', ALL, 'http://localhost:3000'],
  ['Test staging.shop.test', ALL, 'https://staging.shop.test'],
  ['http://devbox:3000/', ALL, 'http://devbox:3000/'],
  ['http://intranet/', ALL, 'http://intranet/'],
  ['Teste bitte shop.berlin, aber gib keine Bestellung auf', ALL, 'https://shop.berlin'],
  ['check 192.168.1.20:8080/admin', ONE, 'http://192.168.1.20:8080/admin'],
  ['Teste die App auf erp.corp:8443', ALL, 'https://erp.corp:8443'],
  ['Teste la boutique sur localhost:5173, sans passer de commande', ALL, 'http://localhost:5173'],
  ['Prueba http://192.168.0.7:3000/tienda pero no hagas pedidos', ALL, 'http://192.168.0.7:3000/tienda'],
  ['Prueba solo el carrito en staging.tienda.test', ONE, 'https://staging.tienda.test'],
  ['Test the checkout on portal.intra:8443/shop/checkout', ONE, 'https://portal.intra:8443/shop/checkout'],
  ['The shop moved from old.shop.test to new.shop.test, please test it', ALL, 'https://new.shop.test'],
  ['Teste alles außer den Einstellungen auf staging.kite-shop.com', ALL, 'https://staging.kite-shop.com'],
  ['Test the app on localhost', ALL, 'http://localhost', NOWHERE],
  ['My app runs on port 5173, find bugs', ALL, 'http://localhost:5173'],
  ['Teste das Backend auf Port 8000', ALL, 'http://devbox:8000', 'http://devbox:3000/'],
  // The project's own.
  ['Test the app but place no orders', ALL, SHOP],
  ['Test everything in the size of a phone', ALL, SHOP],
  ['only the cart', ONE, SHOP],
  ["Test the shop, don't touch the settings", ALL, SHOP],
  ['Geht der Login noch?', ONE, SHOP],
  ['Check that the newsletter form accepts ada@firm.de', ONE, SHOP],
  ['On the profile page, type example.org into the website field and save', ONE, SHOP],
  ['Upload invoice.pdf and check the preview', ONE, SHOP],
  ['Test version 2.3.1 of our Next.js app', ALL, SHOP],
  ['Vérifie que le lien vers facebook.com dans le pied de page fonctionne', ONE, SHOP],
  // Nobody can know.
  ['Test our staging', ALL, undefined],
  ['Compare localhost:3000 with staging.shop.test', ONE, undefined],
  ['Teste notre site', ALL, undefined, NOWHERE],
  ['only the cart', ONE, undefined, NOWHERE],
  ['Type example.org into the website field', ONE, undefined, NOWHERE],
])('"%s" (%s) is tested at %s', async (text, label, place, project = SHOP) => {
  const chat = newChat(label, place, project);
  await chat.runtime.sendMessage(chat.session, text);
  const tasks = chat.requests
    .filter(({ tools }) => tools?.some(({ name }) => name === 'assistant_v2_report'))
    .map(({ prompt }) => JSON.stringify(prompt));
  // Both have to hold: no agent has been given a task, and the last thing the user sees is a
  // question. A chat that merely did nothing would pass the first check alone.
  if (!place) {
    expect(tasks).toEqual([]);
    expect(chat.store.messages.at(-1)).toMatchObject({ actionName: 'ask_user' });
    return;
  }
  // Several agents open several pages, so only the hosts are compared, and there has to be exactly
  // one. `URL.parse` gives null for what is no address instead of throwing, so such a case would
  // show up as a wrong entry in the set.
  const hosts = new Set(chat.browserActions.map(({ config }) => URL.parse(config.initialUrl ?? '')?.host));
  expect([...hosts]).toEqual([new URL(place).host]);
  // Here the whole address is compared, with path and port, since this is what the chat keeps for
  // the turns to come.
  expect(chat.session.config.initialUrl).toBe(place);
  const children = [...chat.runtime.turn.childStates.values()];
  // A broad task is mapped first and then tests the one area of the scope. A specific one needs a
  // single agent, whose name does not matter here.
  expect(children.map(({ label }) => label)).toEqual(
    label === ALL ? ['Discovery', 'Cart'] : [expect.any(String)],
  );
  // The tasks were turned into JSON, where quotes are written with a backslash. The user's text
  // goes the same way, and `slice(1, -1)` takes off the two quotes around it. Every agent, the
  // mapping one included, thus has to hear the message word for word, with whatever it forbids.
  for (const task of tasks) expect(task).toContain(JSON.stringify(text).slice(1, -1));
});
